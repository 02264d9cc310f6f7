// The routes that a vehicle drives, and their zones: "etc/routes.ini" describes them.
//
// Read once, before anybody asks; from then on any thread may.
#pragma once

#include <string>

// How many there are now, at most 100. Their titles become the variable "rt_title".
int gps_read_routes(const char *path);

// Degrees; south and west are negative.
struct route_place {
    double latitude = 0;
    double longitude = 0;
};
// How far beside them somebody still is in a zone that doesn't say so itself, and on the way
// between two waypoints. Metres.
struct route_reach {
    double zone = 0;
    double way = 0;
};
// The zone of the route, from 0, that is nearest; empty when the place is in none.
std::string gps_find_zone(int route, const route_place &place, const route_reach &reach);
