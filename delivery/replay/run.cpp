#include "delivery/replay/run.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/record/record.h"
#include "store/search/search.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

// ---------------------------------------------------------------- which pictures

// False for a picture beyond what is wanted.
bool replay_run::count(const replay_picture &picture) {
    is_complete_ = wanted_.control == replay_control::stop;
    if (picture.is_known) return true;
    const std::int64_t taken = picture.place.seconds;
    const std::int64_t way = wanted_.is_backward() ? -1 : 1;
    if (first_ == 0) {
        first_ = taken;
        // The picture nearest to the time that was asked for may be from before it.
        begin_ = wanted_.time == 0 ? first_ : way * std::max(way * first_, way * wanted_.time);
    }
    const std::int64_t passed = std::max(way * (taken - begin_), way * (first_ - taken));
    if (wanted_.duration != 0 && passed >= wanted_.duration) return false;
    is_complete_ = is_complete_ || ++pictures_ == wanted_.pictures;
    return true;
}

// Whether what comes next may still be recorded.
bool replay_run::may_come() const {
    if (wanted_.is_backward() || wanted_.is_step() || (record_cameras() & wanted_.cameras) == 0)
        return false;
    const std::int64_t now = timer_wall_seconds();
    return wanted_.duration == 0 || first_ == 0 || now <= begin_ + wanted_.duration + 1;
}

bool replay_run::next(replay_picture &picture, const std::function<bool()> &goes_on) {
    constexpr int pause = 5;
    if (is_complete_) return false;
    for (;;) {
        const int status = reader_.read(picture);
        if (status == FS_READ_OK) return count(picture);
        const bool has_ended = status == FS_READ_END; // for now; else there is only a long gap
        // Where the viewer's clock is ahead it begins now, with the next whole second.
        if (has_ended) begin_ = std::min(begin_, std::int64_t{timer_wall_seconds()} + 1);
        if ((has_ended && !may_come()) || (!has_ended && status != FS_READ_LIMIT) || !goes_on())
            return false;
        if (has_ended) OS_SLEEP(pause);
    }
}

// ---------------------------------------------------------------- the pace

std::int64_t replay_pacer::delay(std::int64_t now, std::int64_t recorded) {
    constexpr std::int64_t longest = 2000; // gaps in the recording are shortened
    constexpr std::int64_t lateness = 60'000;
    if (speed_ == 0) return 0;
    const std::int64_t passed = recorded - std::exchange(last_, recorded);
    const bool was_clock_set = (speed_ > 0 ? passed : -passed) < -lateness;
    if (!std::exchange(has_begun_, true) || was_clock_set) {
        begin_ = now;
        first_ = recorded;
        return 0;
    }
    const std::int64_t wait = (recorded - first_) / speed_ - (now - begin_);
    if (wait < longest) return std::max<std::int64_t>(wait, 0);
    log_printf(LOG_DEBUG, "REP_SERV: Limiting long pacing delay to %d secs from %d\n", 2,
               static_cast<int>(wait / 1000));
    begin_ = now + longest;
    first_ = recorded;
    return longest;
}
