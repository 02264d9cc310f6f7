#include "capture/framestore/framestore.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "vout/config/config.h"
#include "vout/monitors/monitors.h"
#include "vout/vidinit/internal.h"

#include <atomic>

namespace {

constexpr std::uint32_t minute_ms = 60'000;

fsto_request picture;
std::atomic<bool> is_shown{false};

// Whoever is the first to show something else takes the monitor, which ends the request.
void show_first_camera() {
    const vout_mode_geometry geometry = voutconfig_get_config(0);
    picture.display = {.operation = FSTO_LIVE,
                       .camera = 1,
                       .width = geometry.width,
                       .height = geometry.height,
                       .fields = 2};
    picture.callback = [](int, fsto_request *request) {
        if (request->is_last) is_shown = false;
    };
    is_shown = true;
    const int status = fsto_submit_request(0, &picture, fsto_endless);
    if (status != 0) is_shown = false;
    log_printf(LOG_DEBUG, "VIDINIT: Start temp live framestore: status %d\n", status);
}

bool is_over(std::uint32_t started, std::uint32_t minutes) {
    return minutes != 0 && timer_ticks_since(started) >= std::uint64_t{minutes} * minute_ms;
}

} // namespace

void show_temporary_display(std::intptr_t, void *) {
    const std::uint32_t started = timer_get_ticks();
    if (!vout_is_connected(0)) show_first_camera();
    begin_overlays();
    // As long as nothing takes its place, the first camera is better than a dark monitor.
    while (is_shown || !is_over(started, vidinit_chosen.timeout)) {
        if (is_over(started, vidinit_chosen.banner_timeout))
            hide_network_settings();
        else
            refresh_network_settings();
        OS_SLEEP(os_ticks_per_second());
    }
    end_overlays();
    log_printf(LOG_DEBUG, "VIDINIT: Stop live framestore: status %d\n", picture.status);
}
