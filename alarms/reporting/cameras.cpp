// Reports of failed cameras. One with a loose cable would keep the centre busy: after some failures
// within an hour nothing more is reported of it until it has calmed down.
#include "alarms/reporting/internal.h"

#include "alarms/services/services.h"
#include "cameras/camfail/camfail.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <deque>

namespace reporting {

namespace {

constexpr std::uint64_t hour = 3'600'000;

// Bit n stands for camera n + 1; report() drops the line when that bit is clear.
sv_mask reported;
sv_word most_failures{0};

struct camera_history {
    std::deque<std::uint64_t> failures; // of the last hour
    bool is_suspended = false;
    bool has_failed = false;

    // Failures are pushed in time order, so the loop can stop at the first one still young enough.
    // One noted at tick 1,000 goes once the clock reaches 3,601,000.
    void forget_old() {
        while (!failures.empty() && failures.front() + hour <= timer_get_ticks64())
            failures.pop_front();
    }
    // A limit of 0 turns suspension off. With 3, the third failure within the hour is the one that
    // suspends.
    bool fails_too_often() const { return most_failures != 0 && failures.size() >= most_failures; }
};
os_guarded<std::array<camera_history, most_cameras>> &cameras() {
    static os_guarded<std::array<camera_history, most_cameras>> all("camera reports");
    return all;
}

void report(std::size_t index, const char *what) {
    if (mask64_test_bit(reported.get(), static_cast<unsigned>(index)))
        report_exception(str_printf("Camera-Fail: Camera %zu %s", index + 1, what));
}

} // namespace

void create_camera_settings() {
    reported.set(~mask64{0});
    const sv_definition table[] = {
        {"cam_fail_report", SV_UNSIGNED | SV_INDEXED_WHOLE, &reported, 4, 2, nullptr,
         "Mask of the cameras whose failures are reported to the centres"},
        {"cam_fail_report_limit", SV_UNSIGNED, &most_failures, 4, 1, nullptr,
         "Failures within an hour after which no more are reported of a camera; 0: all are"},
    };
    sv_register(SV_SYSTEM, table);
}

void report_camera(int camera, bool has_failed) {
    if (camera < 1 || camera > most_cameras) return;
    const auto index = static_cast<std::size_t>(camera - 1);
    const auto all = cameras().lock();
    camera_history &own = (*all)[index];
    // State and failures are noted even while the camera is suspended: each new failure prolongs
    // the suspension, and resume_camera_reports() can tell how the camera stands at its end.
    own.has_failed = has_failed;
    own.forget_old();
    if (has_failed) own.failures.push_back(timer_get_ticks64());
    if (own.is_suspended) return;
    own.is_suspended = own.fails_too_often();
    constexpr int repetitive_cameras = 15; // as the network's management counts them
    // Counted once per suspension, since later calls return above while it lasts.
    if (own.is_suspended) alarm_calls.count(repetitive_cameras);
    report(index, own.is_suspended ? "failed, reporting suspended"
                  : has_failed     ? "failed"
                                   : "restored");
}

// Returns the tick at which the next suspended camera loses its oldest failure, or all ones if
// none stays suspended. That moment needn't end the suspension: with a limit of 3 and five
// failures, four remain after the first has aged, and the caller gets a new time to come back.
std::uint64_t resume_camera_reports() {
    std::uint64_t next = ~std::uint64_t{0};
    const auto all = cameras().lock();
    for (std::size_t index = 0; index < all->size(); ++index) {
        camera_history &own = (*all)[index];
        if (!own.is_suspended) continue;
        own.forget_old();
        own.is_suspended = own.fails_too_often();
        if (own.is_suspended)
            next = std::min(next, own.failures.front() + hour);
        else
            report(index, own.has_failed ? "failed" : "restored");
    }
    return next;
}

} // namespace reporting

using namespace reporting;

mask64 report_silent_cameras() {
    // Cameras are silent for either of two reasons: masked out by the setting, or suspended now.
    mask64 silent = ~reported.get();
    const auto all = cameras().lock();
    for (std::size_t index = 0; index < all->size(); ++index)
        if ((*all)[index].is_suspended) mask64_set_bit(silent, static_cast<unsigned>(index));
    return silent;
}
