#include "cameras/resolution/resolution.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/frontend/frontend.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

namespace {

struct size {
    int width, height;
};
constexpr size no_size = {-1, -1};

struct resolution {
    const char *name;
    size fixed; // no_size: derived from the full size, or none
};
constexpr std::array<resolution, RES_CODES> resolutions = {{
    {"4CF", no_size},      {"2CF", no_size},     {"CIF", no_size},      {"QCF", no_size},
    {"VGA", {640, 480}},   {"SVG", {800, 600}},  {"UXG", {1600, 1200}}, {"QVG", {320, 240}},
    {"Q2V", {160, 120}},   {"XGA", {1024, 768}}, {"XG+", {1152, 864}},  {"SX+", {1408, 1056}},
    {"QXG", {2048, 1536}}, {"W28", {512, 288}},  {"W56", {1024, 576}},  {"H72", {1280, 720}},
    {"H10", {1920, 1080}}, {"XXX", no_size},     {"W43", {768, 432}},   {"W14", {256, 144}},
    {"VMD", no_size},
}};

constexpr std::array<std::string_view, RES_CODES> long_names = {
    "4CIF",  "2CIF", "CIF",   "QCIF",  "VGA",   "SVGA",   "UXGA",   "QVGA",  "Q2VGA", "XGA", "XGA+",
    "SXGA+", "QXGA", "W288P", "W576P", "HD720", "HD1080", "Custom", "W432P", "W144P", "VMD"};

bool is_code(int code) {
    return code >= 0 && code < RES_CODES;
}

const resolution &row(int code) {
    return resolutions[code];
}

size full_size() {
    constexpr int smallest = 32; // there is something left of a quarter
    size full = {static_cast<int>(sys_hres(hw_config.ntsc)),
                 static_cast<int>(sys_vres(hw_config.ntsc))};
    if (full.width < smallest || full.width > 720 || full.height < smallest) full = {704, 512};
    // An image sensor has a shape of its own, which its pictures keep.
    size sensor{};
    if (hw_config.image_sensors &&
        dmsd_get_max_res(0, hw_config.ntsc ? 1 : 0, &sensor.width, &sensor.height) == 0)
        full.height = (full.width * sensor.height / sensor.width + 8) / 16 * 16;
    return full;
}

size motion_size() {
    if (hw_config.image_sensors) return {80, hw_config.ntsc ? 60 : 64};
    const size full = full_size();
    return {full.width / 8, full.height / 8};
}

size exact_size(int code) {
    const size full = full_size();
    switch (code) {
    case RES_4CIF: return full;
    case RES_2CIF: return {full.width, full.height / 2};
    case RES_CIF: return {full.width / 2, full.height / 2};
    case RES_QCIF: return {full.width / 4, full.height / 4};
    case RES_MOTION: return motion_size();
    default: return is_code(code) ? row(code).fixed : no_size;
    }
}

void give(size found, int step, int *width, int *height) {
    *width = found.width < 0 ? found.width : found.width / step * step;
    *height = found.height;
}

// ---------------------------------------------------------------- best fit

struct known_size {
    int lowest, highest; // lines
    int width;           // 0: any
    bool progressive;    // not for interlaced pictures
    int code;
};
constexpr known_size known_sizes[] = {
    {1072, 1087, 1920, false, RES_HD_1080}, {720, 720, 1280, false, RES_HD_720},
    {576, 576, 1024, false, RES_WIDE_576},  {288, 288, 512, true, RES_WIDE_288},
    {432, 432, 768, true, RES_WIDE_432},    {144, 144, 256, true, RES_WIDE_144},
    {592, 607, 0, false, RES_SVGA},         {768, 768, 0, false, RES_XGA},
    {864, 864, 0, false, RES_XGA_PLUS},     {1056, 1071, 0, false, RES_SXGA_PLUS},
    {1200, 1200, 0, false, RES_UXGA},       {1536, 1536, 0, false, RES_QXGA},
    {480, 480, 0, true, RES_VGA},
};

// Largest first.
constexpr std::array normal_codes = {RES_QXGA, RES_UXGA, RES_SXGA_PLUS, RES_XGA_PLUS, RES_XGA,
                                     RES_SVGA, RES_VGA,  RES_QVGA,      RES_QQVGA};
constexpr std::array wide_codes = {RES_HD_1080,  RES_HD_720,   RES_WIDE_576,
                                   RES_WIDE_432, RES_WIDE_288, RES_WIDE_144};

int camera_code(int width, int height) {
    const bool even = width % 2 == 0 && height % 2 == 0;
    if (width <= 720 && height >= 384 && width % 4 == 0 && height % 4 == 0) return RES_4CIF;
    if (height >= 192 && height <= 383) {
        if (width >= 540 && width <= 720 && width % 4 == 0 && even) return RES_2CIF;
        if (width >= 270 && width <= 539 && even) return RES_CIF;
    }
    return height < 192 && width < 270 && even ? RES_QCIF : -1;
}

int nearest_code(std::span<const res_code> codes, int width, int height) {
    for (std::size_t n = 0; n + 1 < codes.size(); ++n) {
        const size above = row(codes[n]).fixed;
        const size below = row(codes[n + 1]).fixed;
        if (above.width >= width && width > below.width && above.height >= height &&
            height > below.height)
            return codes[n];
    }
    const size largest = row(codes.front()).fixed;
    return width > largest.width && height > largest.height ? codes.front() : codes.back();
}

// ---------------------------------------------------------------- between units

constexpr std::array<std::uint8_t, 32> classes = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2,
                                                  2, 1, 2, 2, 2, 2, 2, 1, 2, 1, 1, 1, 1, 1, 1, 2};
constexpr std::array<std::uint8_t, 32> swapped = {10, 11, 12, 13, 14, 15, 16, 20, 18, 19, 0,
                                                  1,  2,  3,  4,  5,  6,  21, 8,  9,  7,  17,
                                                  25, 24, 23, 22, 26, 27, 28, 29, 31, 30};
constexpr std::uint32_t accepted = 0xc27fffff;

// ---------------------------------------------------------------- output timing

constexpr std::uint32_t video_control = 811009;
constexpr std::uint32_t vga_control = 811011;

struct timing_row {
    int mode, hertz; // 0: any
    output_timing timing;
};
constexpr timing_row timings[] = {
    {0, 0, {864, 625, 704, 288, video_control, false}},
    {1, 0, {858, 525, 708, 240, video_control, false}},
    {3, 0, {858, 525, 708, 480, video_control, true}},
    {5, 0, {1650, 750, 1280, 720, video_control, false}},
    {6, 50, {2640, 1125, 1920, 540, video_control, false}},
    {6, 60, {2200, 1125, 1920, 540, video_control, false}},
    {7, 0, {2200, 1125, 1920, 1080, video_control, false}},
    {10, 0, {1056, 628, 800, 600, vga_control, false}},
    {11, 0, {1344, 806, 1024, 768, vga_control, false}},
};

} // namespace

const char *compress_res_name(int code) {
    return is_code(code) ? row(code).name : nullptr;
}

std::string_view imgrequest_resolution_name(int code) {
    return is_code(code) ? long_names[static_cast<std::size_t>(code)] : "";
}

int compress_res_from_name(const char *name) {
    const auto found = std::ranges::find_if(resolutions, [name](const resolution &each) {
        return std::string_view(each.name) == name;
    });
    return found == resolutions.end() ? -1 : static_cast<int>(found - resolutions.begin());
}

int compress_res_size_ext(int code, int *width, int *height) {
    give(code < RES_VGA ? no_size : exact_size(code), 16, width, height);
    return code - RES_VGA;
}

int compress_res_size(int code, int *width, int *height) {
    if (code >= RES_VGA)
        compress_res_size_ext(code, width, height);
    else
        give(exact_size(code), 8, width, height);
    return code;
}

int compress_res_from_size(int width, int height, bool interlaced) {
    for (const known_size &each : known_sizes)
        if (height >= each.lowest && height <= each.highest &&
            (each.width == 0 || width == each.width) && !(each.progressive && interlaced))
            return each.code;
    if (const int code = camera_code(width, height); code >= 0) return code;
    const bool normal = 3 * std::int64_t{height} >= 2 * std::int64_t{width};
    return normal ? nearest_code(normal_codes, width, height)
                  : nearest_code(wide_codes, width, height);
}

res_window compress_res_window(int code) {
    int width = 0;
    int lines = 0;
    compress_res_size(code, &width, &lines);
    const bool ntsc = hw_config.ntsc;
    const int total = ntsc ? 480 : 576;
    int offset = (total - (2 * lines <= total ? 2 * lines : lines)) / 2;
    if (hw_config.second_window_mode) offset = ntsc ? 0 : 288 - lines;
    return {std::max(width, 640), total, ntsc ? 39 : 8, offset};
}

int compress_res_class(int code) {
    return code >= 0 && code < 32 ? classes[code] : 0;
}
int compress_res_code_swap(int code) {
    return code >= 0 && code < 32 ? swapped[code] : code;
}
bool compress_res_accepted(int code) {
    return code >= 0 && code < 32 && (accepted >> code & 1) != 0;
}

const output_timing *compress_output_timing(int mode, int hertz) {
    for (const timing_row &each : timings)
        if (each.mode == mode && (each.hertz == 0 || each.hertz == hertz)) return &each.timing;
    return nullptr;
}
