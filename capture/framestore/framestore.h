// The way to the framestores, which compose the pictures of the monitors: each codec channel has a
// driver, and requests go to the one of their codec. Beside it stands what users chose for the
// monitors' segments: zoom and position, and how each camera is shown.
//
// Every context may call. Statuses are those of fsto_strerror (capture/iproc).
#pragma once

#include "capture/picture/picture.h"

#include <cstddef>
#include <cstdint>

// ---------------------------------------------------------------- requests

enum fsto_operation : int {
    FSTO_LIVE = 0,
    FSTO_DECOMPRESS = 1,
    FSTO_CLEAR = 2,
    FSTO_HALT = 3, // everything
    FSTO_HALT_CAMERA = 6,
};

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
    int fields = 0; // 0 to 4
    bool hold = false;
    bool new_grab = false;
    bool operator==(const fsto_display &) const = default;
};

struct fsto_request {
    fsto_display display;
    int codec = -1; // below 0: the channel's
    const std::byte *data = nullptr;
    int length = 0;
    const pic_struct *picture = nullptr;
    int status = 0;
    // The caller keeps the request until then.
    void (*callback)(int framestore, fsto_request *request) = nullptr;
    void *context = nullptr;
};

// What a framestore driver provides.
struct fsto_ops {
    int (*submit)(int channel, fsto_request *request, int repeat_count) = nullptr;
};

inline constexpr int fsto_channels = 16;

// 0, or -1 for a bad channel or no driver.
int fsto_channel_register(int channel, const fsto_ops *ops);
// What the driver says; -3 without one.
[[nodiscard]] int fsto_submit_request(int channel, fsto_request *request, int repeat_count);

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
