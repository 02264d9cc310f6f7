// Pictures on their way into a segment: zoomed, mirrored, or freed of their lens's distortion.
//
// For the framestore driver's scaling task. 0, or -1 when the coprocessor refuses: the output then
// holds whatever it left there.
#pragma once

#include "capture/codecs/codecs.h"
#include "capture/framestore/framestore.h"

#include <memory>

// A window of the source, its middle `x` and `y` pixels from the source's.
[[nodiscard]] int warp_zoom(const image_descriptor &from, const image_descriptor &to,
                            const fsto_zoom_window &window, bool deinterlace);

[[nodiscard]] int warp_mirror(const image_descriptor &from, const image_descriptor &to);

// A view into the picture of a wide-angle lens. Each segment keeps a state, since the map from
// source to output is made only when something changes.
struct warp_state;
struct warp_release {
    void operator()(warp_state *state) const;
};
using warp_state_ref = std::unique_ptr<warp_state, warp_release>;

struct warp_view {
    int pan = 0; // tenths of a degree
    int tilt = 0;
    double zoom_x = 1;
    double zoom_y = 1;
    bool operator==(const warp_view &) const = default;
};
// May correct the view to what the lens shows.
[[nodiscard]] int warp_lens(warp_state_ref &state, const image_descriptor &from,
                            const image_descriptor &to, const fsto_lens &lens, warp_view &view);
