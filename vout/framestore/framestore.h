// The way to the framestores, which compose the pictures of the monitors: each codec channel has a
// driver, and requests go to the one of their codec. Beside it stands what users chose for the
// monitors' segments: zoom and position, and how each camera is shown.
//
// Any thread may call; completion functions run in the driver's tasks and must not wait. Statuses
// are those of fsto_strerror (cameras/iproc).
#pragma once

#include "cameras/privacy/privacy.h"
#include "pictures/picture/picture.h"

#include <cstddef>
#include <cstdint>

struct DISP_BUFF;

// ---------------------------------------------------------------- geometry

// What is picture on an output, and how it looks there.
struct vout_mode_geometry {
    int width = 0; // of the active area
    int height = 0;
    int start_pixel = 0;
    int start_line = 0;
    int standard = 0; // output standard, 0 to 13 (vout/config)
    bool interlaced = false;
    int display_aspect_x = 0;
    int display_aspect_y = 0;
    int pixel_aspect_x = 0;
    int pixel_aspect_y = 0;
    bool operator==(const vout_mode_geometry &) const = default;
};

// How the camera's lens bends straight lines.
struct fsto_lens {
    int type = 0; // 0: it doesn't
    int pitch = 0;
    double ratio = 1; // of the projected diameter to the sensor's height
    int pixel_aspect_x = 1;
    int pixel_aspect_y = 1;
    int centre_x = 0;
    int centre_y = 0;
    bool operator==(const fsto_lens &) const = default;
};

// ---------------------------------------------------------------- requests

enum fsto_operation : int {
    // Every picture that the camera gives, each being one repeat. It takes the place of the live
    // request that the segment had, which counts as halted; decoded pictures and FSTO_CLEAR don't
    // end it.
    FSTO_LIVE = 0,
    FSTO_DECOMPRESS = 1,
    FSTO_CLEAR = 2,       // black; no picture that was asked for before is seen after it
    FSTO_HALT = 3,        // everything; later requests wait for its end
    FSTO_HALT_CAMERA = 6, // the live requests of the camera
};
// A repeat count of live requests: until they are halted.
inline constexpr int fsto_endless = -1;

// How a picture is to be shown.
struct fsto_display {
    int operation = FSTO_HALT_CAMERA;
    int camera = 0; // from 1
    int segment = 0;
    int scale = 0;
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    int overlay_plane = 0;
    int fields = 0;    // 0 to 4
    bool hold = false; // a live picture stands still
    bool new_grab = false;
    bool operator==(const fsto_display &) const = default;
};

// Above 0 a request is under way, otherwise it is over.
enum fsto_status : int {
    FSTO_ON_HOLD = 1,
    FSTO_QUEUED_FOR_COLLECTION = 5,
    FSTO_HALTING = 8,
    FSTO_AFTER_HALT = 9, // waits for the halt's end
    FSTO_QUEUED_FOR_DECODING = 10,
    FSTO_DECODING = 11,

    FSTO_DONE = 0,
    FSTO_NOT_SHOWN = -1,
    FSTO_NO_SIGNAL = -2, // the camera gives no picture; its live request goes on
    FSTO_HALTED = -3,
    FSTO_NOT_DECODED = -4,
};
const char *fsto_status_text(int status);

// Of a decoded picture: what cameras send. Larger ones would take the memory of all others.
inline constexpr int fsto_most_pixels = 2048 * 1536;

struct fsto_request {
    fsto_display display;
    int codec = -1; // below 0: the channel's
    // Of FSTO_DECOMPRESS: coded data in memory that both processors see, and its header.
    const std::byte *data = nullptr;
    int length = 0;
    const pic_struct *picture = nullptr;
    std::uint32_t timestamp = 0; // milliseconds, by which pictures are paced; 0 is shown at once
    // Hidden before the picture is seen.
    privacy_zone private_area{};
    int status = FSTO_DONE; // an fsto_status
    // Called once for each repeat of an accepted request, and once when it is halted; the caller
    // keeps the request, and what it points to, until the call with `is_last`.
    void (*callback)(int framestore, fsto_request *request) = nullptr;
    void *context = nullptr;
    bool is_last = false;
};

// What a segment's picture is and how it came onto the monitor.
struct fsto_scale_info {
    int camera = 0;
    int source_width = 0;
    int source_height = 0;
    int x = 0; // in the output
    int y = 0;
    int width = 0;
    int height = 0;
    int pan_x = 0;
    int pan_y = 0;
    int zoom = 0; // thousandths
    bool operator==(const fsto_scale_info &) const = default;
};
using fsto_scale_callback = void (*)(int channel, int segment, const fsto_scale_info &info,
                                     void *argument);

// What a framestore driver provides; what it leaves out isn't supported.
struct fsto_ops {
    int (*initialise)(int channel, bool ntsc, const vout_mode_geometry *geometry) = nullptr;
    int (*submit)(int channel, fsto_request *request, int repeat_count) = nullptr;
    int (*set_hold)(int channel, fsto_request *request, bool hold) = nullptr;
    int (*set_geometry)(int channel, const vout_mode_geometry *geometry) = nullptr;
    int (*set_lens)(int channel, int segment, const fsto_lens &lens) = nullptr;
    int (*scale_info)(int channel, int segment, fsto_scale_info *info) = nullptr;
    int (*set_scale_callback)(int channel, fsto_scale_callback callback, void *argument) = nullptr;
    int (*remove_scale_callback)(int channel, fsto_scale_callback callback) = nullptr;
    int (*scale_again)(int channel, int segment) = nullptr; // after zoom or lens changed
    int (*set_substitute)(int channel, int camera, DISP_BUFF *picture) = nullptr;
};

inline constexpr int fsto_channels = 16;

// 0, or -1 for a bad channel or no driver.
int fsto_channel_register(int channel, const fsto_ops *ops);
// What the driver says; -3 without one, or when it doesn't support that. A request that isn't
// accepted never calls back.
int fsto_channel_start(int channel, bool ntsc, const vout_mode_geometry *geometry);
[[nodiscard]] int fsto_submit_request(int channel, fsto_request *request, int repeat_count);
int fsto_set_hold(int channel, fsto_request *request, bool hold);
int fsto_channel_set_config(int channel, const vout_mode_geometry *geometry); // null: the default
int fsto_set_lens(int channel, int segment, const fsto_lens &lens);
int fsto_channel_seg_scale_info(int channel, int segment, fsto_scale_info *info);
int fsto_channel_set_scale_callback(int channel, fsto_scale_callback callback, void *argument);
int fsto_remove_scale_callback(int channel, fsto_scale_callback callback);
int fsto_scale_reenqueue(int channel, int segment);
// Shown in place of what the camera gives, until it is null again. Cb Y Cr Y; the driver takes it.
int fsto_set_substitute(int channel, int camera, DISP_BUFF *picture);

// ---------------------------------------------------------------- how cameras are shown

inline constexpr int framestores_per_camera = 3;

// Null stands for a camera that isn't shown.
void fsto_store_request_params(int camera, int framestore, const fsto_request *request);
// True when it has changed since the last call.
bool fsto_take_cam_settings(int camera, int framestore, fsto_display *display);

// ---------------------------------------------------------------- zoom

inline constexpr int fsto_segments = 32;

// While it's off every segment shows whole pictures.
void fsto_enable_zoom(bool on);
// Positions of a centred segment count from its middle.
void fsto_centre_segment(int segment, bool centred);
// `zoom`, `x` and `y` in percent; the zoom that it got, in tenths of a percent.
int fsto_set_zoom(int segment, int zoom, int x, int y);
// In tenths of a percent, and for a centred segment in pixels from the middle.
void fsto_set_pan(int segment, int x, int y);

struct fsto_zoom_window {
    int x = 0; // of its middle, from the source's
    int y = 0;
    double scale = 1;
};
// 0, or 1 when zoom is off.
int fsto_get_zoom_window(int segment, int source_width, int source_height, int output_width,
                         int output_height, fsto_zoom_window *window);
