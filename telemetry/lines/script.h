// What a driver's operation says: frames for its camera, in order. The driver only fills this;
// telemetry/lines sends it on every port of the protocol, keeps the pauses and repeats what has to
// be repeated, so that one camera's pause delays no other line.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

class tlm_script {
  public:
    struct step {
        std::vector<std::uint8_t> frame; // nothing: only the pause
        std::uint32_t pause_ms = 0;      // before the next step
        std::uint32_t repeat_ms = 0;     // goes out again at this interval
        bool names_nobody = false;       // so that any other frame on the line ends its repeating
    };

    void send(std::span<const std::uint8_t> frame) {
        steps_.push_back({{frame.begin(), frame.end()}, 0, 0});
    }
    void send(std::initializer_list<std::uint8_t> frame) { steps_.push_back({frame, 0, 0}); }
    // The frame of a camera that moves: it is repeated until the camera's next moving frame or
    // stop, preset or tour.
    void repeat(std::span<const std::uint8_t> frame, std::uint32_t interval_ms) {
        steps_.push_back({{frame.begin(), frame.end()}, 0, interval_ms});
    }
    // A byte that keeps whoever moved last on the line moving, until the line's next frame.
    void repeat_for_line(std::uint8_t byte, std::uint32_t interval_ms) {
        steps_.push_back({{byte}, 0, interval_ms, true});
    }
    void pause(std::uint32_t milliseconds) {
        if (steps_.empty()) steps_.emplace_back();
        steps_.back().pause_ms += milliseconds;
    }

    // What keeps the camera moving is all in this script, be it nothing.
    void replace_repeated() { replaces_repeated_ = true; }

    // For lines that speak to the camera named last: goes out first, unless it was the last name.
    void name_camera(std::span<const std::uint8_t> frame) {
        name_.assign(frame.begin(), frame.end());
    }

    // For cameras that take few commands a second: this one's next script leaves `gap_ms` later.
    // Those that still wait then and say no more than a newer one needn't go out any more: a frame
    // that tells the whole motion gives way to another such frame, a position to both.
    enum class waiting { in_turn, newest_position, newest_motion };
    void paced(waiting how, std::uint32_t gap_ms) {
        waiting_ = how;
        gap_ms_ = gap_ms;
    }

    const std::vector<step> &steps() const { return steps_; }
    bool is_empty() const { return steps_.empty(); }
    waiting how_it_waits() const { return waiting_; }
    std::uint32_t gap_ms() const { return gap_ms_; }
    bool replaces_repeated() const { return replaces_repeated_; }
    const std::vector<std::uint8_t> &name() const { return name_; }

  private:
    std::vector<step> steps_;
    waiting waiting_ = waiting::in_turn;
    std::uint32_t gap_ms_ = 0;
    bool replaces_repeated_ = false;
    std::vector<std::uint8_t> name_;
};
