/*
 * Measures how sharp the pictures of up to eight cameras are, and gives that out as text, as
 * pictures and as a tone. One task owns the picture feed and stores its results in states, behind
 * a lock for each camera; the text and tone functions fetch them through value_of. A camera takes
 * part while its mask in enabled isn't 0.
 */
#include "analytics/focus/focus.h"

#include "analytics/feed/feed.h"
#include "analytics/vmdserv/vmdserv.h"
#include "cameras/vidfncs/vidfncs.h"
#include "pictures/jfif/jfif.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

namespace {

constexpr int focus_stream = 27; // its pictures aren't coded
constexpr int interval_ms = 200;
constexpr int cameras = 8;

// Any bit switches the measuring on, as is_watched compares the whole mask with 0. With 4 alone
// the numbers still appear in the text, but without the rectangle and the picture of details.
enum features : std::uint32_t { feature_measure = 1, feature_source = 4 };

std::array<sv_word, cameras> enabled;
sv_int has_tone{0};

struct camera_state {
    std::mutex lock; // guards the value
    focus_value value;
    bool is_measured = false;
    std::uint32_t phase = 0; // of the tone, in 2^32 parts of a wave; the sound's thread has it
};
std::array<camera_state, cameras> states;

bool is_watched(int camera) {
    // The range is tested first, since the index at the end relies on it.
    return camera >= 1 && camera <= cameras && camera <= sys_camera_count() &&
           enabled[static_cast<std::size_t>(camera - 1)] != 0;
}

// For whoever looks into it, as other analytics show what they see.
void post_pictures(int camera, const grey_picture &picture) {
    // Read once, so both tests below go by the same value even if the setting changes meanwhile.
    const std::uint32_t wanted = enabled[static_cast<std::size_t>(camera - 1)];
    const auto post = [&](const char *name, const std::uint8_t *pixels, int stride) {
        constexpr int quality = 95;
        const auto grey = [&](int x, int y) {
            const std::uint8_t level = pixels[std::ptrdiff_t{y} * stride + x];
            return jfif_colour{level, level, level};
        };
        vmd_stream_calls.post_picture(camera, name, picture.width, picture.height,
                                      jfif_paint(picture.width, picture.height, grey, quality));
    };
    if ((wanted & feature_source) != 0) post("ctd-src-img", picture.pixels, picture.stride);
    if ((wanted & feature_measure) == 0) return;
    const auto details =
        focus_details(picture.pixels, picture.width, picture.height, picture.stride);
    // The details have no padding, so their stride is the width and not that of the source.
    post("ctd-rslt-img", details.data(), picture.width);
}

void run(std::intptr_t, void *) {
    // Static because a feed has to outlive its collectors, which hold a pointer to it, as does the
    // table of feeds.
    static picture_feed feed({.stream = focus_stream, .interval_ms = interval_ms});
    for (;;) {
        for (int camera = 1; camera <= cameras; ++camera) {
            camera_state &own = states[static_cast<std::size_t>(camera - 1)];
            // Asked in every round, so a changed setting takes effect after one wait at the
            // latest. For a camera no longer watched this also frees what was waiting.
            feed.collect(camera,
                         is_watched(camera) ? picture_feed::with_viewers : picture_feed::none);
            feed.take(camera, [&own, camera](const grey_picture &picture) {
                post_pictures(camera, picture);
                const focus_value value =
                    focus_measure(picture.pixels, picture.width, picture.height, picture.stride);
                // Taken only after the measuring, so that readers wait for a copy and not for the
                // whole computation.
                const std::lock_guard hold(own.lock);
                own.value = value;
                own.is_measured = true;
            });
        }
        feed.wait();
    }
}

// False until the first picture is measured, so a camera just switched on has no text yet and
// keeps its own sound. is_measured is never reset: a camera switched off and on again starts with
// its last value.
bool value_of(int camera, focus_value *value) {
    if (!is_watched(camera)) return false;
    camera_state &own = states[static_cast<std::size_t>(camera - 1)];
    const std::lock_guard hold(own.lock);
    *value = own.value;
    return own.is_measured;
}

void say_focus(int camera, std::string &text, std::uint32_t *) {
    focus_value value;
    if (!value_of(camera, &value)) return;
    text += str_printf("CFM:FV,%d\r\nCFM:FCT,%d\r\n", value.whole, value.best);
    if ((enabled[static_cast<std::size_t>(camera - 1)] & feature_measure) != 0)
        text += str_printf("Draw:c:00FF00;r:%d,%d,%d,%d\r\n", value.left, value.top, value.right,
                           value.bottom);
}

} // namespace

void cfm_variables_create() {
    const sv_definition table[] = {
        {"cfm_features_enable", SV_SIGNED | SV_INDEXED | SV_NO_STORE, enabled.data(), 4, cameras,
         nullptr,
         "1: the sharpness of the camera's picture is measured, for whoever focuses its lens. What "
         "it is measured by is posted in \"/stream/local/image\", with 4 more the picture, too"},
        {"cfm_assoc_tone", SV_SIGNED | SV_NO_STORE, &has_tone, 4, 1, nullptr,
         "1: and is heard as a tone in place of the camera's sound"},
    };
    sv_register(SV_ANALYTICS, table);
}

void cfm_process_start() {
    vidfncs_add_comment_func(say_focus);
    create_task("zrk_cfm_process_task", run, 0, nullptr, 0x4000, 10);
}

bool cfm_assoc_tone_req(int camera) {
    focus_value value;
    return has_tone != 0 && value_of(camera, &value);
}

// A square wave, which goes on where the last samples ended.
void tone_data_generator(int camera, std::span<std::int16_t> samples, int sample_rate) {
    constexpr std::int16_t high = 0x4000;
    focus_value value;
    // Silence comes first, so that an early return leaves zeros and not whatever the buffer held.
    std::ranges::fill(samples, std::int16_t{0});
    if (sample_rate < 1 || !value_of(camera, &value)) return;
    // In Hz: a sharpness of 0 gives 80, one of 460 gives 2 * 500 = 1000.
    const auto frequency = static_cast<std::uint64_t>(2 * (value.whole + 40));
    // A whole wave is 2^32, which needs the 64 bits for the shift. 1000 Hz at 8000 samples a
    // second makes a step of 2^29, so a wave takes eight samples, four high and four at 0.
    const auto step =
        static_cast<std::uint32_t>((frequency << 32) / static_cast<std::uint64_t>(sample_rate));
    // A reference, so that the next call goes on with the phase reached here and no click is heard
    // at the seam.
    std::uint32_t &phase = states[static_cast<std::size_t>(camera - 1)].phase;
    for (std::int16_t &each : samples) {
        each = phase < 1U << 31 ? high : std::int16_t{0};
        // Meant to overflow: the wrap past 2^32 begins the next wave.
        phase += step;
    }
}
