/*
 * Tells whether an input is active and whether it has changed since somebody last asked, with one
 * numbering for four kinds of devices. Panel boards 1 to 15 and their tampers 1001 to 1015 go to
 * the alarm panel's functions, input boards 96 to 111 are read from the shared device table, and
 * 223 to 254 are words kept here that drive_virtual writes. Sensing leaves the change bits alone;
 * cbus_input_latch_clear returns one and clears it in the same step.
 */
#include "telemetry/cbus/internal.h"

#include "alarms/panel/panel.h"

#include <array>
#include <utility>

namespace cbus {

namespace {

constexpr int first_virtual = 223;
struct virtual_device {
    std::uint16_t state = 0;
    std::uint16_t changed = 0;
};
os_guarded<std::array<virtual_device, 32>> virtual_devices("CBUS_VIRTUAL");

constexpr int first_tamper = 1000; // device 1001 is that of panel board 1
constexpr bool is_tamper(int device) {
    return device > first_tamper && is_panel_board(device - first_tamper);
}

// A board that nobody has heard of may still be starting.
bool boards_have_had_time() {
    constexpr std::int64_t grace_ms = 120'000;
    return kernel::now_ms() - kernel::first_ms() >= grace_ms;
}

int sense_board(int address, int bit) {
    const int active = 1 << bit;
    const auto all = devices.lock();
    const device &board = (*all)[static_cast<std::size_t>(address)];
    // Tested before the inputs, which keep their last values when a board is removed. A lost board
    // counts as active at once; one whose inputs aren't known gives -1 during the first two
    // minutes, then active.
    if (board.type != 0 && !board.online) return active;
    if (!board.inputs_known) return boards_have_had_time() ? active : -1;
    // An open contact reads 0 and is the active state: inputs 0x0005 give 2 for bit 1 and 0 for
    // bit 2.
    return (board.inputs & active) == 0 ? active : 0;
}

} // namespace

void drive_virtual(int device, int bit, bool on) {
    const auto all = virtual_devices.lock();
    virtual_device &one = (*all)[static_cast<std::size_t>(device - first_virtual)];
    const auto mask = static_cast<std::uint16_t>(1U << bit);
    // Without a real change no change bit is set; past this point the XOR can only bring the bit
    // to `on`.
    if (((one.state & mask) != 0) == on) return;
    one.state ^= mask;
    one.changed |= mask;
}

int sense_virtual(int device, int bit) {
    return (*virtual_devices.lock())[static_cast<std::size_t>(device - first_virtual)].state >>
               bit &
           1;
}

} // namespace cbus

using namespace cbus;

int cbus_sense_input(int device, int bit) {
    if (!is_bit(bit)) return 0;
    if (is_panel_board(device)) return comms_sense_input(device, bit);
    if (is_tamper(device)) return comms_report_tamper(device - first_tamper, bit);
    if (is_input_board(device)) return sense_board(device, bit);
    return is_virtual(device) ? sense_virtual(device, bit) : 0;
}

int cbus_input_latch_clear(int device, int bit) {
    if (!is_bit(bit)) return 0;
    if (is_panel_board(device)) return comms_input_changed(device, bit);
    if (is_tamper(device)) return comms_tamper_changed(device - first_tamper, bit);
    const auto take = [bit](std::uint16_t &changed) {
        const int before = changed >> bit & 1;
        changed &= static_cast<std::uint16_t>(~(1U << bit));
        return before;
    };
    if (is_input_board(device))
        return take((*devices.lock())[static_cast<std::size_t>(device)].changed);
    if (is_virtual(device))
        return take(
            (*virtual_devices.lock())[static_cast<std::size_t>(device - first_virtual)].changed);
    return 0;
}

int cbus_inputs_get(int device) {
    if (is_panel_board(device) || is_tamper(device)) {
        int word = 0;
        for (int bit = 0; bit < 16; ++bit) {
            const int input = cbus_sense_input(device, bit);
            // One input that isn't known yet makes the whole word unknown.
            if (input < 0) return -1;
            word |= (input != 0 ? 1 : 0) << bit;
        }
        return word;
    }
    if (device < 96 || device > 127) return -1;
    const auto all = devices.lock();
    const cbus::device &board = (*all)[static_cast<std::size_t>(device)];
    return board.type != 0 ? board.inputs : -1;
}
