#include "vout/warp/warp.h"

#include "platform/chip/chip.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace {

// All scaling is one thread's. A coprocessor that was too busy to answer is asked again with the
// next picture.
visual_context context() {
    static visual_context own = 0;
    if (own == 0) own = visualContextCreate();
    return own;
}

image_descriptor part_of(const image_descriptor &from, const image_descriptor &to,
                         const warp_window &window) {
    // Pairs of pixels share their colour, and pairs of lines belong to two fields.
    const auto first = [](int length, int part, int middle) {
        return std::clamp(length / 2 + middle - part / 2, 0, length - part) & ~1;
    };
    const auto length = [](int most, double wanted) {
        return std::clamp(static_cast<int>(std::lround(wanted)), std::min(most, 2), most);
    };
    image_descriptor part = from;
    part.width = length(from.width, to.width * window.zoom_x);
    part.height = length(from.height, to.height * window.zoom_y);
    part.x += first(from.width, part.width, window.x);
    part.y += first(from.height, part.height, window.y);
    return part;
}

} // namespace

// ---------------------------------------------------------------- windows

warp_window warp_whole(const image_descriptor &from, const image_descriptor &to) {
    return {.zoom_x = static_cast<double>(from.width) / to.width,
            .zoom_y = static_cast<double>(from.height) / to.height};
}

int warp_zoom(const image_descriptor &from, const image_descriptor &to, const warp_window &window,
              warp_fields fields) {
    const image_descriptor part = part_of(from, to, window);
    switch (fields) {
    case warp_fields::together: return image_scale(context(), part, to);
    case warp_fields::one: return image_scale(context(), image_field(part, 0), to);
    case warp_fields::apart: break;
    }
    const int first = image_scale(context(), image_field(part, 0), image_field(to, 0));
    const int second = image_scale(context(), image_field(part, 1), image_field(to, 1));
    return first != 0 ? first : second;
}

int warp_mirror(const image_descriptor &from, const image_descriptor &to, const warp_window &window,
                warp_fields fields) {
    const int status = warp_zoom(from, to, window, fields);
    return status != 0 ? status : image_mirror(context(), to);
}

// ---------------------------------------------------------------- lenses

struct warp_state {
    struct parameters {
        int source_width = 0;
        int source_height = 0;
        int width = 0;
        int height = 0;
        fsto_lens lens;
        bool operator==(const parameters &) const = default;
    };
    parameters made_for;
    warp_view wanted;
    warp_view shown;
    image_map map;

    ~warp_state() { chip::arena_free(map.points); }
};

void warp_release::operator()(warp_state *state) const {
    delete state;
}

namespace {

struct lens_model {
    dsp::lens_angles angles;
    dsp::lens_projection projection;
};

lens_model model_of(int type) {
    using enum dsp::lens_angles;
    using enum dsp::lens_projection;
    static constexpr std::array<lens_model, 7> models = {{{upright, equal_areas}, // any other
                                                          {upright, equal_areas},
                                                          {from_axis, equal_areas},
                                                          {upright, equal_angles},
                                                          {from_axis, equal_angles},
                                                          {from_horizon, equal_areas},
                                                          {from_horizon, equal_angles}}};
    return models[type > 0 && type < static_cast<int>(models.size()) ? type : 0];
}

lens_view describe(const image_descriptor &from, const fsto_lens &lens, const warp_view &view) {
    const auto [angles, projection] = model_of(lens.type);
    const bool has_centre = lens.centre_x != 0 || lens.centre_y != 0;
    const bool has_aspect = lens.pixel_aspect_x > 0 && lens.pixel_aspect_y > 0;
    return {.angles = angles,
            .projection = projection,
            .diameter = lens.ratio * from.height,
            .centre_x = has_centre ? lens.centre_x : from.width / 2.0,
            .centre_y = has_centre ? lens.centre_y : from.height / 2.0,
            .pixel_aspect =
                has_aspect ? static_cast<double>(lens.pixel_aspect_x) / lens.pixel_aspect_y : 1,
            .pitch = 10 * lens.pitch,
            .pan = view.pan,
            .tilt = view.tilt,
            .zoom_x = view.zoom_x,
            .zoom_y = view.zoom_y};
}

// An upright view doesn't follow the last digit of a lens that is told to hold still.
bool is_same_view(const warp_state &state, const warp_view &view, int lens_type) {
    if (view == state.wanted || view == state.shown) return true;
    const int slack = model_of(lens_type).angles == dsp::lens_angles::upright ? 1 : 0;
    return view.zoom_x == state.shown.zoom_x && view.zoom_y == state.shown.zoom_y &&
           std::abs(view.pan - state.shown.pan) <= slack &&
           std::abs(view.tilt - state.shown.tilt) <= slack;
}

bool has_room(warp_state &state, int width, int height) {
    if (state.map.width == width && state.map.height == height) return true;
    chip::arena_free(state.map.points);
    state.map = {};
    void *const points = chip::arena_allocate(image_map_size(width, height));
    if (points != nullptr) state.map = {points, width, height};
    return points != nullptr;
}

} // namespace

int warp_lens(warp_state_ref &state, const image_descriptor &from, const image_descriptor &to,
              const fsto_lens &lens, warp_view &view) {
    if (state == nullptr) state.reset(new warp_state);
    const warp_state::parameters now = {from.width, from.height, to.width, to.height, lens};
    if (state->made_for != now || !is_same_view(*state, view, lens.type)) {
        state->made_for = {};
        if (!has_room(*state, to.width, to.height)) {
            log_printf(LOG_DEBUG, "DEWARP: malloc failed\n");
            return -1;
        }
        lens_view seen = describe(from, lens, view);
        const int status = image_map_lens(context(), seen, state->map);
        if (status != 0) {
            log_printf(LOG_DEBUG, "DEWARP: warpGenXyImage failed status %d\n", status);
            return status;
        }
        state->made_for = now;
        state->wanted = state->shown = view;
        state->shown.pan = seen.pan;
        state->shown.tilt = seen.tilt;
    }
    view = state->shown;
    const int status = image_warp(context(), from, state->map, to);
    if (status != 0) log_printf(LOG_DEBUG, "DEWARP: zr_warpImage failed status %d\n", status);
    return status;
}
