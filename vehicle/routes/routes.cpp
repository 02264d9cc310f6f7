#include "vehicle/routes/routes.h"

#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "vehicle/routes/internal.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>

namespace routes {

namespace {

constexpr int most_routes = 100;
std::vector<route> all;

// ---------------------------------------------------------------- reading

// "48 7.04 N": degrees, minutes and a letter.
std::optional<double> read_angle(const std::string &text) {
    int degrees = 0;
    float minutes = 0;
    char letter = 0;
    if (std::sscanf(text.c_str(), "%d %f %c", &degrees, &minutes, &letter) != 3 || degrees < 0 ||
        degrees > 180 || !(minutes >= 0 && minutes < 60))
        return std::nullopt;
    const double angle = degrees + static_cast<double>(minutes) / 60;
    return std::string_view("NnEe").find(letter) != std::string_view::npos ? angle : -angle;
}

void read_line(route &own, const std::string &line) {
    const std::size_t mark = line.find('=');
    if (mark == std::string::npos) return;
    const std::string key = str_lower_copy(str_trim(std::string_view(line).substr(0, mark)));
    const std::string value(str_trim(std::string_view(line).substr(mark + 1)));
    if (key == "zone") {
        own.zones.push_back({.name = name_of(value)});
        log_printf(LOG_DEBUG, "GPS: new zone %s in route %s\n", own.zones.back().name.c_str(),
                   own.title.c_str());
        return;
    }
    if (own.zones.empty()) return;
    zone &last = own.zones.back();
    if (key == "p1_lat") last.latitudes[0] = read_angle(value);
    if (key == "p1_long") last.longitudes[0] = read_angle(value);
    if (key == "p2_lat") last.latitudes[1] = read_angle(value);
    if (key == "p2_long") last.longitudes[1] = read_angle(value);
    if (key == "radius") last.radius = std::strtod(value.c_str(), nullptr);
}

// "[waypoints.txt,3]" names a route of another file.
std::optional<route> read_section(const ini_section &section) {
    const std::size_t mark = section.name.rfind(',');
    const std::string_view behind =
        mark == std::string::npos ? "" : str_trim(std::string_view(section.name).substr(mark + 1));
    if (!behind.empty() && str_is_digits(behind)) {
        const std::string file(str_trim(std::string_view(section.name).substr(0, mark)));
        const auto text = fs_read_text(("/appdrive/etc/" + file).c_str());
        if (!text) log_printf(LOG_DEBUG, "GPS: No config file <%s>\n", file.c_str());
        int number = -1;
        std::from_chars(behind.data(), behind.data() + behind.size(), number);
        return text ? read_waypoint_file(*text, number) : std::nullopt;
    }
    route own{.title = name_of(section.name), .zones = {}};
    log_printf(LOG_DEBUG, "GPS: add new route %s\n", own.title.c_str());
    for (const std::string &line : section.lines) read_line(own, line);
    return own;
}

void publish_titles() {
    static char **const titles =
        sv_create_string_array(SV_GPS, "rt_title", most_routes, longest_name + 1,
                               SV_STRING | SV_INDEXED | SV_READ_ONLY | SV_NO_STORE, nullptr,
                               nullptr, "What the routes in `routes.ini` are called");
    if (titles == nullptr) return;
    const sv_guard held;
    for (std::size_t n = 0; n < most_routes; ++n)
        strncpy_term({titles[n], longest_name + 1}, n < all.size() ? all[n].title : "Undefined");
}

// ---------------------------------------------------------------- where somebody is

struct point { // metres from him, on a plane
    double x = 0;
    double y = 0;
};

point seen_from(const route_place &here, double latitude, double longitude) {
    constexpr double metres = 60 * 1852.0; // in a degree
    const double radians = here.latitude * std::numbers::pi / 180;
    const double east = std::remainder(longitude - here.longitude, 360);
    return {east * metres * std::cos(radians), (latitude - here.latitude) * metres};
}

double distance_to_rectangle(const point &a, const point &b) {
    const auto [left, right] = std::minmax(a.x, b.x);
    const auto [bottom, top] = std::minmax(a.y, b.y);
    return std::hypot(std::clamp(0.0, left, right), std::clamp(0.0, bottom, top));
}

double distance_to_way(const point &a, const point &b) {
    const double dx = b.x - a.x, dy = b.y - a.y;
    const double length = dx * dx + dy * dy;
    const double along = length > 0 ? std::clamp(-(a.x * dx + a.y * dy) / length, 0.0, 1.0) : 0;
    return std::hypot(a.x + along * dx, a.y + along * dy);
}

// Nothing for a zone that has no place.
std::optional<double> distance_to(const zone &to, const route_place &here) {
    if (!to.latitudes[0] || !to.longitudes[0]) return std::nullopt;
    const point a = seen_from(here, *to.latitudes[0], *to.longitudes[0]);
    const point b = to.latitudes[1] && to.longitudes[1]
                        ? seen_from(here, *to.latitudes[1], *to.longitudes[1])
                        : a;
    return to.is_way ? distance_to_way(a, b) : distance_to_rectangle(a, b);
}

} // namespace

std::string name_of(std::string_view text) {
    std::string name(utf8_cut(str_trim(text), longest_name));
    std::ranges::replace_if(
        name, [](char each) { return static_cast<unsigned char>(each) < ' '; }, ' ');
    return name;
}

} // namespace routes

using namespace routes;

int gps_read_routes(const char *path) {
    all.clear();
    const auto text = fs_read_text(path);
    if (!text) log_printf(LOG_DEBUG, "GPS: No config file %s\n", path);
    for (const ini_section &section : ini_sections(text.value_or(""))) {
        if (all.size() == most_routes) {
            log_printf(LOG_DEBUG, "GPS: max routes exceeded\n");
            break;
        }
        if (auto own = read_section(section)) all.push_back(std::move(*own));
    }
    publish_titles();
    return static_cast<int>(all.size());
}

std::string gps_find_zone(int number, const route_place &place, const route_reach &reach) {
    if (number < 0 || number >= static_cast<int>(all.size())) return "";
    const zone *nearest = nullptr;
    double least = 0;
    for (const zone &each : all[static_cast<std::size_t>(number)].zones) {
        const auto distance = distance_to(each, place);
        const double limit = each.is_way ? reach.way : each.radius.value_or(reach.zone);
        if (!distance || *distance > limit || (nearest != nullptr && *distance >= least)) continue;
        nearest = &each;
        least = *distance;
    }
    return nearest != nullptr ? nearest->name : "";
}
