// The unit's clock: seconds since 1970, UTC, which every context reads with timer_wall_seconds.
// Here it is set, and compared with the real-time clock once a minute; and the time zone, which
// sys_utc_offset tells.
//
// For threads.
#pragma once

#include <cstdint>

// Takes the real-time clock's time; from now on the seconds run. Once, after the timers.
void clock_start();
// When the unit was last on before that, to within a minute; 0 if the battery memory is new.
std::uint32_t clock_last_on();

// Sets this clock and the real-time clock, as somebody wants or as a source has them.
void clock_set(std::uint32_t seconds, bool by_source = false);
// By as much as they are behind a source. A second begins when they are set, so that they are right
// to half a one.
void clock_move(double seconds);

// That of the last recording, for a clock that has lost its time.
void clock_guess(std::uint32_t seconds);
// Whether others may go by it: neither is it lost nor guessed.
bool clock_is_set();

// A time server or satellites look after it, until the next start or until somebody sets it.
void clock_note_source();
bool clock_has_source();
// Whether the last change came from one or from the host, and from nobody who may mistype a date.
bool clock_is_told();
// Another unit's clock is ahead by so much, or behind. It may be wrong itself: small differences
// are corrected, larger ones only where this clock isn't set, and none where it has its own source.
void clock_follow_unit(double seconds_ahead);

// Follows the real-time clock where the two differ by more than a second.
void clock_compare();

// The seconds of all runs count from 0 again.
void clock_clear_running_time();

// ---------------------------------------------------------------- the zone
//
// That of the host, with its changes of daylight saving, until somebody sets another.

// Registers "time_zone", in which the choice is stored, and the variables that tell the present
// one.
void clock_zone_init();

// Seconds ahead of UTC, up to a day, and a name. 0 or -1.
int sys_set_zone(std::int32_t offset, const char *locale);
// Called once a second.
void clock_update_zone();
