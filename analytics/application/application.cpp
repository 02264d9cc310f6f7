/*
 * Runs the analysis of camera pictures in one task. Once a second it settles which cameras are
 * collected and how urgently; on each pass it hands a picture that has come to that camera's own
 * analysis, and gives text that isn't empty to the hook. The analyses belong to the task alone,
 * whereas the hook is atomic, as it is set from outside.
 */
#include "analytics/application/application.h"

#include "analytics/debugimages/debugimages.h"
#include "analytics/feed/feed.h"
#include "analytics/settings/settings.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>

namespace {

constexpr int analytics_stream = 23; // its pictures aren't coded
constexpr int interval_ms = 200;

std::atomic<va_results_hook> results{nullptr};

// ---------------------------------------------------------------- which cameras

// Somebody who crosses a wire is near it for less than a second, so that these cameras go before
// viewers.
picture_feed::priority priority_of(int camera) {
    // The number is checked first, as run() goes through all analytics_cameras, whatever the
    // system's count is; beyond that count the mode isn't asked for.
    const bool is_wanted = camera <= sys_camera_count() &&
                           vidfncs_camera_mode(camera) != CAMERA_OFF && va_is_looking(camera);
    if (!is_wanted) return picture_feed::none;
    return va_has_wire(camera) ? picture_feed::before_viewers : picture_feed::with_viewers;
}

// ---------------------------------------------------------------- the analysis

using analysis_ref = std::unique_ptr<camera_analysis>;

void analyse(int camera, analysis_ref &own, const grey_picture &picture) {
    // The reset is asked for first, so that the call is made even without an analysis. The other
    // way round, a request could outlast the new object and replace it again at the next picture.
    if (va_take_reset(camera) || own == nullptr) own = std::make_unique<camera_analysis>(camera);
    const background_model *const known = own->background();
    // No background counts as a new size, so that the picture's own size is told in place of the
    // one from tell_sizes().
    const bool has_new_size =
        known == nullptr || known->width() != picture.width || known->height() != picture.height;
    if (va_take_commit(camera) || has_new_size) va_tell_size(camera, picture.width, picture.height);
    const std::string text =
        own->analyse(picture.pixels, picture.width, picture.height, picture.stride,
                     va_settings_of(camera), timer_get_ticks64());
    va_debug_images_post(camera, picture, own->background());
    // Read once, so that the pointer tested is the one called, even if the hook is set to null in
    // between.
    const va_results_hook hook = results;
    if (!text.empty() && hook != nullptr) hook(camera, text);
}

// Whoever draws regions has to know them before there is one.
void tell_sizes() {
    int width = 0, height = 0;
    compress_res_size(RES_CIF, &width, &height);
    for (int camera = 1; camera <= analytics_cameras; ++camera) va_tell_size(camera, width, height);
}

void run(std::intptr_t, void *) {
    static picture_feed feed({.stream = analytics_stream, .interval_ms = interval_ms});
    std::array<analysis_ref, analytics_cameras> analyses;
    tell_sizes();
    // Starting 1000 ticks back lets the first pass choose at once.
    for (std::uint32_t last_choice = timer_get_ticks() - 1000;;) {
        const bool may_choose = timer_ticks_since(last_choice) >= 1000;
        if (may_choose) last_choice = timer_get_ticks();
        for (int camera = 1; camera <= analytics_cameras; ++camera) {
            analysis_ref &own = analyses[static_cast<std::size_t>(camera - 1)];
            if (may_choose) feed.collect(camera, priority_of(camera));
            // The analysis is kept while its camera isn't collected, and rest() is called on each
            // such pass, so it has to bear repetition.
            if (feed.collected(camera) == picture_feed::none && own != nullptr) own->rest();
            feed.take(camera, [&](const grey_picture &picture) { analyse(camera, own, picture); });
        }
        feed.wait();
    }
}

void say_state(int camera, std::string &text, std::uint32_t *) {
    if (va_is_forensic(camera)) text += "VSD:ForensicsMode,1\r\n";
    if (va_is_paused(camera)) text += "Analytics: Paused\r\n";
}

} // namespace

void va_set_results_hook(va_results_hook hook) {
    results = hook;
}

void video_analytics_start() {
    vidfncs_set_comment_writer(COMMENT_ANALYTICS_STATE, say_state);
    create_task("IMG_PROC", run, 0, nullptr, 0x4000, 7);
    va_run_request();
}
