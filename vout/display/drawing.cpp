/*
 * Scales a segment's picture into its place in a frame and covers the private parts there. draw
 * settles the place, crops to the frame, leaves the fields to place_picture and covers last, since
 * covering works on pixels already in the frame. display_set_privacy_zone stores an area under a
 * lock and marks it new, so that cover_new_areas can cover a picture that stays. The remembered
 * places have no lock: draw and cover_new_areas belong on one thread.
 */
#include "vout/display/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace displaying {

namespace {

// ---------------------------------------------------------------- private areas

enum cover_mode : std::int32_t { uncovered = 0, in_blocks = 2, first_pixel = 3 };
constexpr std::uint32_t private_areas_feature = 1 << 2;

// 1 has no name in cover_mode: cover paints black for whatever isn't 0, 2 or 3.
sv_int priv_zones_enabled{1};
sv_word web_features{private_areas_feature};

const sv_definition settings[] = {
    {"priv_zones_enabled", SV_SIGNED, &priv_zones_enabled, 4, 1, nullptr,
     "How private areas are covered on monitors: 0 not at all, 1 black, 2 in blocks, 3 in the "
     "colour of their corner"},
    {"web_features", SV_UNSIGNED, &web_features, 4, 1, nullptr,
     "Bit 2: private areas are covered on monitors"},
};

struct private_area {
    disp_area area; // from the corner of the segment's picture
    bool is_new = false;
};
os_guarded<std::array<private_area, display_segments>> private_areas("private areas");

// The last picture's place.
std::array<disp_area, display_segments> places;

// ---------------------------------------------------------------- pixels

bool is_rgb(const image_descriptor &frame) {
    return frame.format == image_format::rgba32i;
}

// Whole pairs of pixels, inside the frame.
disp_area clip(const disp_area &area, const image_descriptor &frame) {
    // Outside RGB two pixels share their colour bytes, so the left edge goes down and the right
    // edge up to an even number: x 5 and width 4 become 4 to 10. An area outside the frame comes
    // out empty, not negative.
    const int left = std::clamp(area.x & ~1, 0, frame.width);
    const int top = std::clamp(area.y, 0, frame.height);
    const int right = std::clamp((area.x + area.width + 1) & ~1, left, frame.width);
    const int bottom = std::clamp(area.y + area.lines, top, frame.height);
    return {left, top, right - left, bottom - top};
}

std::uint8_t *pixel(const image_descriptor &frame, int x, int y) {
    // The stride counts pixels, not bytes.
    const std::ptrdiff_t at = std::ptrdiff_t{y} * frame.stride + x;
    return static_cast<std::uint8_t *>(frame.planes[0]) + at * (is_rgb(frame) ? 4 : 2);
}

void fill(const image_descriptor &frame, const disp_area &area, std::uint32_t word) {
    // A word is one RGB pixel but two neighbouring pixels otherwise, so the area must have been
    // clipped to whole pairs.
    const int words = is_rgb(frame) ? area.width : area.width / 2;
    for (int y = area.y; y < area.y + area.lines; ++y) {
        std::uint8_t *at = pixel(frame, area.x, y);
        for (int n = 0; n < words; ++n, at += sizeof word) std::memcpy(at, &word, sizeof word);
    }
}

void blur(const image_descriptor &frame, const disp_area &area) {
    // An eightieth of the frame's width, rounded up to a multiple of 8: 720 gives 9, then 16.
    const int block = (frame.width / 80 + 7) / 8 * 8;
    std::uint8_t *const start = pixel(frame, area.x, area.y);
    const int line = frame.stride * (is_rgb(frame) ? 4 : 2);
    if (is_rgb(frame)) {
        for (int colour = 0; colour < 3; ++colour)
            disp_block_average(start + colour, block, block, 4, line, area.width, area.lines);
        return;
    }
    // Brightness is in the odd bytes, colour in bytes 0 and 2 of each four. A colour value serves
    // two pixels, so half as many make a block equally wide on the monitor.
    disp_block_average(start + 1, block, block, 2, line, area.width, area.lines);
    for (const int chroma : {0, 2})
        disp_block_average(start + chroma, block / 2, block, 4, line, area.width / 2, area.lines);
}

void cover(const image_descriptor &frame, const disp_area &wanted) {
    const int how = priv_zones_enabled;
    const disp_area area = clip(wanted, frame);
    // The wanted size is tested too, since rounding to pairs would turn an empty area at x 5 into
    // the pixels from 4 to 6.
    if (how == uncovered || (web_features & private_areas_feature) == 0 || area.width == 0 ||
        area.lines == 0 || wanted.width <= 0 || wanted.lines <= 0)
        return;
    if (how == in_blocks) return blur(frame, area);
    if (how != first_pixel) return paint_black(frame, area);
    std::uint32_t word = 0;
    std::memcpy(&word, pixel(frame, area.x, area.y), sizeof word);
    fill(frame, area, word);
}

void cover_segment(const image_descriptor &frame, int segment, disp_area area) {
    if (area.width <= 0 || area.lines <= 0) return;
    // The area is counted in frame pixels, so it doesn't grow with a picture that is scaled up.
    area.x += places[segment].x;
    area.y += places[segment].y;
    cover(frame, area);
}

// ---------------------------------------------------------------- pictures

bool is_sound(const DISP_BUFF &buffer) {
    const struct {
        bool bad;
        const char *text;
        int value;
    } checks[] = {
        {buffer.shown.y < 0, "DISPLAY_DRV_5631: Bad fs_vert value (%d)\r\n", buffer.shown.y},
        {buffer.shown.x < 0, "DISPLAY_DRV_5631: Bad fs_horiz value (%d)\r\n", buffer.shown.x},
        {buffer.lines <= 0, "DISPLAY_DRV_5631: Bad image_lines value? (%d)\r\n", buffer.lines},
        {buffer.width <= 0, "DISPLAY_DRV_5631: Bad pixels_per_line value? (%d)\r\n", buffer.width},
        {buffer.stride < 16, "DISPLAY_DRV_5631: Bad bytes_per_line value? (%d)\r\n", buffer.stride},
    };
    for (const auto &[bad, text, value] : checks) {
        if (!bad) continue;
        log_printf(LOG_DEBUG, text, value);
        return false;
    }
    return buffer.img_buff != nullptr;
}

// Brings a picture whose fields were taken one after the other into a whole frame.
int join_fields(const image_descriptor &from, const image_descriptor &to) {
    const int field = chosen.fields == bottom_field ? 1 : 0;
    // Deinterlacing is used only at equal size and outside RGB. Otherwise a single field is scaled
    // to the full height, which halves the detail but mixes no two moments.
    const bool fits = from.width == to.width && from.height == to.height && !is_rgb(to);
    return fits ? image_deinterlace(context(), from, to, field)
                : image_scale(context(), image_field(from, field), to);
}

// The frame's field, whichever line the picture begins on.
image_descriptor field_of(const image_descriptor &to, int field) {
    return image_field(to, (field + to.y) & 1);
}

int place_picture(const image_descriptor &from, const image_descriptor &to, std::uint32_t mode,
                  bool interlaced) {
    const bool has_fields = (mode & DISPLAY_DEINTERLACE) != 0 && chosen.fields != fields_together;
    if (!interlaced) return has_fields ? join_fields(from, to) : image_scale(context(), from, to);
    if ((mode & (only_field_0 | only_field_1)) != 0)
        return image_scale(context(), from, field_of(to, (mode & only_field_1) != 0 ? 1 : 0));
    // At equal heights no lines are blended, so one pass will do. Otherwise each field is scaled
    // alone, or lines of two moments would mix.
    if (!has_fields || from.height == to.height) return image_scale(context(), from, to);
    const int first = image_scale(context(), image_field(from, 0), field_of(to, 0));
    const int second = image_scale(context(), image_field(from, 1), field_of(to, 1));
    return first != 0 ? first : second;
}

} // namespace

// ---------------------------------------------------------------- for the task

void register_settings() {
    sv_register(SV_VIDOUT, settings);
}

// The console uses it, too. A coprocessor that was too busy to answer is asked again.
visual_context context() {
    static auto &own = *new os_guarded<visual_context>("display context"); // the task never ends
    const auto made = own.lock();
    // Made under the lock, so that two threads don't create two.
    if (*made == 0) *made = visualContextCreate();
    return *made;
}

void paint_black(const image_descriptor &frame, const disp_area &area) {
    constexpr std::uint32_t black_pair = 0x10801080;
    fill(frame, clip(area, frame), is_rgb(frame) ? 0 : black_pair);
}

void draw(int segment, const DISP_BUFF &buffer, const image_descriptor &frame, bool interlaced) {
    if (!chosen.updates) return;
    // Comes before is_sound, because clearing needs no image.
    if ((buffer.display_mode & DISPLAY_CLEAR) != 0) return paint_black(frame, buffer.shown);
    if (!is_sound(buffer)) return;

    disp_area place = buffer.shown;
    if (place.width <= 0 || place.lines <= 0) {
        place.width = buffer.width;
        place.lines = buffer.lines;
    }
    // A moved or smaller picture may leave parts of the old one visible, so the whole segment is
    // blackened. cover_segment needs the new place stored by then.
    if (places[segment] != place) {
        log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: seg %d size changed\n", segment);
        places[segment] = place;
        paint_black(frame, buffer.segment);
    }
    const disp_area seen = clip(place, frame);
    if (seen.width < 2 || seen.lines == 0) return;
    image_descriptor from = image_over(buffer.img_buff, buffer.width, buffer.lines, buffer.stride);
    // Keeps the share that is seen: 640 pixels shown 320 wide, 160 of them inside the frame, leave
    // 320. Cutting right and bottom suffices, as is_sound refuses negative positions. The limit is
    // needed because clip may widen the area beyond the place.
    from.width = std::min(from.width, from.width * seen.width / place.width);
    from.height = std::min(from.height, from.height * seen.lines / place.lines);
    image_descriptor to = frame;
    to.x = seen.x;
    to.y = seen.y;
    to.width = seen.width;
    to.height = seen.lines;
    if (from.width == 0 || from.height == 0) return;
    // Also what is there after a failure may be private.
    static_cast<void>(place_picture(from, to, buffer.display_mode, interlaced));
    // The picture's own area counts from the frame's corner, the segment's from the picture's.
    cover(frame, buffer.private_area);
    cover_segment(frame, segment, private_areas.lock()->at(segment).area);
}

bool cover_new_areas(const image_descriptor &frame) {
    bool any = false;
    const auto all = private_areas.lock();
    for (int segment = 0; segment < display_segments; ++segment) {
        private_area &each = (*all)[segment];
        // Taking the mark back makes each new area count once. An empty one counts too, but what
        // was covered stays so until the segment is drawn again.
        if (!std::exchange(each.is_new, false)) continue;
        cover_segment(frame, segment, each.area);
        any = true;
    }
    return any;
}

} // namespace displaying

void display_set_privacy_zone(int segment, const disp_area &area) {
    log_printf(LOG_DEBUG, "DISPLAY_DRV_5631: display_set_privacy_zone segment %d, %d,%d %d,%d\n",
               segment, area.x, area.y, area.x + area.width, area.y + area.lines);
    if (segment < 0 || segment >= display_segments) return;
    displaying::private_areas.lock()->at(segment) = {area, true};
}
