// Outputs, and what they follow.
#include "telemetry/cbus/internal.h"

#include "alarms/panel/panel.h"
#include "runtime/logger/logger.h"
#include "sysvars/sysevents/sysevents.h"

#include <compare>
#include <map>

namespace cbus {

namespace {

struct place {
    int device;
    int bit;
    auto operator<=>(const place &) const = default;
};
struct link_source {
    place input;
    bool inverted;
};
os_guarded<std::map<place, link_source>> links("CBUS_LINKS"); // by output

constexpr std::uint8_t all_parts = 0x80;

void post_changes(std::uint8_t address, unsigned changed, unsigned now) {
    for (int bit = 0; bit < 16; ++bit)
        if ((changed >> bit & 1) != 0)
            sysevent_post(sysevent_kind::output, address, bit, static_cast<int>(now >> bit & 1));
}

// Of a device on the line. Its word and what is sent keep the same order for all callers.
int change_outputs(std::uint8_t address, unsigned mask, unsigned value) {
    const auto all = devices.lock();
    device &to = (*all)[address];
    if (to.type == 0) {
        request_status(address, true);
        return 0;
    }
    const auto now = static_cast<std::uint16_t>((to.outputs & ~mask) | (value & mask));
    log_printf(LOG_DEBUG, "CBUS_IO: setting unit %d to %04X\n", address, now);
    post_changes(address, to.outputs ^ now, now);
    to.outputs = now;
    to.is_written = true;
    to.repeats_left = write_repeats;
    write_outputs(address, to);
    return 1;
}

// One order for all of them.
void set_outputs(int device, unsigned mask, unsigned value) {
    if (!is_panel_board(device) && !is_virtual(device)) {
        change_outputs(static_cast<std::uint8_t>(device), mask, value);
        return;
    }
    for (int bit = 0; bit < 16; ++bit) {
        if ((mask >> bit & 1) == 0) continue;
        const bool on = (value >> bit & 1) != 0;
        if (is_virtual(device))
            drive_virtual(device, bit, on);
        else
            comms_drive_output(device, bit, on ? 1 : 0);
    }
}

} // namespace

void write_outputs(std::uint8_t address, const device &to) {
    message order = build(only_channel, address, message_type::write_output | busline::wants_answer,
                          to.has_16_bits() ? 2 : 1);
    order.frame[busline::at_destination_part] = all_parts;
    order.body()[0] = static_cast<std::uint8_t>(to.outputs);
    if (to.has_16_bits()) order.body()[1] = static_cast<std::uint8_t>(to.outputs >> 8);
    send(order);
}

void restore_outputs(std::uint8_t address, device &to, bool is_new) {
    const bool is_ours = to.is_written || (is_new && is_relay_board(address) && is_master());
    if (!is_ours || to.repeats_left != 0) return;
    to.repeats_left = write_repeats;
    write_outputs(address, to);
}

void repeat_lost_writes() {
    const auto all = devices.lock();
    for (int address = 1; is_address(address); ++address) {
        device &each = (*all)[static_cast<std::size_t>(address)];
        if (each.repeats_left == 0) continue;
        --each.repeats_left;
        write_outputs(static_cast<std::uint8_t>(address), each);
    }
}

void update_links() {
    const auto now = *links.lock();
    for (auto each = now.begin(); each != now.end();) {
        const int device = each->first.device;
        unsigned changed = 0;
        unsigned value = 0;
        for (; each != now.end() && each->first.device == device; ++each) {
            const auto &[input, inverted] = each->second;
            const int state = cbus_sense_input(input.device, input.bit);
            if (state < 0) continue; // no reading
            const unsigned on = (state != 0) != inverted ? 1 : 0;
            const int bit = each->first.bit;
            if (on != static_cast<unsigned>(cbus_relay_state_get(device, bit)))
                changed |= 1U << bit;
            value |= on << bit;
        }
        if (changed != 0) set_outputs(device, changed, value);
    }
}

} // namespace cbus

using namespace cbus;

void cbus_drive_output(int device, int bit, int state) {
    const bool has_output = is_panel_board(device) || is_relay_board(device) || is_virtual(device);
    if (!has_output || !is_bit(bit)) return;
    if (is_relay_board(device)) {
        wait_for_address();
        if (cbus_relay_state_get(device, bit) == (state != 0 ? 1 : 0)) return;
    }
    if (device == PANEL_AUDIO)
        comms_drive_output(device, bit, state); // a tone, and how loud it is
    else
        set_outputs(device, 1U << bit, state != 0 ? ~0U : 0);
}

int cbus_relays_write(int device, int word) {
    if (is_panel_board(device))
        return comms_drive_outputs(device, static_cast<std::uint16_t>(word)) < 0 ? 0 : 1;
    if (is_virtual(device)) {
        set_outputs(device, 0xffff, static_cast<unsigned>(word));
        return 1;
    }
    if (!is_address(device)) return 0;
    wait_for_address();
    return change_outputs(static_cast<std::uint8_t>(device), 0xffff, static_cast<unsigned>(word));
}

int cbus_relay_state_get(int device, int bit) {
    if (!is_bit(bit)) return 0;
    if (is_panel_board(device)) return comms_output_state(device, bit) > 0 ? 1 : 0;
    if (is_virtual(device)) return sense_virtual(device, bit);
    if (!is_address(device)) return 0;
    return (*devices.lock())[static_cast<std::size_t>(device)].outputs >> bit & 1;
}

int cbus_link_set(int output, int output_bit, int source, int source_bit, int inverted) {
    if (!is_address(output) || !is_address(source) || !is_bit(output_bit) || !is_bit(source_bit))
        return -1;
    (*links.lock())[{output, output_bit}] = {{source, source_bit}, inverted != 0};
    update_links();
    return 0;
}

int cbus_link_clear(int output, int output_bit) {
    return links.lock()->erase({output, output_bit}) != 0 ? 0 : -1;
}
