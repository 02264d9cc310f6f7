/*
 * Serves the calls that work on pictures: scaling, masks, noise, fields, text and lens maps.
 * Pictures and maps are first resolved from addresses in the request, and the work starts only
 * when all that it needs was found; the last word then tells whether it was done. Two pairs of
 * calls build on each other: the settings for deinterlacing wait in the context for the pictures
 * that follow, and a map that is computed into shared memory is later read for warping.
 */
#include "platform/dsp/calls/calls.h"

#include "platform/dsp/contexts.h"

#include <cmath>
#include <numbers>

namespace dsp {

void image_scale(std::span<std::byte> request) {
    const std::optional<picture> from = picture_argument(request, 0);
    const std::optional<picture> to = picture_argument(request, 1);
    context &here = *find_context(argument(request, 2));
    set_success(request, 3, from && to && here.pictures.scale(*from, *to));
}

void image_cover(std::span<std::byte> request) {
    const std::optional<picture> image = picture_argument(request, 0);
    const std::uint32_t stride = argument(request, 2);
    const std::byte *mask = nullptr;
    // The mask has a bit for each pixel, so a picture 720 wide needs a stride of at least 90. The
    // product is taken in 64 bits, as a stride of 0x20000000 would otherwise wrap to 0. The upper
    // limit keeps the later conversion to int in range.
    if (image && std::uint64_t{stride} * 8 >= static_cast<std::uint64_t>(image->width) &&
        stride <= 0x10000)
        mask = shared_record(argument(request, 1),
                             std::size_t{stride} * static_cast<std::size_t>(image->height));
    if (mask != nullptr)
        cover(*image, reinterpret_cast<const std::uint8_t *>(mask), static_cast<int>(stride),
              argument(request, 3));
    set_success(request, 5, mask != nullptr);
}

void image_filter(std::span<std::byte> request) {
    const std::optional<picture> fresh = picture_argument(request, 0);
    const std::optional<picture> kept = picture_argument(request, 1);
    // Both pictures must have their chroma laid out in the same way. The context in word 2 isn't
    // read here; it only decides where the call runs.
    const bool alike = fresh && kept && is_interleaved(*fresh) == is_interleaved(*kept);
    if (alike) filter_noise(*fresh, *kept);
    set_success(request, 3, alike);
}

// ---------------------------------------------------------------- fields and text

void image_set_up_deinterlace(std::span<std::byte> request) {
    const auto method = static_cast<deinterlace_method>(argument(request, 0));
    const bool known =
        method <= deinterlace_method::adaptive || method == deinterlace_method::filter;
    const std::uint32_t offset = argument(request, 3);
    // Settings are replaced as a whole or not at all, so a refused call leaves the former ones in
    // force.
    if (known && offset < 4)
        find_context(argument(request, 4))->fields = {
            .method = method,
            .weave_threshold = static_cast<int>(argument(request, 1)),
            .bob_threshold = static_cast<int>(argument(request, 2)),
            .byte_offset = static_cast<int>(offset)};
    set_success(request, 5, known && offset < 4);
}

void image_deinterlace(std::span<std::byte> request) {
    const std::optional<picture> from = picture_argument(request, 0);
    const std::optional<picture> to = picture_argument(request, 1);
    // Only the lowest bit counts, so 0 and 2 both name field 0.
    const int field = static_cast<int>(argument(request, 2) & 1);
    const deinterlacer &how = find_context(argument(request, 3))->fields;
    set_success(request, 4, from && to && deinterlace(*from, *to, field, how));
}

void image_overlay(std::span<std::byte> request) {
    const std::optional<picture> below = picture_argument(request, 0);
    const std::optional<picture> text = picture_argument(request, 1);
    const std::optional<picture> to = picture_argument(request, 2);
    set_success(request, 4, below && text && to && overlay(*below, *text, *to));
}

void image_mirror(std::span<std::byte> request) {
    const std::optional<picture> image = picture_argument(request, 0);
    // The picture is its own output, so the caller's original is overwritten.
    set_success(request, 2, image && mirror(*image));
}

// ---------------------------------------------------------------- maps

namespace {

std::uint32_t *map_argument(std::span<const std::byte> request, unsigned n, int width, int height) {
    constexpr int longest = 16384;
    // With both sides at most 16384, the map takes at most 1 GiB, which fits even a size of 32
    // bits.
    if (width < 1 || height < 1 || width > longest || height > longest) return nullptr;
    const std::uint32_t address = argument(request, n);
    // The map is used as whole words, and shared_record doesn't test alignment.
    if (address % alignof(std::uint32_t) != 0) return nullptr;
    return reinterpret_cast<std::uint32_t *>(
        shared_record(address, sizeof(std::uint32_t) * width * height));
}

// In radians: 900 tenths give half of pi.
constexpr double tenth_of_a_degree = std::numbers::pi / 1800;

lens lens_argument(std::span<const std::byte> request, unsigned first) {
    const auto number = [&](unsigned word) {
        return static_cast<std::int32_t>(argument(request, first + word));
    };
    // Fixed point with 16 bits behind the point, and signed: 0x18000 is 1.5, and a diameter of
    // 0x20000 gives a radius of 1.
    const auto real = [&](unsigned word) { return number(word) / 65536.0; };
    const auto angle = [&](unsigned word) { return number(word) * tenth_of_a_degree; };
    return {.angles = static_cast<lens_angles>(number(lens_counted)),
            .projection = static_cast<lens_projection>(number(lens_projected)),
            .radius = real(lens_diameter) / 2,
            .centre_x = real(lens_centre_x),
            .centre_y = real(lens_centre_y),
            .pixel_aspect = real(lens_pixel_aspect),
            .pitch = angle(lens_pitch),
            .pan = angle(lens_pan),
            .tilt = angle(lens_tilt),
            .zoom_x = real(lens_zoom_x),
            .zoom_y = real(lens_zoom_y)};
}

// The inverse of lens_argument's angles. A negative angle keeps its bits in the unsigned word: -45
// degrees become -450, stored as 0xfffffe3e, which reads back as -450.
std::uint32_t in_tenths(double angle) {
    return static_cast<std::uint32_t>(std::lround(angle / tenth_of_a_degree));
}

} // namespace

// The map, its width and height, the context; the lens, whose direction is also the answer.
void image_map_lens(std::span<std::byte> request) {
    constexpr unsigned first = 4;
    const int width = static_cast<int>(argument(request, 1));
    const int height = static_cast<int>(argument(request, 2));
    std::uint32_t *const points = map_argument(request, 0, width, height);
    lens view = lens_argument(request, first);
    const bool usable = points != nullptr && view.radius > 0 && view.pixel_aspect > 0;
    if (usable) {
        // The direction is limited before the map is made, so that the pan and tilt returned below
        // are those that the map shows. They overwrite the caller's own words.
        limit_direction(view);
        map_lens(view, width, {points, static_cast<std::size_t>(width) * height});
        set_result(request, first + lens_pan, in_tenths(view.pan));
        set_result(request, first + lens_tilt, in_tenths(view.tilt));
    }
    set_success(request, first + lens_words, usable);
}

void image_warp(std::span<std::byte> request) {
    const std::optional<picture> from = picture_argument(request, 0);
    const std::optional<picture> to = picture_argument(request, 2);
    // The map has a point for each pixel of the output, so its size comes from there, and without
    // an output it isn't looked up. Points that aren't null therefore also prove that there is an
    // output.
    const std::uint32_t *const points =
        to ? map_argument(request, 1, to->width, to->height) : nullptr;
    set_success(request, 4, from && points != nullptr && warp(*from, points, *to));
}

} // namespace dsp
