// What the parts of this module share.
#pragma once

#include "alarms/setstate/setstate.h"
#include "sysvars/core/core.h"

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace set_state {

// ---------------------------------------------------------------- settings

enum timer_enable_bits : std::uint32_t {
    TIMER_ON = 0x3,
    TIMER_KEYSWITCH = 0x4,
    TIMER_KEYSWITCH_INVERTED = 0x8,
};
inline constexpr std::uint32_t schedule_with_holidays = 2; // of schedule_mode

// Until when somebody keeps the system in a state, in the order in which they are looked at.
enum forced_timer : std::size_t { FORCED_OVERRIDE, FORCED_SET, FORCED_UNSET, FORCED_TIMERS };

struct settings_record {
    sv_word timer_enable{0};
    sv_word schedule_mode{0};
    std::array<sv_word, 7> set{}, unset{}; // seconds after midnight, from Sunday
    sv_word override_set{0}, override_unset{0};
    std::atomic<std::uint16_t> key_module{0}, key_contact{0};
    std::array<sv_word, FORCED_TIMERS> forced_until{};
    std::array<sv_int, FORCED_TIMERS> forced_enable{};
};
extern settings_record settings;
extern sv_word present; // the state

void create_holiday_settings();
std::string mode_title(int profile);

// ---------------------------------------------------------------- the schedule

// The profile of today's holiday, if it is one; forgets those that are over.
std::optional<int> todays_holiday(std::int64_t local);
bool holiday_has_override(int profile);
// 1 when the date (seconds, of its midnight) was stored; profile -1 deletes it.
int holiday_list_update(std::uint32_t date, int profile);
void serve_holiday_settings(); // for "EE_UPD"

// What the timers say at a local time: unset, set or in override.
system_set_state scheduled_state(std::int64_t local);

// ---------------------------------------------------------------- "EE_UPD"

// Does it soon, in the order of the calls, without any lock: relays, tones and texts.
void do_later(std::function<void()> work);
// A setting that "EE_UPD" goes by has changed. For callbacks.
enum request : std::uint32_t {
    REQUEST_CHECK = 1,
    REQUEST_HOLIDAYS = 2,
    REQUEST_FORCED = 4, // and the next two bits: one for each forced timer
    REQUEST_KEYSWITCH = 32,
    REQUEST_IMMEDIATE = 64,
};
void ask(std::uint32_t requests);

} // namespace set_state
