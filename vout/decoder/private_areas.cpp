// What must not be seen of a camera. For this unit's own cameras the settings say it; every picture
// carries it in its text, for those who show it later or elsewhere.
#include "vout/decoder/internal.h"

#include "cameras/vidfncs/vidfncs.h"
#include "pictures/jfif/jfif.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "sysvars/registry/sysvars.h"
#include "vout/port/port.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

namespace decoder {

namespace {

constexpr int most_private_cameras = 32;
constexpr int whole_picture = 1000;

struct corner_lists {
    std::array<sv_int, most_private_cameras> left{};
    std::array<sv_int, most_private_cameras> top{};
    std::array<sv_int, most_private_cameras> right{};
    std::array<sv_int, most_private_cameras> bottom{};
} corners;

// Whose pictures are shown without private areas, by where they come from.
struct suppression {
    std::array<sv_word, 2> local_live{};
    std::array<sv_word, 2> local_replay{~0U, 0};
    sv_word remote_live{0};
    sv_word remote_replay{1};
} suppressed;

bool names(const std::array<sv_word, 2> &cameras, int camera) {
    const mask64 set = cameras[0] | mask64{cameras[1]} << 32;
    return camera > 0 && mask64_test_bit(set, static_cast<unsigned>(camera - 1));
}

bool is_suppressed(const pic_struct &picture) {
    const bool remote = (picture.flags & PIC_FROM_OTHER_UNIT) != 0;
    const bool replay = (picture.flags & PIC_FROM_REPLAY) != 0;
    if (remote) return (replay ? suppressed.remote_replay : suppressed.remote_live) != 0;
    return names(replay ? suppressed.local_replay : suppressed.local_live, picture.camera);
}

// Corners in any order, beyond the picture or between two thousandths: never less than was meant.
fsto_zone make_area(double x0, double y0, double x1, double y1) {
    const auto low = [](double a, double b) {
        return static_cast<int>(std::floor(std::clamp(std::min(a, b), 0.0, double{whole_picture})));
    };
    const auto high = [](double a, double b) {
        return static_cast<int>(std::ceil(std::clamp(std::max(a, b), 0.0, double{whole_picture})));
    };
    return {low(x0, x1), low(y0, y1), high(x0, x1), high(y0, y1)};
}

// ---------------------------------------------------------------- texts of pictures

constexpr std::string_view key = "PrivZone:";

// The line's values; empty when the text has no such line.
std::string_view find_line(std::string_view text) {
    for (std::size_t at = text.find(key); at != text.npos; at = text.find(key, at + 1)) {
        if (at != 0 && text[at - 1] != '\n') continue;
        const std::string_view values = text.substr(at + key.size());
        return values.substr(0, values.find_first_of(std::string_view("\r\n\0", 3)));
    }
    return {};
}

std::string_view text_in(const decoder_picture &picture) {
    const pic_struct &header = *picture.header;
    const auto size = static_cast<std::size_t>(std::max(header.comment_length, 0));
    const auto *const comment = reinterpret_cast<const char *>(picture.comment);
    const std::string_view beside = comment != nullptr ? std::string_view(comment, size) : "";
    if (const std::string_view found = find_line(beside); !found.empty()) return found;
    if (!pic_is_jpeg(header) || picture.data == nullptr || header.size <= 0) return {};
    // A whole file has its text within.
    for (const std::string_view text :
         jfif_comments({reinterpret_cast<const std::uint8_t *>(picture.data),
                        static_cast<std::size_t>(header.size)}))
        if (const std::string_view found = find_line(text); !found.empty()) return found;
    return {};
}

// ---------------------------------------------------------------- settings

void write_comment(int camera, std::string &text, std::uint32_t *) {
    const fsto_zone area = decoder_private_area(camera);
    vo_print_priv_zone(area.left, area.top, area.right, area.bottom, text);
}

void on_change(const sv_change &) {
    post_private_areas_changed();
}

} // namespace

fsto_zone private_area_in(const decoder_picture &picture, const fsto_zone &last) {
    if (is_suppressed(*picture.header)) return {};
    const std::string values(text_in(picture));
    if (values.empty()) return {};
    std::array<float, 4> percent{};
    const int count = std::sscanf(values.c_str(), "%f,%f,%f,%f", &percent[0], &percent[1],
                                  &percent[2], &percent[3]);
    const bool is_sound = count == 4 && std::all_of(percent.begin(), percent.end(),
                                                    [](float each) { return std::isfinite(each); });
    if (is_sound)
        return make_area(percent[0] * 10.0, percent[1] * 10.0, percent[2] * 10.0,
                         percent[3] * 10.0);
    log_printf(LOG_DEBUG,
               "DECODER: decode_image_fstore, Found PrivZone but couldn't read coordinates from "
               "%.31s..\n",
               values.c_str());
    return last;
}

void register_private_areas() {
    constexpr int number = SV_SIGNED | SV_INDEXED_WHOLE;
    constexpr int cameras = most_private_cameras;
    static const sv_definition table[] = {
        {"privacy_zone_tlx", number, corners.left.data(), 4, cameras, on_change,
         "Private area of each camera, which monitors cover: its left edge in thousandths of the "
         "picture, ..."},
        {"privacy_zone_tly", number, corners.top.data(), 4, cameras, on_change, "... its top, ..."},
        {"privacy_zone_brx", number, corners.right.data(), 4, cameras, on_change,
         "... its right edge ..."},
        {"privacy_zone_bry", number, corners.bottom.data(), 4, cameras, on_change,
         "... and its bottom"},
        {"priv_suppress_ll", SV_UNSIGNED | SV_INDEXED, suppressed.local_live.data(), 4, 2, nullptr,
         "Mask of the cameras whose coded live pictures are shown without private areas"},
        {"priv_suppress_lr", SV_UNSIGNED | SV_INDEXED, suppressed.local_replay.data(), 4, 2,
         nullptr, "The same for what this unit has recorded"},
        {"priv_suppress_nl", SV_UNSIGNED, &suppressed.remote_live, 4, 1, nullptr,
         "1: live pictures of other units are shown without private areas"},
        {"priv_suppress_nr", SV_UNSIGNED, &suppressed.remote_replay, 4, 1, nullptr,
         "1: recordings of other units are shown without private areas"},
    };
    sv_register(SV_VIDOUT, table);
    vidfncs_set_comment_writer(COMMENT_PRIVATE_AREA, write_comment, write_comment);
}

} // namespace decoder

fsto_zone decoder_private_area(int camera) {
    using namespace decoder;
    if (camera < 1 || camera > most_private_cameras) return {};
    const auto index = static_cast<std::size_t>(camera - 1);
    return make_area(corners.left[index], corners.top[index], corners.right[index],
                     corners.bottom[index]);
}
