// Global outputs: ten states of the system, each on a relay of the installer's choice.
#include "alarms/relays/internal.h"

#include "alarms/panel/panel.h"
#include "board/contacts/contacts.h"
#include "runtime/logger/logger.h"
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
    const std::int64_t relay =
        std::int64_t{number} + own_relays() + 16 * (std::int64_t{module} - 1);
    if (relay < static_cast<std::int64_t>(relay_numbers)) return static_cast<int>(relay);
    log_printf(LOG_DEBUG,
               "GRELAY: Invalid relay number %lld for global output %d. Uses module %d relay %d.\n",
               static_cast<long long>(relay), output, module, number);
    return -1;
}

// The panel shows some of them, too, and sounds the alarm.
void tell_panel(std::uint32_t on, std::uint32_t changed) {
    const auto has_changed = [&](int output) { return (changed >> output & 1) != 0; };
    const auto is_on = [&](int output) { return static_cast<int>(on >> output & 1); };
    constexpr int alarm_tone = 4;
    constexpr int loud = 2;
    constexpr int stu_state = 3;
    constexpr int stu_door = 5;
    if (has_changed(GRELAY_ALARM))
        comms_drive_output(PANEL_AUDIO, is_on(GRELAY_ALARM) * alarm_tone,
                           is_on(GRELAY_ALARM) * loud);
    if (has_changed(GRELAY_STATE)) comms_drive_output(PANEL_STU, stu_state, is_on(GRELAY_STATE));
    if (has_changed(GRELAY_DOOR)) comms_drive_output(PANEL_STU, stu_door, is_on(GRELAY_DOOR));
}

} // namespace

void create_global_settings() {
    for (int i = 0; i < outputs; ++i) {
        const int relay = board_relays() > 0 ? i % board_relays() : 0;
        numbers.at(static_cast<std::size_t>(i)) = relay;
        log_printf(LOG_DEBUG, "GRELAY: default relay for entry %d is %d\n", i, relay);
    }
    const auto follow = [](const sv_change &) { wake(); };
    const sv_definition table[] = {
        {"global_relay_mask", SV_UNSIGNED, &enabled, 4, 1, follow,
         "Mask of the global outputs in use, from bit 0: alarm, motion, fault, set, door, "
         "override, "
         "camera masking, health, its opposite, drive fault"},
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

void follow_globals() {
    static std::array<int, relay_numbers> driven = [] {
        std::array<int, relay_numbers> unknown{};
        unknown.fill(-1);
        return unknown;
    }();
    static std::uint32_t told = 0;
    const std::uint32_t on = wanted;
    mask64 used = 0;
    mask64 active = 0;
    for (int output = 0; output < outputs; ++output) {
        const int relay = (enabled >> output & 1) != 0 ? relay_of(output) : -1;
        if (relay < 0) continue;
        mask64_set_bit(used, static_cast<unsigned>(relay));
        if ((on >> output & 1) != 0) mask64_set_bit(active, static_cast<unsigned>(relay));
    }
    for (unsigned relay = 0; relay < relay_numbers; ++relay) {
        int &state = driven[relay];
        const bool is_used = mask64_test_bit(used, relay);
        if (!is_used && state < 0) continue; // somebody else's
        const int next =
            is_used ? (mask64_test_bit(active, relay) != (rests_closed[relay] != 0) ? 1 : 0) : 0;
        const int number = static_cast<int>(relay) + 1;
        if (state != next &&
            ((next == 0 && is_needed_elsewhere(number)) || relay_set(number, next != 0) == 0))
            state = next;
        if (!is_used && state == 0) state = -1;
    }
    tell_panel(on, on ^ told);
    told = on;
}

} // namespace relays

using namespace relays;

void grelay_set(int output, bool on) {
    if (output < 0 || output >= outputs) {
        log_printf(LOG_DEBUG, "GRELAY: Invalid global relay number %d\n", output);
        return;
    }
    const std::uint32_t bit = 1U << output;
    const std::uint32_t before = on ? wanted.fetch_or(bit) : wanted.fetch_and(~bit);
    if (((before & bit) != 0) != on) wake();
}

bool grelay_needs(int relay) {
    const std::uint32_t on = wanted & enabled;
    for (int output = 0; output < outputs; ++output)
        if ((on >> output & 1) != 0 && relay_of(output) == relay - 1) return true;
    return false;
}
