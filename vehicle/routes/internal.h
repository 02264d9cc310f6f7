// Inside the routes: what the files say.
#pragma once

#include "vehicle/routes/routes.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace routes {

inline constexpr std::size_t longest_name = 31;

// A rectangle, a point, or the way from one waypoint to the next.
struct zone {
    std::string name;
    std::optional<double> latitudes[2] = {}, longitudes[2] = {}; // of the corners
    std::optional<double> radius = {};                           // metres around it
    bool is_way = false;
};

struct route {
    std::string title;
    std::vector<zone> zones;
};

// A name as pictures can show it.
std::string name_of(std::string_view text);

// The route of that number in a file of waypoints, whose text it is.
std::optional<route> read_waypoint_file(std::string_view text, int number);

} // namespace routes
