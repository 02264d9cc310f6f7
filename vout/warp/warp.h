// Pictures on their way into a segment: zoomed, mirrored, or freed of their lens's distortion.
//
// For the framestore driver's scaling task. All pictures are Cb Y Cr Y, the zoom's source may be
// planar, too. 0, or -1 when the coprocessor refuses: the output then holds whatever it left there.
#pragma once

#include "pictures/codecs/codecs.h"
#include "vout/framestore/framestore.h"

#include <memory>

// The part of a picture that fills the output. It never reaches over the picture's edges.
struct warp_window {
    int x = 0; // of its middle, from the picture's
    int y = 0;
    double zoom_x = 1; // pixels of the picture for each of the output
    double zoom_y = 1;
    bool operator==(const warp_window &) const = default;
};
// The one that shows whole pictures.
warp_window warp_whole(const image_descriptor &from, const image_descriptor &to);

// What becomes of a picture's two fields.
enum class warp_fields {
    together, // they were taken at once
    one,      // only the first is used, since the output is shown at once
    apart,    // the output has two fields, too
};

[[nodiscard]] int warp_zoom(const image_descriptor &from, const image_descriptor &to,
                            const warp_window &window, warp_fields fields);

// The same with left and right exchanged.
[[nodiscard]] int warp_mirror(const image_descriptor &from, const image_descriptor &to,
                              const warp_window &window, warp_fields fields);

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
    double zoom_x = 1; // pixels of the picture for each of the output, in the lens's middle
    double zoom_y = 1;
    bool operator==(const warp_view &) const = default;
};
// May correct the view to what the lens shows. `state` is null at first.
[[nodiscard]] int warp_lens(warp_state_ref &state, const image_descriptor &from,
                            const image_descriptor &to, const fsto_lens &lens, warp_view &view);
