// Files of waypoints, as planning programs write them. A line's first letter says what it is.
#include "vehicle/routes/internal.h"

#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace routes {

namespace {

struct waypoint {
    std::string name;
    double latitude = 0;
    double longitude = 0;
};

// Of all files.
std::vector<waypoint> waypoints;

// What follows the letter.
std::vector<std::string> fields_of(std::string_view line) {
    std::vector<std::string> fields = str_split(str_trim_left_set(line.substr(1), " \t,"), ',');
    for (std::string &each : fields) each = std::string(str_trim(each));
    return fields;
}

// "-0.1276", "W0.1276" or "0.1276W".
std::optional<double> read_degrees(std::string_view text, double most) {
    constexpr std::string_view letters = "NSEWnsew";
    const std::string_view digits = str_strip_chars(text, "NSEWnsew ");
    const std::size_t letter = text.find_first_of(letters);
    double value = 0;
    const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), value,
                                      std::chars_format::fixed);
    if (read.ec != std::errc() || read.ptr != digits.data() + digits.size() ||
        !(value >= -most && value <= most))
        return std::nullopt;
    const bool is_negative = letter != std::string_view::npos &&
                             std::string_view("SWsw").find(text[letter]) != std::string_view::npos;
    return is_negative ? -value : value;
}

const waypoint *find(const std::string &name) {
    const auto found = std::ranges::find(waypoints, name, &waypoint::name);
    return found == waypoints.end() ? nullptr : &*found;
}

void add(const std::vector<std::string> &fields) {
    if (fields.size() < 3 || find(name_of(fields[0])) != nullptr) return;
    const auto latitude = read_degrees(fields[1], 90), longitude = read_degrees(fields[2], 180);
    if (latitude && longitude) waypoints.push_back({name_of(fields[0]), *latitude, *longitude});
}

bool knows_units(const std::string &line) {
    std::array<std::array<char, 32>, 3> words{};
    std::sscanf(line.c_str(), "%*c %31s %31s %31s", words[0].data(), words[1].data(),
                words[2].data());
    constexpr std::array<std::string_view, 3> known = {"LAT", "LON", "DEG"};
    for (std::size_t n = 0; n < known.size(); ++n) {
        if (known[n] == words[n].data()) continue;
        log_printf(LOG_DEBUG, "GPS: %s co-ordinates not supported\n", words[n].data());
        return false;
    }
    return true;
}

bool knows_datum(const std::string &line) {
    if (line.find("WGS 84") != std::string::npos) return true;
    log_printf(LOG_DEBUG, "GPS: %s datum not supported\n",
               std::string(str_trim(std::string_view(line).substr(1))).c_str());
    return false;
}

// Ways from each waypoint to the next.
route join(const std::string &title, const std::vector<waypoint> &points) {
    route own{.title = title, .zones = {}};
    for (std::size_t n = 1; n < points.size(); ++n) {
        zone way{.name = name_of(points[n - 1].name + "_"), .is_way = true};
        for (std::size_t end = 0; end < 2; ++end) {
            way.latitudes[end] = points[n - 1 + end].latitude;
            way.longitudes[end] = points[n - 1 + end].longitude;
        }
        own.zones.push_back(std::move(way));
    }
    return own;
}

} // namespace

std::optional<route> read_waypoint_file(std::string_view text, int number) {
    std::optional<std::string> title; // once the route has begun
    std::vector<waypoint> points;
    bool has_units = false;
    for (const std::string &line : text_lines(text)) {
        if (line[0] == 'M' && !knows_datum(line)) break;
        if (line[0] == 'U' && !(has_units = knows_units(line))) break;
        if (line[0] == 'R') {
            if (title) break;
            const auto fields = fields_of(line);
            if (fields.size() < 2 || fields[0] != std::to_string(number)) continue;
            log_printf(LOG_DEBUG, "GPS: add route %d from list\n", number);
            title = name_of(fields[1]);
        }
        if (line[0] != 'W' || !has_units) continue;
        const auto fields = fields_of(line);
        if (!title) {
            add(fields);
        } else if (const waypoint *const known = find(name_of(fields.empty() ? "" : fields[0]))) {
            points.push_back(*known);
        } else {
            log_printf(LOG_DEBUG, "GPS: continuation waypoint (%s) not found\n",
                       fields.empty() ? "" : fields[0].c_str());
        }
    }
    return title ? std::optional(join(*title, points)) : std::nullopt;
}

} // namespace routes
