#include "vout/framestore/framestore.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <utility>

namespace {

constexpr int most_shown_cameras = 32;
constexpr int bad_parameter = -1;
constexpr int no_driver = -3;

std::array<std::atomic<const fsto_ops *>, fsto_channels> drivers;

bool is_channel(int channel) {
    return channel >= 0 && channel < fsto_channels;
}

struct shown_camera {
    fsto_display display;
    bool has_changed = false;
};

struct zoomed_segment {
    int zoom = 1000; // tenths of a percent, 100 to 1000
    int x = 500;
    int y = 500;
    bool centred = false;
};

std::mutex lock; // guards the tables
std::array<std::array<shown_camera, framestores_per_camera>, most_shown_cameras> shown;
std::array<zoomed_segment, fsto_segments> segments;
std::atomic<bool> zoom_on{false};

shown_camera *find_shown(int camera, int framestore) {
    const bool exists = camera >= 1 && camera <= most_shown_cameras && framestore >= 0 &&
                        framestore < framestores_per_camera;
    return exists ? &shown[camera - 1][framestore] : nullptr;
}

zoomed_segment *find_segment(int segment) {
    return segment >= 0 && segment < fsto_segments ? &segments[segment] : nullptr;
}

// Where the window's middle lies on one axis.
int window_position(const zoomed_segment &segment, int position, int source, int output) {
    constexpr int alignment = 4;
    const int window = output * segment.zoom / 1000;
    if (segment.centred) return position;
    if (source < window) return 0;
    const int most = (source - window) / 2;
    return std::clamp(output * (position - 500) / 1000, -most, most) & ~(alignment - 1);
}

} // namespace

int fsto_channel_register(int channel, const fsto_ops *ops) {
    if (!is_channel(channel) || ops == nullptr) return bad_parameter;
    drivers[channel] = ops;
    return 0;
}

namespace {

// Calls what the channel's driver has for it.
template <typename function, typename... arguments>
int call_driver(function fsto_ops::*operation, int channel, arguments &&...given) {
    const fsto_ops *const driver = is_channel(channel) ? drivers[channel].load() : nullptr;
    if (driver == nullptr || driver->*operation == nullptr) return no_driver;
    return (driver->*operation)(channel, std::forward<arguments>(given)...);
}

} // namespace

int fsto_channel_start(int channel, bool ntsc, const vout_mode_geometry *geometry) {
    return call_driver(&fsto_ops::initialise, channel, ntsc, geometry);
}

int fsto_submit_request(int channel, fsto_request *request, int repeat_count) {
    const int codec = request->codec >= 0 ? request->codec : channel;
    const fsto_ops *const driver = is_channel(codec) ? drivers[codec].load() : nullptr;
    if (driver != nullptr && driver->submit != nullptr)
        return driver->submit(channel, request, repeat_count);
    log_printf(LOG_DEBUG, "FSTO_DRV: No funcs for codec %d\n", codec);
    return no_driver;
}

int fsto_set_hold(int channel, fsto_request *request, bool hold) {
    return call_driver(&fsto_ops::set_hold, channel, request, hold);
}

int fsto_channel_set_config(int channel, const vout_mode_geometry *geometry) {
    return call_driver(&fsto_ops::set_geometry, channel, geometry);
}

int fsto_set_lens(int channel, int segment, const fsto_lens &lens) {
    return call_driver(&fsto_ops::set_lens, channel, segment, lens);
}

int fsto_channel_seg_scale_info(int channel, int segment, fsto_scale_info *info) {
    return call_driver(&fsto_ops::scale_info, channel, segment, info);
}

int fsto_channel_set_scale_callback(int channel, fsto_scale_callback callback, void *argument) {
    return call_driver(&fsto_ops::set_scale_callback, channel, callback, argument);
}

int fsto_remove_scale_callback(int channel, fsto_scale_callback callback) {
    return call_driver(&fsto_ops::remove_scale_callback, channel, callback);
}

int fsto_scale_reenqueue(int channel, int segment) {
    return call_driver(&fsto_ops::scale_again, channel, segment);
}

int fsto_set_substitute(int channel, int camera, DISP_BUFF *picture) {
    return call_driver(&fsto_ops::set_substitute, channel, camera, picture);
}

const char *fsto_status_text(int status) {
    switch (status) {
    case FSTO_ON_HOLD: return "request queued on hold";
    case FSTO_QUEUED_FOR_COLLECTION: return "request queued for collection";
    case FSTO_HALTING: return "halt request being actioned";
    case FSTO_AFTER_HALT: return "request queued waiting for post-halt";
    case FSTO_QUEUED_FOR_DECODING: return "request queued for the JPEG codec";
    case FSTO_DECODING: return "JPEG decompression in progress";
    case FSTO_DONE: return "operation completed with no error";
    case FSTO_NOT_SHOWN: return "timeout during operation";
    case FSTO_NO_SIGNAL: return "incoming video signal failure (live cameras only)";
    case FSTO_HALTED: return "framestore operation halted";
    case FSTO_NOT_DECODED: return "error in decompress operation";
    default:
        return status > 0 ? "unknown status, request in progress"
                          : "unknown status, request completed";
    }
}

void fsto_store_request_params(int camera, int framestore, const fsto_request *request) {
    shown_camera *const entry = find_shown(camera, framestore);
    if (entry == nullptr) return;
    const fsto_display wanted = request != nullptr ? request->display : fsto_display();
    std::lock_guard hold(lock);
    if (request != nullptr && entry->display == wanted) return;
    *entry = {wanted, true};
}

bool fsto_take_cam_settings(int camera, int framestore, fsto_display *display) {
    shown_camera *const entry = find_shown(camera, framestore);
    if (entry == nullptr) return false;
    std::lock_guard hold(lock);
    *display = entry->display;
    return std::exchange(entry->has_changed, false);
}

void fsto_enable_zoom(bool on) {
    zoom_on = on;
}

void fsto_centre_segment(int segment, bool centred) {
    std::lock_guard hold(lock);
    if (zoomed_segment *const one = find_segment(segment)) one->centred = centred;
}

int fsto_set_zoom(int segment, int zoom, int x, int y) {
    const auto tenths = [](int percent) { return std::clamp(percent, 0, 100) * 10; };
    std::lock_guard hold(lock);
    zoomed_segment *const one = find_segment(segment);
    if (one == nullptr) return 0;
    one->x = one->centred ? tenths(x) - 500 : tenths(x);
    one->y = one->centred ? tenths(y) - 500 : tenths(y);
    return one->zoom = std::max(tenths(zoom), 100);
}

void fsto_set_pan(int segment, int x, int y) {
    std::lock_guard hold(lock);
    zoomed_segment *const one = find_segment(segment);
    if (one == nullptr) return;
    one->x = x;
    one->y = y;
}

int fsto_get_zoom_window(int segment, int source_width, int source_height, int output_width,
                         int output_height, fsto_zoom_window *window) {
    *window = {};
    std::lock_guard hold(lock);
    const zoomed_segment *const one = find_segment(segment);
    if (!zoom_on || one == nullptr) return 1;
    window->x = window_position(*one, one->x, source_width, output_width);
    window->y = window_position(*one, one->y, source_height, output_height);
    window->scale = one->zoom / 1000.0;
    return 0;
}
