// TSLEEP: until the clock on the wall shows a time.
#include "basic/errors/errors.h"
#include "basic/processes/process.h"
#include "basic/processes/statements.h"
#include "basic/values/values.h"
#include "basic/waits/waits.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"

#include <cstdio>
#include <cstdlib>

namespace {

constexpr std::int64_t day = 86'400;

std::int64_t next_time(std::int64_t now, std::int64_t second_of_day) {
    const std::int64_t today = now - now % day + second_of_day;
    return today > now ? today : today + day;
}

// Follows the clock: summer time moves it by an hour or two, in which the process wakes as soon as
// its time has come or was passed over. After more than that somebody has set the clock, and it's
// the next time that counts.
class alarm_clock {
  public:
    explicit alarm_clock(std::int64_t second_of_day)
        : second_of_day_(second_of_day), seen_(local_time_now(sys_utc_offset_secs())),
          wakes_(next_time(seen_, second_of_day)) {}

    bool rings() {
        constexpr std::int64_t longest_change = 2 * 3600 + 60;
        const std::int64_t now = local_time_now(sys_utc_offset_secs());
        if (std::llabs(now - seen_) > longest_change) wakes_ = next_time(now, second_of_day_);
        seen_ = now;
        return now >= wakes_;
    }
    std::int64_t wakes() const { return wakes_; }

  private:
    std::int64_t second_of_day_;
    std::int64_t seen_;
    std::int64_t wakes_;
};

} // namespace

// "7:30" or 7, 30. A third value is read over.
bas_flow bas_tsleep(bas_statement_run &run) {
    if (!bas_has_more(run)) bas_error(BAS_SYNTAX);
    const bas_value first = bas_exp(run.text, run.position);
    int hours = 0;
    int minutes = 0;
    if (first.is_text()) {
        std::sscanf(first.text.c_str(), "%d%*[:,]%d", &hours, &minutes);
    } else {
        hours = bas_integer(first);
        bas_comma_or_fail(run);
        minutes = bas_integer_argument(run);
        if (bas_comma(run)) bas_exp(run.text, run.position);
    }
    const std::int64_t time = hours * std::int64_t{3600} + minutes * std::int64_t{60};
    alarm_clock clock((time % day + day) % day);
    run.process.wakes = clock.wakes() - sys_utc_offset_secs();
    bas_process_wait(run.process, {.state = BAS_WAITS_TIME_OF_DAY,
                                   .is_over = [clock]() mutable { return clock.rings(); }});
    return bas_flow::next;
}
