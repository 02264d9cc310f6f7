/*
 * Decides when a segment's pictures are shown, by a clock that follows the audio while it plays
 * and the system's ticks otherwise. arrive gives a picture its place, is_due compares that with
 * the clock, and shown must follow each picture put up, since later decisions rest on what it
 * records. ran_dry and arrive adjust how many pictures should wait.
 */
#include "vout/display/pacing.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <atomic>
#include <cstdlib>

namespace {

constexpr int most_preferred = 7;
constexpr int arrivals_until_fewer = 100;
constexpr std::int32_t most_early_or_late = 100; // beyond that a picture isn't held back
constexpr std::int32_t shortest_distance = 22;
constexpr std::int32_t frame = 40;
constexpr std::int32_t gap = 1000; // in a recording, or a jump to another time
constexpr int most_retries = 6;

struct audio_position {
    std::uint32_t timestamp = 0;
    std::uint32_t at = 0;
};
// One atomic value, so a timestamp is never read with another's arrival time.
std::atomic<audio_position> audio;

bool is_playing(const audio_position &position) {
    constexpr std::uint32_t silence = 1000;
    return position.timestamp != 0 && timer_ticks_since(position.at) < silence;
}

} // namespace

void pace_by_audio(std::uint32_t timestamp) {
    audio = {timestamp, timer_get_ticks()};
}

std::int32_t picture_pacing::arrive(std::uint32_t timestamp, int queued) {
    if (timestamp == 0) {
        *this = {};
        return 0;
    }
    if (!has_line_) {
        has_line_ = true;
        first_ = timestamp;
    }
    const auto place = static_cast<std::int32_t>(timestamp - first_) + drift_ + 1; // never 0
    // Later places move by 1 ms per arrival: earlier when too many wait, later when too few. With
    // 3 preferred, 2 or 3 waiting change nothing.
    if (queued > preferred_)
        --drift_;
    else if (queued < preferred_ - 1)
        ++drift_;
    if (++arrived_ % arrivals_until_fewer == 0 && preferred_ > 0) --preferred_;
    return place;
}

std::int32_t picture_pacing::clock() const {
    const audio_position position = audio;
    if (is_playing(position))
        return static_cast<std::int32_t>(position.timestamp - first_ +
                                         timer_ticks_since(position.at));
    return static_cast<std::int32_t>(timer_get_ticks() - origin_);
}

bool picture_pacing::is_due(int segment, std::int32_t place) {
    if (place == 0 || !is_running_) return true;
    const std::int32_t now = clock();
    const std::int32_t early = place - now;
    if (std::abs(early) > most_early_or_late) return true;
    if (early <= 0 && now - last_clock_ >= shortest_distance) return true;
    // The sixth refusal in a row shows the picture anyway, so a stalled clock can't hold it for
    // good.
    if (++retries_ < most_retries) return false;
    log_printf(LOG_DEBUG, "DISPLAY: %d retries on seg %d origin %d now %d, testts %d td %d\n",
               retries_, segment, static_cast<int>(origin_), now, place, early);
    return true;
}

bool picture_pacing::is_overtaken_by(std::int32_t next_place) const {
    return is_running_ && next_place != 0 && clock() - next_place >= frame;
}

void picture_pacing::shown(std::int32_t place) {
    // Sets the origin so that the ticks read this place now: 50000 ticks and place 1 give 49999.
    // last_clock_ has to be taken afterwards.
    if (!is_running_ || std::abs(place - clock()) > gap)
        origin_ = timer_get_ticks() - static_cast<std::uint32_t>(place);
    distance_ = is_running_ ? place - last_place_ : 0;
    is_running_ = place != 0;
    last_place_ = place;
    last_clock_ = clock();
    retries_ = 0;
}

void picture_pacing::ran_dry(int segment) {
    // Told once for each picture that is missing.
    if (distance_ <= 0 || clock() < last_place_ + distance_) return;
    distance_ = 0;
    // The count is raised inside the log call, so the two belong together.
    if (preferred_ < most_preferred)
        log_printf(LOG_DEBUG, "DISPLAY: increasing preferred_queued_count[%d] to %d\n", segment,
                   ++preferred_);
}
