// What the parts of the peripheral bus share.
#pragma once

#include "board/cbuscom/cbuscom.h"
#include "platform/busline/frame.h"
#include "runtime/sync/guarded.h"
#include "telemetry/cbus/cbus.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>

namespace cbus {

using busline::message_type;

// ---------------------------------------------------------------- messages (link.cpp)

inline constexpr std::uint8_t everybody = 0;
inline constexpr std::uint8_t no_address = 255; // before a unit has found one
constexpr bool is_address(int address) {
    return address > everybody && address < no_address;
}

struct message {
    std::uint16_t length = 0; // of the frame
    std::uint16_t channel = 0;
    std::array<std::uint8_t, busline::longest_frame> frame{};

    std::uint8_t source() const { return frame[busline::at_source]; }
    std::uint8_t type() const { return frame[busline::at_command] & busline::type_mask; }
    bool wants_answer() const { return (frame[busline::at_command] & busline::wants_answer) != 0; }
    std::span<const std::uint8_t> payload() const {
        return std::span(frame).first(length).subspan(busline::header_size);
    }
    std::uint8_t *body() { return &frame[busline::header_size]; } // to be filled in
};

// The lines of the bus are bits of a mask; this board has one.
inline constexpr std::uint16_t only_channel = 1;

// Called in the thread "CBUS". False: the link acknowledges the message if its sender wants that.
using message_handler = bool (*)(const message &received);
// The one before, or null.
message_handler set_handler(unsigned type, message_handler handler);

// From the unit to `destination`, with room for so many bytes.
message build(std::uint16_t channel, std::uint8_t destination, unsigned command,
              std::size_t payload_length = 0);
message build_reply(const message &received, unsigned type, std::size_t payload_length = 0);
int send(const message &message);
// The answer to what can't be done.
void refuse(const message &received);

void request_status(std::uint8_t device, bool wants_answer = false);

// 0 stands for all channels.
void set_own_address(std::uint16_t channels, std::uint8_t address);
std::uint8_t own_address(std::uint16_t channel);
// Whether the unit acknowledges what is meant for everybody: the master does.
void acknowledge_broadcasts(std::uint16_t channels, bool on);

// The body of the thread "CBUS"; it returns only when it can't work.
void run_link();
bool link_is_running();

// ---------------------------------------------------------------- devices (devices.cpp)

struct device {
    std::uint8_t type = 0; // 0: nothing is known of it
    std::uint8_t identification = 0;
    bool online = false;
    bool inputs_known = false; // since it came online
    bool was_asked = false;    // by the alarms
    std::uint32_t reports = 0; // of its status
    std::int64_t last_seen_ms = 0;

    std::uint16_t inputs = 0;
    std::uint16_t changed = 0xffff; // inputs that nobody has asked for since

    std::uint16_t outputs = 0;
    bool is_written = false;       // so that it gets its outputs again when it comes back
    std::uint8_t repeats_left = 0; // of its outputs, until it acknowledges them

    std::size_t status_length = 0;
    std::array<std::uint8_t, busline::status_size> status{};

    bool has_16_bits() const { return (status[0] & busline::has_16_bits) != 0; }
};
inline constexpr std::uint8_t write_repeats = 3;
// By address. Its lock may be held while a message is sent.
extern os_guarded<std::array<device, 256>> devices;

constexpr bool is_keyboard(int device) {
    return device >= 32 && device <= 47;
}
constexpr bool is_input_board(int device) {
    return device >= 96 && device <= 111;
}
constexpr bool is_relay_board(int device) {
    return device == 160 || device == 161;
}
constexpr bool is_virtual(int device) {
    return device >= 223 && device <= 254;
}
constexpr bool is_panel_board(int device) { // of the alarm panel
    return device >= 1 && device <= 15;
}
constexpr bool is_bit(int bit) {
    return bit >= 0 && bit < 16;
}

void install_device_handlers();
void request_inputs(std::uint8_t device);
// The device no longer answers.
void remove_device(std::uint8_t address);
// While the bus is searched at the start, what is found isn't announced.
void announce_devices(bool on);
int count_devices();

// ---------------------------------------------------------------- the rest

// Finds the unit's place on the bus: its address, or `no_address`. Takes seconds.
std::uint8_t claim_address(std::uint16_t channel, int wanted, bool as_master);
// Another unit asks for the address that this one is about to take.
bool is_rival(const message &received);
// Somebody else has the address.
void leave_address(std::uint8_t taken);
// The first byte of the unit's own status, as others see it.
enum own_mode : std::uint8_t { has_started = 1, has_no_address = 2, is_not_master = 4 };
void set_own_mode(unsigned mode);
bool is_master();

void wait_for_address(); // while the unit looks for one

void write_outputs(std::uint8_t address, const device &to);
// After any report of its status, since it may have lost its power, and its outputs with it,
// without anybody noticing. What the master finds closed on a new relay board it opens; later they
// may be another recorder's.
void restore_outputs(std::uint8_t address, device &to, bool is_new);
void repeat_lost_writes(); // once a second
void update_links();       // once a second

// Words in memory that programs and zones use as devices.
void drive_virtual(int device, int bit, bool on);
int sense_virtual(int device, int bit);

void start_pulses();

void poll();        // once a second
void search_anew(); // for boards, as quickly as after a start

void install_keyboard_handlers();
void offer_attachment(std::uint8_t keyboard);
void detach_keyboard(std::uint8_t keyboard);
void forget_keyboard();

// ---------------------------------------------------------------- what people see

void add_commands();
std::string type_name(std::uint8_t type);
void note_traffic(const message &message, bool sent);

} // namespace cbus
