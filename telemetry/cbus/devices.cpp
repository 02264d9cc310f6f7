// What is known of each device, from its status reports and its inputs.
#include "telemetry/cbus/internal.h"

#include "runtime/logger/logger.h"
#include "sysvars/sysevents/sysevents.h"

#include <algorithm>
#include <atomic>
#include <utility>
#include <vector>

namespace cbus {

// All 256 values of a byte have an entry, so an address byte can't reach past the end, though just
// 1 to 254 count as addresses.
os_guarded<std::array<device, 256>> devices("CBUS_DEVICES");

namespace {

struct input_listener {
    int device;
    int mask;
    cbus_input_callback callback;
};
os_guarded<std::vector<input_listener>> input_listeners("CBUS_INPUTS");
os_guarded<std::vector<cbus_device_callback>> device_listeners("CBUS_CHANGES");

std::atomic<bool> announced{true};
std::atomic<int> online_count{0};

// Where the devices aren't locked.
void announce(std::uint8_t address, bool appeared, std::uint8_t type) {
    log_printf(LOG_DEBUG, "CBUS_GEN: Device %d has %s\n", address,
               appeared ? "reappeared" : "been removed");
    const cbus_device_change change{appeared ? 1U : 0U, type};
    // The copy lets go of the lock before the callbacks run, so that one of them may register
    // another listener without blocking on it.
    const auto listeners = *device_listeners.lock();
    for (const cbus_device_callback callback : listeners) callback(address, only_channel, &change);
}

// Any message is a sign of life. Who isn't known yet is asked.
void touch(std::uint8_t address) {
    if (!is_address(address)) return;
    const auto all = devices.lock();
    device &sender = (*all)[address];
    sender.last_seen_ms = kernel::now_ms();
    // Type 0 or offline means that no usable status has come yet, or none since the removal; the
    // answer lets take_status put the sender online.
    if (sender.type == 0 || !sender.online) request_status(address);
}

// ---------------------------------------------------------------- status

// The type stands at the end; what a unit like this one is, it tells before its last bytes.
void store_status(device &sender, std::span<const std::uint8_t> payload) {
    constexpr std::size_t unit_type_place = 32;
    sender.status_length = std::min(payload.size(), sender.status.size());
    sender.status = {};
    std::copy_n(payload.begin(), sender.status_length, sender.status.begin());
    // Needs at least two bytes, which take_status has checked. They are read from the payload,
    // since the stored copy may be cut short.
    sender.type = payload[payload.size() - 2];
    sender.identification = payload.back();
    // The other place ends at byte 33, so 34 bytes must be stored: with a length of 33 the type
    // stays 0.
    if (sender.type != 0 || sender.status_length <= unit_type_place + 1) return;
    sender.type = sender.status[unit_type_place];
    sender.identification = sender.status[unit_type_place + 1];
}

// Works in two steps: under the lock it updates the entry, and after that it calls what must not
// run while the table is locked. Returning false leaves the acknowledgement to the link.
bool take_status(const message &received) {
    const std::uint8_t address = received.source();
    if (!is_address(address)) return false;
    leave_address(address);
    bool was_known = false;
    bool appeared = false;
    std::uint8_t type = 0;
    {
        const auto all = devices.lock();
        device &sender = (*all)[address];
        ++sender.reports;
        sender.last_seen_ms = kernel::now_ms();
        // Too short to hold a type. It has still counted as a report and a sign of life, but the
        // stored status stays as it was.
        if (received.payload().size() < 2) return false;
        was_known = sender.type != 0;
        store_status(sender, received.payload());
        type = sender.type;
        if (type == 0) return false;
        // The exchange gives the former value, so `appeared` is true just at the step from offline
        // to online, and a repeated report doesn't raise the count again.
        appeared = !std::exchange(sender.online, true);
        if (appeared) {
            ++online_count;
            sender.inputs_known = false;
            sender.changed = 0xffff; // its contacts counted as open meanwhile
        }
        // A board that was unplugged for a moment tells only its status when it is back.
        if (!sender.inputs_known || is_input_board(address)) request_inputs(address);
        restore_outputs(address, sender, !was_known);
    }
    if (appeared && announced) announce(address, true, type);
    if (!was_known && is_keyboard(address)) offer_attachment(address);
    return false;
}

// "DVTR": what the unit tells of itself. Its mode comes first.
constexpr std::array<std::uint8_t, busline::status_size> make_own_status() {
    // The text fills bytes 1 to 19 and leaves byte 0 for the mode, which changes at run time. Type
    // and version stand at 32 and 33, where store_status looks when the end holds no type.
    constexpr std::string_view text = "DVTR CBUS 1.0 (001)";
    constexpr std::uint8_t video_recorder = 39;
    std::array<std::uint8_t, busline::status_size> status{};
    std::copy(text.begin(), text.end(), status.begin() + 1);
    status[32] = video_recorder;
    status[33] = 1; // version
    return status;
}
std::atomic<std::uint8_t> mode{has_no_address | is_not_master};

// Returns true because the report is itself the answer, and an acknowledgement on top would be a
// second one.
bool report_own_status(const message &received) {
    static constexpr auto status = make_own_status();
    message reply = build_reply(received, message_type::report_status, status.size());
    std::ranges::copy(status, reply.body());
    *reply.body() = mode;
    if (const std::uint8_t asked = received.frame[busline::at_destination]; asked != everybody)
        reply.frame[busline::at_source] = asked; // while it is claimed, the unit has none yet
    send(reply);
    return true;
}

// ---------------------------------------------------------------- inputs

void tell_inputs(std::uint8_t address, std::uint16_t inputs, std::uint16_t changed) {
    for (int bit = 0; is_input_board(address) && bit < 16; ++bit)
        if ((changed >> bit & 1) != 0)
            sysevent_post(sysevent_kind::input, address, bit, inputs >> bit & 1);
    const auto listeners = *input_listeners.lock();
    for (const input_listener &each : listeners)
        if (each.device == address && (each.mask & changed) != 0)
            each.callback(address, only_channel, inputs, changed);
}

// One byte holds the lower inputs only. A full report goes on with what isn't of interest here.
bool take_inputs(const message &received) {
    const std::uint8_t address = received.source();
    touch(address);
    const auto payload = received.payload();
    const bool is_too_long = payload.size() > 2 && received.type() != message_type::report_io;
    if (!is_address(address) || payload.empty() || is_too_long) return false;
    std::uint16_t changed = 0;
    std::uint16_t now = 0;
    {
        const auto all = devices.lock();
        device &sender = (*all)[address];
        // Without a second byte the upper half stays: inputs 0x1203 and a payload of 0x05 give now
        // = 0x1205 and changed = 0x0006.
        const unsigned upper = payload.size() > 1 ? payload[1] : sender.inputs >> 8;
        now = static_cast<std::uint16_t>(upper << 8 | payload[0]);
        changed = static_cast<std::uint16_t>(sender.inputs ^ now);
        sender.inputs = now;
        // Added with OR, so a contact that opens and closes again before anybody asks is still
        // remembered; cbus_input_latch_clear takes the bits away.
        sender.changed |= changed;
        sender.inputs_known = true;
    }
    if (changed != 0) tell_inputs(address, now, changed);
    return false;
}

} // namespace

void install_device_handlers() {
    // An acknowledgement ends the repeats of the outputs. touch has released the table by the time
    // it is locked again here.
    set_handler(message_type::acknowledge, [](const message &received) {
        touch(received.source());
        (*devices.lock())[received.source()].repeats_left = 0;
        return false;
    });
    set_handler(message_type::request_status, report_own_status);
    set_handler(message_type::report_status, take_status);
    // Nothing is changed by it, but with a handler in place the link acknowledges the message
    // instead of refusing it.
    set_handler(message_type::set_mode, [](const message &) { return false; });
    set_handler(message_type::report_io, take_inputs);
    set_handler(message_type::input_change, take_inputs);
}

void set_own_mode(unsigned now) {
    mode = static_cast<std::uint8_t>(now);
}

bool is_master() {
    return (mode & is_not_master) == 0;
}

void request_inputs(std::uint8_t address) {
    constexpr std::uint8_t all_parts = 0x80;
    message request = build(only_channel, address, message_type::request_io, 1);
    request.frame[busline::at_destination_part] = all_parts;
    send(request);
}

void remove_device(std::uint8_t address) {
    std::uint8_t type = 0;
    {
        const auto all = devices.lock();
        device &gone = (*all)[address];
        // A device that is already offline is left alone, so the count falls once and the removal
        // is told once. The type stays in the entry; sense_board needs it to tell a lost board
        // from an unknown one.
        if (!std::exchange(gone.online, false)) return;
        --online_count;
        gone.changed = 0xffff; // its contacts count as open from now on
        type = gone.type;
    }
    announce(address, false, type);
    detach_keyboard(address);
}

void announce_devices(bool on) {
    announced = on;
}
int count_devices() {
    return online_count;
}

} // namespace cbus

using namespace cbus;

int cbus_device_status_get(int address) {
    return is_address(address) && (*devices.lock())[static_cast<std::size_t>(address)].online ? 1
                                                                                              : 0;
}

int cbus_device_change_register(cbus_device_callback callback) {
    device_listeners.lock()->push_back(callback);
    return 0;
}

int cbus_input_change_register(int address, int mask, cbus_input_callback callback) {
    if (!is_address(address)) return -1;
    // Registered before the entry is read: a change in between may reach the callback twice, but
    // it isn't lost.
    input_listeners.lock()->push_back({address, mask, callback});
    const device known = (*devices.lock())[static_cast<std::size_t>(address)];
    if (known.type != 0 && known.inputs != 0) {
        log_printf(LOG_DEBUG, "CBUS_IO: Sending initial data: dev type=%d, inp=%04X\n", known.type,
                   known.inputs);
        // This first call names all 16 bits as changed, whatever the mask, and runs in the
        // caller's thread. For a board whose inputs are all 0 there is none.
        callback(address, only_channel, known.inputs, 0xffff);
    } else {
        log_printf(LOG_DEBUG, "CBUS_IO: Not sending as type=%d or %d==0\n", known.type,
                   known.inputs);
    }
    return 0;
}
