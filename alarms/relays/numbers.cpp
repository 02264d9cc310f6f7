// Relays by number: the unit's own come first, then sixteen for each relay board of the bus.
#include "alarms/relays/internal.h"

#include "alarms/panel/panel.h"
#include "alarms/services/services.h"
#include "board/contacts/contacts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <atomic>

namespace relays {

namespace {

constexpr int first_board = 160;
constexpr int board_outputs = 16;
constexpr int panel_outputs = 8;

// answers follows each look; is_known stays true from the first reply, so a board is added as a
// device once.
struct bus_board {
    int address;
    std::atomic<bool> answers{false};
    bool is_known = false; // as a named device

    std::string name() const { return "485Bus-" + std::to_string(address); }
};
// Their order gives the relay numbers, and drive_board gets their addresses, so they must not
// move.
std::array<bus_board, 2> boards{{{first_board}, {first_board + 1}}};

// Relays keep their places, however often the panel's line fails.
bool panel_drives() {
    static std::atomic<bool> has_panel{false};
    if (!has_panel && comms_board_is_connected()) has_panel = true;
    return has_panel;
}

int drive_board(void *board, int output, relay_order order) {
    return alarm_calls.bus_drive_output(static_cast<bus_board *>(board)->address, output, order.on);
}

// A run of 16 from bit 8 is 0xffff << 8 = 0xffff00. count must be below 64, or the shift is
// undefined.
mask64 run_of(int first, int count) {
    return ((mask64{1} << count) - 1) << first;
}

} // namespace

// When a panel answers for the first time, this becomes 8 for good and the boards' relays move
// with it: on a unit with 4 relays, the first board then starts at 9 instead of 5.
int own_relays() {
    return panel_drives() ? panel_outputs : board_relays();
}

std::optional<place> place_of(int relay) {
    const int own = own_relays();
    if (relay < 1) return {};
    if (relay <= own) return place{"local", relay - 1};
    // With 8 own relays, relay 25 is (25 - 9) / 16 = 1, the second board, and output 16 % 16 = 0.
    // Whether the board answers isn't asked here; present() knows.
    const auto board = static_cast<std::size_t>((relay - own - 1) / board_outputs);
    if (board >= boards.size()) return {};
    return place{boards.at(board).name(), (relay - own - 1) % board_outputs};
}

int number_of(const std::string &device, int output) {
    // place_of gives none past the last board, which ends the search.
    for (int relay = 1; const auto found = place_of(relay); ++relay)
        if (found->output == output && stricmp(found->device, device) == 0) return relay;
    return 0;
}

int drive_own(int output, bool on) {
    if (!panel_drives()) return board_relay_set(output, on);
    return comms_drive_output(PANEL_RELAYS, output, on ? 1 : 0);
}

mask64 present() {
    mask64 all = run_of(0, own_relays());
    // A silent board leaves a gap, and the one after it keeps its numbers.
    for (std::size_t i = 0; i < boards.size(); ++i)
        if (boards[i].answers)
            all |= run_of(own_relays() + static_cast<int>(i) * board_outputs, board_outputs);
    return all;
}

void look_for_boards() {
    static std::atomic<bool> is_panel_new{true};
    if (panel_drives() && is_panel_new.exchange(false)) move_to_panel();
    for (bus_board &each : boards) {
        each.answers = alarm_calls.bus_device_answers(each.address);
        if (!each.answers || each.is_known) continue;
        each.is_known = true;
        relay_add_device(
            {each.name(), "Relay board on the bus", "", board_outputs, drive_board, &each});
    }
}

} // namespace relays

using namespace relays;

int relay_set(int relay, bool on, std::uint32_t pulse_ms, std::uint32_t delay_ms) {
    // place_of comes first because it refuses numbers below 1, for which relay - 1 would be no
    // bit.
    const auto is_there = [relay] {
        return place_of(relay) && mask64_test_bit(present(), static_cast<unsigned>(relay - 1));
    };
    const bool is_known = is_there() || (await_boards() && is_there());
    // Looked up after the wait, in which a panel may have answered and given the number another
    // place.
    const auto found = place_of(relay);
    if (!is_known || !found) {
        log_printf(LOG_DEBUG, "RELAYS: contact %d not enabled, relay_contacts = 0x%llX\n", relay,
                   static_cast<unsigned long long>(present()));
        return -1;
    }
    return drive_named_relay(found->device, found->output, on, pulse_ms, delay_ms);
}

mask64 relay_states() {
    mask64 on = 0;
    // These bits are taken in one go; the loop then finds 0 for the unit's own relays and leaves
    // them as they are.
    if (!panel_drives()) on = board_relay_states();
    for (unsigned relay = 0; relay < 64; ++relay) {
        if (!mask64_test_bit(present(), relay)) continue;
        const int own = own_relays();
        const int number = static_cast<int>(relay);
        const int state = number >= own
                              ? alarm_calls.bus_output(first_board + (number - own) / board_outputs,
                                                       (number - own) % board_outputs)
                          : panel_drives() ? comms_output_state(PANEL_RELAYS, number)
                                           : 0;
        if (state > 0) mask64_set_bit(on, relay);
    }
    return on;
}
