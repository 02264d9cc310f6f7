#include "cameras/privacy/privacy.h"

#include "cameras/vidfncs/vidfncs.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <mutex>
#include <utility>

namespace {

constexpr int most_private_cameras = 32;
constexpr int whole_picture = 1000;

struct corner_lists {
    std::array<sv_int, most_private_cameras> left{};
    std::array<sv_int, most_private_cameras> top{};
    std::array<sv_int, most_private_cameras> right{};
    std::array<sv_int, most_private_cameras> bottom{};
} corners;

// As other units tell them.
std::mutex changing;
std::array<privacy_zone, most_private_cameras> source_zones;

privacy_zone source_zone_of(int camera) {
    const int mode = vidfncs_camera_mode(camera);
    if (mode != CAMERA_IP && mode != CAMERA_REMOTE) return {};
    const std::lock_guard hold(changing);
    return source_zones[static_cast<std::size_t>(camera - 1)];
}

bool is_empty(const privacy_zone &zone) {
    return zone.left == zone.right || zone.top == zone.bottom;
}

std::atomic<void (*)()> change_hook{nullptr};

void on_change(const sv_change &) {
    if (const auto hook = change_hook.load()) hook();
}

void write_comment(int camera, std::string &text, std::uint32_t *) {
    vo_print_priv_zone(camera, text);
}

} // namespace

void privacy_init() {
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
    };
    sv_register(SV_VIDOUT, table);
    vidfncs_set_comment_writer(COMMENT_PRIVATE_AREA, write_comment, write_comment);
}

privacy_zone privacy_zone_of(int camera) {
    if (camera < 1 || camera > most_private_cameras) return {};
    const auto index = static_cast<std::size_t>(camera - 1);
    const privacy_zone own = privacy_make_zone(corners.left[index], corners.top[index],
                                               corners.right[index], corners.bottom[index]);
    const privacy_zone other = source_zone_of(camera);
    if (is_empty(other)) return own;
    if (is_empty(own)) return other;
    return {std::min(own.left, other.left), std::min(own.top, other.top),
            std::max(own.right, other.right), std::max(own.bottom, other.bottom)};
}

std::optional<privacy_zone> privacy_parse_zone(const std::string &values) {
    std::array<float, 4> percent{};
    const int count = std::sscanf(values.c_str(), "%f,%f,%f,%f", &percent[0], &percent[1],
                                  &percent[2], &percent[3]);
    if (count != 4 || !std::ranges::all_of(percent, [](float each) { return std::isfinite(each); }))
        return std::nullopt;
    return privacy_make_zone(percent[0] * 10.0, percent[1] * 10.0, percent[2] * 10.0,
                             percent[3] * 10.0);
}

bool privacy_follow_source(int camera, std::string_view text) {
    if (camera < 1 || camera > most_private_cameras) return false;
    constexpr std::string_view key = "\nPrivZone:";
    constexpr std::size_t longest = 64;
    const std::string lines = "\n" + std::string(text);
    privacy_zone told;
    if (const std::size_t found = lines.find(key); found != lines.npos) {
        const auto zone = privacy_parse_zone(lines.substr(found + key.size(), longest));
        if (!zone) return false; // the last one holds
        told = *zone;
    }
    {
        const std::lock_guard hold(changing);
        privacy_zone &known = source_zones[static_cast<std::size_t>(camera - 1)];
        if (std::exchange(known, told) == told) return false;
    }
    const sv_guard held; // as with a setting's change
    if (const auto hook = change_hook.load()) hook();
    return true;
}

privacy_zone privacy_make_zone(double x0, double y0, double x1, double y1) {
    const auto low = [](double a, double b) {
        return static_cast<int>(std::floor(std::clamp(std::min(a, b), 0.0, double{whole_picture})));
    };
    const auto high = [](double a, double b) {
        return static_cast<int>(std::ceil(std::clamp(std::max(a, b), 0.0, double{whole_picture})));
    };
    return {low(x0, x1), low(y0, y1), high(x0, x1), high(y0, y1)};
}

int vo_print_priv_zone(int camera, std::string &text) {
    const privacy_zone zone = privacy_zone_of(camera);
    if (is_empty(zone)) return 0;
    const std::string line = str_printf("PrivZone:%0.2f,%0.2f,%0.2f,%0.2f\r\n", zone.left / 10.0,
                                        zone.top / 10.0, zone.right / 10.0, zone.bottom / 10.0);
    text += line;
    return static_cast<int>(line.size());
}

void privacy_set_change_hook(void (*hook)()) {
    change_hook = hook;
}
