/*
 * Straightens the picture of a wide lens in two steps. map_lens() works out for each pixel of the
 * view where it lies in the source and packs that place into one word, x in the low half and y in
 * the high one, both with map_fraction_bits of fraction. warp() then only looks up these points
 * and mixes the pixels around them, so a map can serve many pictures as long as the view stays the
 * same. The directions in between are vectors in the lens's own frame.
 */
#include "platform/dsp/images/images.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace dsp {

namespace {

// In the lens's own frame: right, down, and along its axis.
struct vector {
    double x, y, z;
};

// The order of the factors matters: swapped, the result points the opposite way and the view would
// be mirrored or upside down.
vector cross(const vector &a, const vector &b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

struct orientation {
    vector ahead, right, up;
};

constexpr double quarter_turn = std::numbers::pi / 2;

// How far a view looks away from the lens's axis.
double angle_off_axis(const lens &view) {
    // A tilt from the horizon counts the other way round: 0 is a quarter turn off the axis, and a
    // quarter turn is the axis itself.
    return view.angles == lens_angles::from_horizon ? quarter_turn - view.tilt : view.tilt;
}

// Up is where the horizon lies for a lens that looks down, and the middle for one that looks up.
orientation look_around(double pan, double off_axis, bool looks_up) {
    const vector ahead = {std::sin(off_axis) * std::cos(pan), std::sin(off_axis) * std::sin(pan),
                          std::cos(off_axis)};
    // Turning `up` round turns `right` round as well, since that is computed from it: the view is
    // rotated by half a turn, not mirrored.
    const double side = looks_up ? -1 : 1;
    const vector up = {side * std::cos(off_axis) * std::cos(pan),
                       side * std::cos(off_axis) * std::sin(pan), -side * std::sin(off_axis)};
    return {ahead, cross(ahead, up), up};
}

orientation look_ahead(double pan, double tilt) {
    const vector ahead = {std::sin(pan) * std::cos(tilt), std::sin(tilt),
                          std::cos(pan) * std::cos(tilt)};
    const vector right = {std::cos(pan), 0, -std::sin(pan)};
    return {ahead, right, cross(right, ahead)};
}

orientation orientation_of(const lens &view) {
    if (view.angles != lens_angles::upright)
        return look_around(view.pan, angle_off_axis(view), view.pitch > 0);
    // Panning turns about the true vertical, so the view is first built for a level lens and then
    // rotated by the pitch. At pan 0 the pitch cancels out: tilt 0.3 and pitch 0.2 give 0.1 in the
    // level frame and 0.3 after the rotation.
    orientation level = look_ahead(view.pan, view.tilt - view.pitch);
    const double sine = std::sin(view.pitch), cosine = std::cos(view.pitch);
    for (vector *each : {&level.ahead, &level.right, &level.up})
        *each = {each->x, each->y * cosine + each->z * sine, each->z * cosine - each->y * sine};
    return level;
}

// Distance from the middle of the lens's picture, as a part of its radius.
double projected(lens_projection projection, double angle) {
    // Both projections reach 1 at a quarter turn, the rim of the lens's picture.
    if (projection == lens_projection::equal_angles) return angle / quarter_turn;
    return std::sin(angle / 2) * std::numbers::sqrt2;
}

} // namespace

void limit_direction(lens &view) {
    // Only an upright lens can look to both sides of its level. map_lens() takes the tilt as it
    // finds it, so the limit has to be applied before.
    const double least = view.angles == lens_angles::upright ? -quarter_turn : 0;
    view.tilt = std::clamp(view.tilt, least, quarter_turn);
}

void map_lens(const lens &view, int width, std::span<std::uint32_t> points) {
    const orientation eye = orientation_of(view);
    const int height = static_cast<int>(points.size()) / width;
    // Near the axis a pixel of the view is as large as one of the source.
    constexpr double small = 1e-3;
    // The slope of the projection at the axis. A radius of 500 gives about 318 for equal angles
    // and 354 for the other projection.
    const double focal_length = view.radius * projected(view.projection, small) / small;
    constexpr double unit = 1 << map_fraction_bits;
    constexpr double most = 0xffff;
    auto point = points.begin();
    for (int y = 0; y < height; ++y) {
        // Half a pixel leads to the pixel's centre: four lines lie at -1.5, -0.5, 0.5 and 1.5
        // before the zoom.
        const double down = (y + 0.5 - height / 2.0) * view.zoom_y;
        for (int x = 0; x < width; ++x, ++point) {
            const double across = (x + 0.5 - width / 2.0) * view.zoom_x * view.pixel_aspect;
            const auto part = [&](double vector::*axis) {
                return eye.ahead.*axis * focal_length + eye.right.*axis * across -
                       eye.up.*axis * down;
            };
            const double to_right = part(&vector::x), to_bottom = part(&vector::y);
            const double sideways = std::hypot(to_right, to_bottom);
            const double angle = std::atan2(sideways, part(&vector::z));
            *point = map_outside;
            // Beyond a quarter turn the lens sees nothing, and the point stays outside.
            if (angle > quarter_turn) continue;
            const double distance = view.radius * projected(view.projection, angle);
            // Keeps the direction around the axis and replaces the length by the projected
            // distance. Straight along the axis both are 0, and the point is the centre itself.
            const double scale = sideways > 0 ? distance / sideways : 0;
            // The aspect stretched `across` to work in square units, so it is divided out again
            // here. The 0.5 makes the later cast round to the nearest step.
            const double from_x =
                (view.centre_x + to_right * scale / view.pixel_aspect) * unit + 0.5;
            const double from_y = (view.centre_y + to_bottom * scale) * unit + 0.5;
            // Checked before the casts, since each half of the word has just 16 bits and a
            // negative value can't be converted.
            if (from_x < 0 || from_y < 0 || from_x >= most || from_y >= most) continue;
            *point = static_cast<std::uint32_t>(from_x) | static_cast<std::uint32_t>(from_y) << 16;
        }
    }
}

// ---------------------------------------------------------------- sampling

namespace {

// The weights in mix() add up to whole * whole. The shifts by 8 in the sampler divide by 256, so
// they fit only a `whole` of 16.
constexpr unsigned whole = 1U << map_fraction_bits;
constexpr std::uint32_t black = 0x10801080;

std::uint32_t word_at(const std::uint8_t *bytes) {
    std::uint32_t word = 0;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

// Mixes four neighbours; values may be two in one word, 16 bits apart.
std::uint32_t mix(std::uint32_t here, std::uint32_t right, std::uint32_t below,
                  std::uint32_t opposite, unsigned x, unsigned y) {
    // Two values in a word don't disturb each other as long as the weights add up to no more than
    // 256: 255 * 256 still fits into 16 bits.
    return (here * (whole - x) + right * x) * (whole - y) +
           (below * (whole - x) + opposite * x) * y;
}

struct sampler {
    const picture &from;
    unsigned columns = static_cast<unsigned>(from.width - 1); // with a neighbour to the right
    unsigned rows = static_cast<unsigned>(from.height - 1);   // and below

    bool has(std::uint32_t point) const {
        // The last column and row don't count, because mixing reads one pixel further right and
        // one line further down.
        return (point & 0xffff) / whole < columns && (point >> 16) / whole < rows;
    }
    std::uint32_t luma(std::uint32_t point) const {
        const unsigned x = (point & 0xffff) / whole;
        const std::uint8_t *const line = from.planes[0] + (point >> 16) / whole * from.strides[0];
        // Luma has the odd bytes, so the next pixel's is two bytes on, even across the border of a
        // pair.
        const std::uint8_t *const at = line + 2 * x + 1;
        const std::uint8_t *const below = at + from.strides[0];
        return mix(at[0], at[2], below[0], below[2], point % whole, (point >> 16) % whole) >> 8;
    }
    // Cb and Cr at their places in the word.
    std::uint32_t chroma(std::uint32_t point) const {
        constexpr std::uint32_t both = 0x00ff00ff;
        const unsigned x = (point & 0xffff) / (2 * whole);
        // The last pair has none to its right and is mixed with itself. In a line of 8 pixels,
        // pair 2 still reads pair 3, but pair 3 stays where it is.
        const unsigned right = 2 * x + 2 < columns ? 4 : 0;
        const std::uint8_t *const line = from.planes[0] + (point >> 16) / whole * from.strides[0];
        const std::uint8_t *const at = line + std::size_t{4} * x;
        const std::uint8_t *const below = at + from.strides[0];
        // The fraction is that of a pair, not of a pixel. With a `whole` of 16, x = 40 is pixel
        // 2.5: luma mixes halfway between pixels 2 and 3, chroma a quarter of the way from pair 1
        // to pair 2.
        return mix(word_at(at) & both, word_at(at + right) & both, word_at(below) & both,
                   word_at(below + right) & both, (point & 0xffff) / 2 % whole,
                   (point >> 16) % whole) >>
                   8 &
               both;
    }
};

} // namespace

bool warp(const picture &from, const std::uint32_t *points, const picture &to) {
    if (!is_interleaved(from) || !is_interleaved(to)) return false;
    const sampler source = {from};
    // The map has to be as wide as the output, because each line moves on by to.width points, even
    // when an odd last pixel is not written.
    for (int y = 0; y < to.height; ++y, points += to.width) {
        std::uint8_t *out = to.line(0, y);
        for (int x = 0; x + 1 < to.width; x += 2, out += 4) {
            const std::uint32_t left = points[x];
            const std::uint32_t right = points[x + 1];
            // Both pixels share the colour found at the left one's point. If either lies outside,
            // the whole pair stays black.
            std::uint32_t pair = black;
            if (source.has(left) && source.has(right))
                pair = source.chroma(left) | source.luma(left) << 8 | source.luma(right) << 24;
            std::memcpy(out, &pair, sizeof pair);
        }
    }
    return true;
}

} // namespace dsp
