// Single pictures at once, beside what a requester collects.
#include "capture/requests/internal.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

using namespace imgrequest;

int imgrequest_async_request(int handle, int camera, int resolution, std::string_view alarm_text) {
    log_printf(LOG_DEBUG, "IMGREQUEST: imgrequest_async_request, handle = %d, camera %d, res %d\n",
               handle, camera, resolution);
    collection_request request{.camera = camera,
                               .interval = 1,
                               .resolution = resolution,
                               .target = static_cast<int>(safe_config.high_size),
                               .marks = 3,
                               .time = timer_get_ticks()};
    if (!alarm_text.empty()) {
        strncpy_term(request.alarm_text, alarm_text);
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: imgrequest_async_request, cam %d, adding alarm text \"%s\"\n",
                   camera, request.alarm_text.data());
    }
    const auto all = shared().lock();
    const requester_ref owner = find(*all, handle);
    if (owner == nullptr) {
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: imgrequest_async_request failed, image requester %d is invalid\n",
                   handle);
        return -1;
    }
    if (!submit(*all, owner, request, true)) return -1;
    ++all->async;
    return 0;
}

int imgrequest_async_count() {
    return shared().lock()->async;
}

void imgrequest_async_done() {
    const auto all = shared().lock();
    if (all->async > 0)
        --all->async;
    else
        log_printf(LOG_DEBUG, "IMGREQUEST: mismatch on async request counts\n");
}

int imgrequest_skipped_count() {
    return std::exchange(shared().lock()->skipped, 0);
}
