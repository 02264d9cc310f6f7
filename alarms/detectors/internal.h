// What the parts of this module share.
#pragma once

#include "alarms/detectors/detectors.h"
#include "sysvars/core/core.h"

#include <array>
#include <cstdint>

namespace detectors {

inline constexpr int most = 32;

// ---------------------------------------------------------------- settings

enum omit_state : int { NOT_OMITTED, PROGRAMMED, STUCK, REPETITIVE, BY_HAND };

struct settings_record {
    detector_mode mode = detector_mode::usual;

    std::array<sv_word, most> address{}; // the first one is the source
    sv_word enabled{0};
    sv_mask sense;
    sv_word supervised{0};
    std::array<sv_word, most> duration{};
    std::array<sv_word, most> repeat_limit{};
    std::array<sv_word, most> stuck_time{};
    std::array<sv_int, most> generic_device{};
    std::array<sv_int, most> generic_contact{};
    sv_int generic_sense{0};

    // What others read.
    sv_mask active;
    sv_word closed{0};
    std::atomic<std::uint32_t> unread{0};
    sv_word tampered{0};
    sv_word contacts{0};
    sv_word can_be_supervised{0};
    std::array<sv_word, most> omitted{}; // omit_state
    std::array<sv_word, most> places{};  // place_of each
};
extern settings_record settings;

constexpr std::uint32_t place_of(int device, int contact) {
    return static_cast<std::uint32_t>(device) << 8 | static_cast<std::uint32_t>(contact);
}

// ---------------------------------------------------------------- "ALARM"

// What it is asked to do, by callbacks and other threads.
enum request : std::uint32_t {
    REQUEST_CONFIGURE = 1,
    REQUEST_ZONES = 2,
    REQUEST_CLEAR_PULSES = 4,
    REQUEST_RESCAN = 8,
    REQUEST_OMIT = 16, // what omit_request and restore_request name
    REQUEST_SIMULATE = 32,
    REQUEST_TRUST_AGAIN = 64,
    REQUEST_ROUTES = 128, // what is open on the way out alarms anew
    REQUEST_FORGET_CALLS = 256,
};
void ask(std::uint32_t requests);
extern std::atomic<std::uint32_t> omit_request, restore_request;
extern std::atomic<std::uint32_t> read_again; // with the next second

// ---------------------------------------------------------------- inputs

inline constexpr int no_reading = 0xFFFF;
enum source : int { SOURCE_NONE = 0, SOURCE_OWN = 1, SOURCE_GENERIC = 13, SOURCE_VIRTUAL = 15 };

struct input {
    int device = 0; // 0: none
    int contact = 0;

    bool is_on_bus() const { return device > 15; }
    bool is_on_panel() const { return device >= 4 && device <= 6; }
};
std::array<input, most> configured_inputs(int source);
bool bus_board_has_come(); // they are others now; asked once a second
int read(const input &where);
bool take_change(const input &where);

void add_commands();

} // namespace detectors
