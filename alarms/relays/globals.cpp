// Global outputs: ten states of the system, each on a relay of the installer's choice.
#include "alarms/relays/internal.h"

#include "alarms/panel/panel.h"
#include "alarms/reporting/reporting.h"
#include "board/contacts/contacts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace relays {

namespace {

constexpr int outputs = GRELAY_COUNT;
constexpr std::size_t relay_numbers = 64;

sv_word enabled{0};
std::array<sv_int, outputs> modules{};
std::array<sv_int, outputs> numbers{};
// Goes by relay from 0, not by output as the two above: outputs that share a relay share its rest.
std::array<sv_word, relay_numbers> rests_closed{};
sv_word functions{outputs};

std::atomic<std::uint32_t> wanted{0}; // bit n: output n is on

// The relay of an output, from 0; -1 without one.
int relay_of(int output) {
    const auto index = static_cast<std::size_t>(output);
    const int module = modules.at(index);
    const int number = numbers.at(index);
    if (module < 0 || number < 0) return -1;
    if (module == 0) return number < own_relays() ? number : -1;
    // Boards follow the unit's relays, sixteen each: with 8 own relays, module 2 and number 3 give
    // 3 + 8 + 16 = 27, which is relay 28 counted from 1. 64 bits keep large settings from
    // overflowing.
    const std::int64_t relay =
        std::int64_t{number} + own_relays() + 16 * (std::int64_t{module} - 1);
    if (relay < static_cast<std::int64_t>(relay_numbers)) return static_cast<int>(relay);
    log_printf(LOG_DEBUG,
               "GRELAY: Invalid relay number %lld for global output %d. Uses module %d relay %d.\n",
               static_cast<long long>(relay), output, module, number);
    return -1;
}

int relay_in_use(int output) {
    return (enabled >> output & 1) != 0 ? relay_of(output) : -1;
}

// The panel shows some of them, too.
void tell_panel(std::uint32_t on, std::uint32_t changed) {
    const auto has_changed = [&](int output) { return (changed >> output & 1) != 0; };
    const auto is_on = [&](int output) { return static_cast<int>(on >> output & 1); };
    constexpr int stu_state = 3;
    constexpr int stu_door = 5;
    if (has_changed(GRELAY_STATE)) comms_drive_output(PANEL_STU, stu_state, is_on(GRELAY_STATE));
    if (has_changed(GRELAY_DOOR)) comms_drive_output(PANEL_STU, stu_door, is_on(GRELAY_DOOR));
}

} // namespace

void create_global_settings() {
    for (int i = 0; i < outputs; ++i) {
        // Outputs share the relays in turn: with 4 of them, output 5 gets relay 1. The test keeps
        // a unit without relays from dividing by zero.
        const int relay = board_relays() > 0 ? i % board_relays() : 0;
        numbers.at(static_cast<std::size_t>(i)) = relay;
        log_printf(LOG_DEBUG, "GRELAY: default relay for entry %d is %d\n", i, relay);
    }
    const auto follow = [](const sv_change &) { wake(); };
    const sv_definition table[] = {
        {"global_relay_mask", SV_UNSIGNED, &enabled, 4, 1, follow,
         "Mask of the global outputs in use, from bit 0: alarm, motion, fault, set, door, "
         "override, "
         "camera masking, health, its opposite, drive fault. Door and camera masking do nothing"},
        {"global_relay_module", SV_SIGNED | SV_INDEXED, modules.data(), 4, outputs, follow,
         "Where the relay of each global output is. 0: the unit, 1 and up: that board of the bus, "
         "below 0: none"},
        {"global_relay_number", SV_SIGNED | SV_INDEXED, numbers.data(), 4, outputs, follow,
         "Its number there, from 0"},
        {"global_relay_norm_closed", SV_UNSIGNED | SV_INDEXED, rests_closed.data(), 4,
         relay_numbers, follow, "1: the relay is on while its global outputs are off"},
        {"global_relay_functions", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &functions, 4, 1,
         nullptr, "How many global outputs there are"},
    };
    sv_register(SV_ALARMS, table);
}

// Called by whoever changes one: whoever gives back its relay next finds it held.
void follow_globals(int again) {
    if (!has_looked_for_boards()) return; // "NR_PULSE" comes back to them
    // What was last asked of a relay. As long as nothing in it differs, the relay is left alone,
    // even if somebody else has switched it.
    struct followed {
        bool is_used = false, is_active = false, rests_closed = false, must_follow = false;
        bool operator==(const followed &) const = default;
    };
    // The lock is kept over the whole round, so two callers can't mix their requests. The address
    // of a relay's entry names the holder, so the array must stay where it is: a release finds its
    // hold by that address.
    static os_guarded<std::array<followed, relay_numbers>> relays("grelay");
    const auto known = relays.lock();
    if (again > 0) {
        followed &relay = known->at(static_cast<std::size_t>(again - 1));
        // The fresh state has must_follow false, so a true here makes the two differ and the relay
        // is asked for again; the copy below clears it.
        relay.must_follow = relay.is_used;
    }
    const std::uint32_t on = wanted;
    std::array<followed, relay_numbers> now{};
    for (int output = 0; output < outputs; ++output) {
        const int relay = relay_in_use(output);
        if (relay < 0) continue;
        const auto at = static_cast<std::size_t>(relay);
        now.at(at).is_used = true;
        // Several outputs may share a relay: it works while one of them is on.
        now.at(at).is_active |= (on >> output & 1) != 0;
        now.at(at).rests_closed = rests_closed.at(at) != 0;
    }
    // First those in use: boards get other numbers once a panel answers, and their relays stay on.
    for (const bool is_used : {true, false})
        for (std::size_t at = 0; at < relay_numbers; ++at) {
            followed &before = (*known)[at];
            if (now[at].is_used != is_used || now[at] == before) continue;
            before = now[at];
            const relay_id relay{"", static_cast<int>(at) + 1};
            const relay_use use = before.rests_closed ? relay_use::is_off : relay_use::is_on;
            // A relay that has lost its last output isn't active, so it is released here.
            before.is_active ? hold_soon(relay, &before, use) : relay_release(relay, &before, use);
        }
}

void tell_panel() {
    // Nothing told yet counts as all off, so the first call sends what is on. There is no lock:
    // one task must make all the calls.
    static std::uint32_t told = 0;
    const std::uint32_t on = wanted;
    // The bits that differ: told 2 and on 8 give 10, the old and the new one.
    tell_panel(on, on ^ told);
    told = on;
}

} // namespace relays

using namespace relays;

bool relay_rests_closed(int relay) {
    if (zone_relay_rests_closed(relay)) return true;
    for (int output = 0; output < outputs; ++output)
        if (const int used = relay_in_use(output);
            used >= 0 && used == relay - 1 && rests_closed.at(static_cast<std::size_t>(used)) != 0)
            return true;
    return false;
}

void grelay_set(int output, bool on, bool is_new) {
    if (output < 0 || output >= outputs) {
        log_printf(LOG_DEBUG, "GRELAY: Invalid global relay number %d\n", output);
        return;
    }
    const std::uint32_t bit = 1U << output;
    // The old mask tells whether this call changed the bit, even when two callers meet.
    const std::uint32_t before = on ? wanted.fetch_or(bit) : wanted.fetch_and(~bit);
    // An output that is already on works once more when there is news; switching off is never
    // news.
    const bool must_work = on && is_new;
    if (((before & bit) != 0) == on && !must_work) return;
    // Without a relay, -1 + 1 gives 0, which asks for no relay again.
    follow_globals(must_work ? relay_in_use(output) + 1 : 0);
    wake();
}
