// What the files of this module share.
#pragma once

#include "vehicle/radar/radar.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace radar {

// ---------------------------------------------------------------- messages (messages.cpp)

enum status_bit : std::uint8_t {
    LOW_VOLTAGE = 0x01,
    INTERFERENCE = 0x02,
    FRONT_ANTENNA = 0x04,
    REAR_ANTENNA = 0x08,
    MOVING = 0x10, // the patrol's own speed counts
    ALTERNATE = 0x20,
    OPPOSITE = 0x40, // whom it measures comes the other way
    SPEED_ALARM = 0x80,
};

// Speeds in km/h.
struct reading {
    std::uint8_t status = 0;
    int patrol = 0;
    int target = 0;
    int locked = 0;
    int fastest = 0;

    bool has(std::uint8_t bits) const { return (status & bits) == bits; }
    bool is_self_test() const { return has(FRONT_ANTENNA | REAR_ANTENNA); }
    bool is_standby() const { return (status & (FRONT_ANTENNA | REAR_ANTENNA)) == 0; }
};

// Finds messages among the bytes of the line.
class message_reader {
  public:
    std::optional<reading> take(std::uint8_t byte);

  private:
    std::string held_;
};

// What pictures show. A limit of 0 or less is none.
std::string line_of(const reading &now, std::string_view officer, int limit);

// ---------------------------------------------------------------- overspeeds (overspeed.cpp)

struct overspeed {
    std::uint32_t begin = 0; // UTC
    std::uint32_t seconds = 0;
    int top = 0;
    int limit = 0;
};

// Several that follow each other within seconds are one. The times are timer_get_ticks64's, since
// the clock may be set meanwhile.
class speed_watch {
  public:
    // With every message: what has ended.
    std::optional<overspeed> take(int speed, int limit, std::uint64_t now_ms);
    // The radar says nothing any more.
    std::optional<overspeed> end(std::uint64_t now_ms);
    bool is_active() const { return is_active_; }
    const overspeed &present() const { return now_; } // while it's active

  private:
    bool is_active_ = false;
    overspeed now_;
    std::uint64_t began_ms_ = 0;
    std::uint64_t cleared_ms_ = 0; // 0: it's still too fast
};

// ---------------------------------------------------------------- settings (settings.cpp)

bool is_debugging();
int speed_limit();
std::string officer();

void show(const reading &now);
void show_alarm(bool is_active);
// Nothing is known any more.
void show_nothing();

} // namespace radar
