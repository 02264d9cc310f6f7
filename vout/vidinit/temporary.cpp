#include "net/interfaces/interfaces.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "vout/config/config.h"
#include "vout/decoder/decoder.h"
#include "vout/framestore/framestore.h"
#include "vout/monitors/monitors.h"
#include "vout/vidinit/internal.h"

#include <array>
#include <atomic>

namespace {

constexpr std::uint64_t minute_ms = 60'000;
constexpr int first_camera = 1;

// By turns, since a new request takes the place of the one that runs.
struct live_picture {
    fsto_request request;
    std::atomic<bool> is_under_way{false};
};
std::array<live_picture, 2> pictures;
// Null once somebody has shown something else: the first to do so takes the monitor, which ends it.
std::atomic<fsto_request *> shown{nullptr};

void picture_done(int, fsto_request *request) {
    if (!request->is_last) return;
    auto &over = *static_cast<live_picture *>(request->context);
    shown.compare_exchange_strong(request, nullptr);
    over.is_under_way = false;
}

void show_first_camera() {
    const vout_mode_geometry geometry = voutconfig_get_config(0);
    live_picture &free = pictures[shown == &pictures[0].request ? 1 : 0];
    if (free.is_under_way.exchange(true)) return; // until the framestore has let go of it
    fsto_request &next = free.request;
    next.display = {.operation = FSTO_LIVE,
                    .camera = first_camera,
                    .width = geometry.width,
                    .height = geometry.height,
                    .fields = 2};
    next.private_area = privacy_zone_of(first_camera);
    next.callback = picture_done;
    next.context = &free;
    shown = &next;
    const int status = fsto_submit_request(0, &next, fsto_endless);
    if (status != 0) {
        shown = nullptr;
        free.is_under_way = false;
    }
    log_printf(LOG_DEBUG, "VIDINIT: Start temp live framestore: status %d\n", status);
}

void follow_private_area() {
    const fsto_request *const now = shown;
    if (now != nullptr && now->private_area != privacy_zone_of(first_camera) &&
        !vout_is_connected(0))
        show_first_camera();
}

std::atomic<bool> has_new_settings{false}; // addresses may come late, and change

bool is_over(std::uint64_t started, std::uint32_t minutes) {
    return minutes != 0 && timer_get_ticks64() - started >= minutes * minute_ms;
}

} // namespace

void show_temporary_display(std::intptr_t, void *) {
    const std::uint64_t started = timer_get_ticks64();
    if (!vout_is_connected(0)) show_first_camera();
    begin_overlays();
    const auto note_change = [](const char *) { has_new_settings = true; };
    note_change("");
    net_on_connect_add(note_change);
    net_on_disconnect_add(note_change);
    for (; !is_over(started, vidinit_chosen.timeout); OS_SLEEP(os_ticks_per_second())) {
        if (is_over(started, vidinit_chosen.banner_timeout))
            hide_network_settings();
        else if (has_new_settings.exchange(false))
            refresh_network_settings();
        follow_private_area();
    }
    end_overlays();
    // As long as nothing takes its place, the first camera is better than a dark monitor.
    for (; shown != nullptr; OS_SLEEP(os_ticks_per_second())) follow_private_area();
    log_printf(LOG_DEBUG, "VIDINIT: the temporary display has ended\n");
}
