// What the parts of the panel board's link share.
#pragma once

#include "alarms/panel/panel.h"
#include "runtime/sync/guarded.h"

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace panel {

// What is known of one device of the board.
struct device {
    std::uint16_t inputs = 0;
    std::uint16_t told = 0;    // inputs of which the board has said anything
    std::uint16_t changed = 0; // since somebody asked
    std::uint16_t confirmed = 0;
    std::uint16_t requested = 0;

    void set_inputs(std::uint16_t mask, std::uint16_t value) {
        const auto now = static_cast<std::uint16_t>((inputs & ~mask) | (value & mask));
        changed |= inputs ^ now;
        inputs = now;
        told |= mask;
    }
};

enum supervision : std::uint16_t {
    mains_present = 1 << 0,
    battery_good = 1 << 1,
    isdn_line = 1 << 2,
    isdn_other_line = 1 << 3,
    tamper_closed = 1 << 4,
    set_button = 1 << 5,
    part_set_button = 1 << 6,
    exit_button = 1 << 7,
    lid_open = 1 << 8,
    status_unknown = 1 << 15,
};

// A message to the board, and the outputs that it sets once it is acknowledged.
struct order {
    std::string text; // "M\RELAYS\3"
    int device = 0;
    std::uint16_t mask = 0;
    std::uint16_t value = 0;
    bool by_hand = false; // its answer is for whoever typed it
};

enum class line_state { opening, connected, disconnected };

struct board {
    bool has_port = false;
    line_state line = line_state::disconnected;
    std::array<device, 16> devices{};
    int playing = 0; // the recorded message
    std::int64_t playing_since_ms = 0;

    std::deque<order> orders; // the first one may be on its way
    bool is_sent = false;
    bool is_repeated = false;
    std::int64_t since_ms = 0; // the first one was sent, or the last one done
    std::optional<std::string> answer_by_hand;
};
extern os_guarded<board> the_board;

// ---------------------------------------------------------------- link.cpp

// All with the board locked.
void connect(board &to);
void disconnect(board &from);
// False when it can't go now; what it should set is requested again later.
bool add_order(board &to, order wanted);
void request_all(board &of); // what the board knows
void end_order(board &of, bool done);
void refuse_order(board &of); // the board couldn't read it
// The next line for the board, or "".
std::string next_line(board &of);

// ---------------------------------------------------------------- messages.cpp

// A line from the board without its end: what to answer, or "".
std::string take_line(board &from, std::string_view line);

// ---------------------------------------------------------------- devices.cpp

// Where its outputs aren't as they were requested.
void repeat_requests(board &of);

// ---------------------------------------------------------------- task.cpp

// The recorded message that plays, or 0.
void set_playing(board &of, int message);

} // namespace panel
