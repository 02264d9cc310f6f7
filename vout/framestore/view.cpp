// The way of a picture into its segment.
#include "vout/framestore/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "sysvars/registry/sysvars.h"
#include "vout/display/display.h"
#include "vout/warp/warp.h"

#include <algorithm>
#include <cmath>

namespace framestores {

namespace {

// ---------------------------------------------------------------- mirrors

std::array<sv_word, 2> mirrored_across;
std::array<sv_word, 2> mirrored_down;

const sv_definition settings[] = {
    {"vout_mirror_h_cam_mask", SV_UNSIGNED | SV_INDEXED, &mirrored_across, 4, 2, nullptr,
     "Cameras that monitors show with left and right exchanged; bit 0 is camera 1"},
    {"vout_mirror_v_cam_mask", SV_UNSIGNED | SV_INDEXED, &mirrored_down, 4, 2, nullptr,
     "Cameras that monitors show upside down"},
};

// Cameras count from 1: camera 34 is bit 33, which is bit 1 of the second word. Camera 0 wraps
// round to a huge number, fails the test against 64 and so is never mirrored; zoom and
// covered_copy rely on that.
bool is_set(const std::array<sv_word, 2> &mask, int camera) {
    const auto bit = static_cast<unsigned>(camera - 1);
    return bit < 64 && mask32_test_bit(mask[bit / 32], bit % 32);
}

void turn_over(const image_descriptor &image) {
    const auto line = [&](int n) {
        return static_cast<std::byte *>(image.planes[0]) + std::ptrdiff_t{2} * image.stride * n;
    };
    // Lines change places from the outside in, without a second buffer: of five, 0 and 4, then 1
    // and 3, while 2 stays.
    for (int top = 0, bottom = image.height - 1; top < bottom; ++top, --bottom)
        std::swap_ranges(line(top), line(top) + 2 * image.width, line(bottom));
}

// ---------------------------------------------------------------- fields

// The cameras' decoder gives two fields; whole pictures of others are larger, or have fewer lines.
bool has_two_fields(const image_descriptor &image) {
    constexpr int most_lines = 288; // of a field
    constexpr int most_pixels = 720;
    return !hw_config.image_sensors && image.height > most_lines && image.width <= most_pixels;
}

// One field is enough for a small segment, and has no combs.
warp_fields fields_for(const image_descriptor &whole, int shown_lines, int lines) {
    if (!has_two_fields(whole)) return warp_fields::together;
    // What counts is the part left after zooming. All 576 lines have a limit of 360, so a segment
    // of 288 takes one field; a zoomed part of 288 lines has a limit of 180, and the same segment
    // takes both.
    return lines <= shown_lines * 5 / 8 ? warp_fields::one : warp_fields::apart;
}

// ---------------------------------------------------------------- private areas

// `from` to `to`, in pixels of a segment that shows `shown` pixels of a picture from `first` on.
struct stretch {
    int from = 0;
    int to = 0;
};
// Outwards to whole pairs of pixels.
stretch place_on_axis(int one, int other, int pixels, int first, int shown, int size) {
    const double scale = static_cast<double>(size) / shown;
    const auto place = [&](int thousandths) {
        return (thousandths / 1000.0 * pixels - first) * scale;
    };
    // The edges may come in either order. In 704 pixels shown whole at 352, 255 and 505
    // thousandths fall on 89.76 and 177.76 and widen to 88 and 178. Clearing the lowest bit rounds
    // negative numbers down too, so that edge also moves outwards.
    const int from = static_cast<int>(std::floor(place(std::min(one, other)))) & ~1;
    const int to = (static_cast<int>(std::ceil(place(std::max(one, other)))) + 1) & ~1;
    // A stretch wholly outside the shown part has both ends clamped to the same border, which
    // private_area_of takes as nothing to cover.
    return {std::clamp(from, 0, size), std::clamp(to, 0, size)};
}

bool is_empty(const privacy_zone &zone) {
    return zone.left == zone.right || zone.top == zone.bottom;
}

disp_area private_area_of(const place &where, const image_descriptor &whole,
                          const image_descriptor &part, int camera) {
    const privacy_zone &zone = where.private_area;
    if (is_empty(zone)) return {};
    const disp_area &area = where.area;
    stretch across =
        place_on_axis(zone.left, zone.right, whole.width, part.x - whole.x, part.width, area.width);
    stretch down = place_on_axis(zone.top, zone.bottom, whole.height, part.y - whole.y, part.height,
                                 area.lines);
    // The area has to follow the mirrored picture: in a width of 352, 88 to 178 becomes 174 to
    // 264. The ends change places so that `from` stays the smaller.
    if (is_set(mirrored_across, camera))
        across = {area.width - across.to, area.width - across.from};
    if (is_set(mirrored_down, camera)) down = {area.lines - down.to, area.lines - down.from};
    if (across.from == across.to || down.from == down.to) return {};
    return {.x = area.x + across.from,
            .y = area.y + down.from,
            .width = across.to - across.from,
            .lines = down.to - down.from};
}

// ---------------------------------------------------------------- windows and lenses

image_descriptor part_of(const image_descriptor &whole, const fsto_zoom_window &window) {
    const auto cut = [&](int size, int middle, int &first, int &length) {
        // Length and start are kept even; an odd first line would exchange the two fields. At half
        // scale 704 pixels give 352: a shift of 100 starts them at 276, and one of 300 is held at
        // 352, where the part meets the edge.
        length = std::max(static_cast<int>(size * window.scale) & ~1, std::min(size, 2));
        first += std::clamp((size - length) / 2 + middle, 0, size - length) & ~1;
    };
    if (window.scale >= 1) return whole;
    image_descriptor part = whole;
    cut(whole.width, window.x, part.x, part.width);
    cut(whole.height, window.y, part.y, part.height);
    return part;
}

int zoom(const raw_picture &picture, const place &where, const fsto_zoom_window &window,
         const image_descriptor &to, DISP_BUFF &output) {
    const image_descriptor part = part_of(picture.image, window);
    const warp_fields fields = fields_for(picture.image, part.height, to.height);
    const int camera = picture.is_from_file ? 0 : picture.camera; // people have to read those
    const auto scale = is_set(mirrored_across, camera) ? warp_mirror : warp_zoom;
    // The flag and the private area are set only after a successful warp; on failure `output`
    // keeps what it had.
    if (const int status = scale(part, to, warp_whole(part, to), fields); status != 0)
        return status;
    const bool is_apart = fields == warp_fields::apart;
    if (is_apart) output.display_mode = output.display_mode | DISPLAY_DEINTERLACE;
    if (is_set(mirrored_down, camera)) {
        turn_over(is_apart ? image_field(to, 0) : to);
        if (is_apart) turn_over(image_field(to, 1));
    }
    output.private_area = private_area_of(where, picture.image, part, camera);
    return 0;
}

// ---------------------------------------------------------------- lenses

void paint_black(const image_descriptor &image, const disp_area &area) {
    constexpr std::array<std::uint8_t, 4> pair = {0x80, 0x10, 0x80, 0x10};
    // Four bytes are two pixels, so the area's x and width have to be even; place_on_axis and the
    // copy's even width see to that.
    for (int y = area.y; y < area.y + area.lines; ++y)
        for (int x = area.x; x < area.x + area.width; x += 2)
            std::ranges::copy(pair, static_cast<std::uint8_t *>(image.planes[0]) +
                                        std::ptrdiff_t{2} * (image.stride * y + x));
}

// Through a lens a private area has no straight sides: it is covered before. Lines of two fields
// would be mixed, so that what moves has combs: one is enough.
owned_image covered_copy(const image_descriptor &picture, const privacy_zone &zone) {
    owned_image copy(image_create(picture.width & ~1, picture.height, 0, image_format::ycc422i));
    // The allocation is tested first, as the warp writes into *copy. Either failure gives null,
    // which straighten turns into -1.
    if (copy == nullptr ||
        warp_zoom(picture, *copy, warp_whole(picture, *copy),
                  has_two_fields(picture) ? warp_fields::one : warp_fields::together) != 0)
        return nullptr;
    // The copy is both whole and part here, so the zone is scaled by 1, and camera 0 keeps the
    // mirrors out of it.
    const place whole{.area = {.width = copy->width, .lines = copy->height}, .private_area = zone};
    paint_black(*copy, private_area_of(whole, *copy, *copy, 0));
    return copy;
}

int straighten(const raw_picture &picture, const place &where, const fsto_lens &lens,
               const fsto_zoom_window &window, const image_descriptor &to) {
    // One state to a segment, kept from call to call; where.segment must be below fsto_segments.
    static std::array<warp_state_ref, fsto_segments> states;
    const image_descriptor *from = &picture.image;
    owned_image copy;
    if (from->format != image_format::ycc422i || has_two_fields(*from) ||
        !is_empty(where.private_area)) {
        copy = covered_copy(*from, where.private_area);
        if (copy == nullptr) return -1;
        // From here on `from` points into the copy, which has to live until warp_lens returns.
        from = copy.get();
    }
    // The zooms are source pixels to one output pixel: half of 704 shown at 352 gives 1.
    warp_view view{.pan = window.x,
                   .tilt = window.y,
                   .zoom_x = window.scale * from->width / to.width,
                   .zoom_y = window.scale * from->height / to.height};
    return warp_lens(states[where.segment], *from, to, lens, view);
}

} // namespace

void register_mirrors() {
    sv_register(SV_VIDOUT, settings);
}

int fill_segment(const raw_picture &picture, const place &where, const fsto_lens &lens,
                 DISP_BUFF &output, fsto_scale_info &info) {
    const image_descriptor &from = picture.image;
    const image_descriptor to =
        image_over(output.img_buff, output.width, output.lines, output.stride);
    fsto_zoom_window window;
    // A window of full size is the whole picture, whatever size the segment has.
    fsto_get_zoom_window(where.segment, from.width, from.height, from.width, from.height, &window);
    // Filled before anything is drawn, so the caller has it even when the warp fails. The zoom is
    // in thousandths: a scale of 0.5 becomes 500.
    info = {.camera = picture.camera,
            .source_width = from.width,
            .source_height = from.height,
            .x = where.area.x,
            .y = where.area.y,
            .width = where.area.width,
            .height = where.area.lines,
            .pan_x = window.x,
            .pan_y = window.y,
            .zoom = static_cast<int>(std::lround(window.scale * 1000))};
    return lens.type != 0 ? straighten(picture, where, lens, window, to)
                          : zoom(picture, where, window, to, output);
}

} // namespace framestores
