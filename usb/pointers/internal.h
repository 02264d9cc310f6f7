// What the files of this module share.
#pragma once

#include "usb/node/node.h"
#include "usb/pointers/pointers.h"

#include "runtime/timers/timers.h"

#include <array>
#include <mutex>
#include <optional>
#include <span>

// ---------------------------------------------------------------- calibration

inline constexpr int pointer_edge = 16383; // the last place of a screen

struct pointer_position {
    std::int16_t x = 0, y = 0;
};

// x' = k0 x + k1 y + k4, y' = k2 x + k3 y + k5
struct pointer_calibration {
    std::array<float, 6> k{1, 0, 0, 1, 0, 0};
    // Within -16383 to 16383.
    pointer_position apply(pointer_position raw) const;
    pointer_position apply_to_movement(pointer_position raw) const;
    bool is_valid() const;
};

struct pointer_point { // as whoever calibrates hands it over
    pointer_position raw, screen;
};
// Nothing when the points lie too close together, or almost on a line.
std::optional<pointer_calibration> solve_calibration(std::span<const pointer_point, 3> points);

// Where calibrations are kept: the file of a device ("TSCREEN_tscreen0"), in it a section for each
// thing that was plugged in there, and in that a line for each display.
struct calibration_key {
    std::string file;
    std::string device; // "0x31040803/maker/model/0100/"
    std::string display;
};
int store_calibration(const calibration_key &key, const pointer_calibration &calibration);
// The best one that there is, perhaps another file's or another display's. `status`: 0 found, 2 no
// file of its own, 200 none that suits.
std::optional<pointer_calibration> load_calibration(const calibration_key &key, int *status);
std::string calibration_name(std::string_view text); // without what ends a name in the file

// ---------------------------------------------------------------- pointers

// Tells a press from a click and from a second press, which takes up to a second.
class pointer_button {
  public:
    using telling = std::function<void(int value)>;
    void tell_to(telling tell);
    void press(bool down);
    void forget();

  private:
    enum class state { idle, pressed, clicked, held };
    void time_is_up();

    telling tell_;
    std::mutex lock_;
    state now_ = state::idle;
    timer_record timer_;
};

class pointer_device : public usb_node {
  public:
    pointer_device(const pointer_description &description, pointer_methods methods);
    ~pointer_device() override;

    void take(int event, std::uint32_t value);
    const std::string &name() const { return name_; }
    std::uint32_t type() const;

    int open() override;
    void close() override;
    std::int64_t read(void *buffer, std::size_t count, int timeout) override {
        return events_.read(buffer, count, timeout);
    }
    int ioctl(std::uint32_t code, void *argument) override;
    void end() override { events_.end(); }
    fs_device_identity identify(const dte &device) const override;

  private:
    void put(int code, int value) {
        events_.put(static_cast<std::uint32_t>(code) << 16 |
                    (static_cast<unsigned>(value) & 0xFFFF));
    }
    void move(pointer_position by);
    void move_to(pointer_position place);
    void begin_stroke();
    calibration_key key() const;
    int calibrate(std::span<const pointer_point, 3> points);
    int choose_display(std::string_view display);

    const pointer_description description_;
    const pointer_methods methods_;
    const std::string name_;
    const int unit_;
    usb_events events_{4, 127, usb_events::overflow::loses_oldest};
    std::array<pointer_button, 8> buttons_;

    mutable std::mutex lock_; // guards what follows
    pointer_position position_;
    pointer_calibration calibration_;
    std::string display_;
    std::uint8_t mode_ = 0;
};
