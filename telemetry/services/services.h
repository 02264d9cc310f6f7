// What telemetry needs of services beside it. Each sets its own entries when it starts; until then
// the defaults refuse.
#pragma once

#include <cstdint>
#include <span>
#include <string>

// A camera of the network, as it is set up. Cameras count from 1.
struct telemetry_ip_camera {
    std::string host; // an address or name, with the port where one is set
    std::string user, password;
    int channel = 1; // its number on its server
};

// A camera of a closed network behind this unit, which another unit steers.
struct telemetry_proxy_camera {
    std::string address; // where that unit can be reached now
    int channel = 0;     // the camera's there, from 1
    int port = 1025;     // where it hears keys
};

struct telemetry_services {
    // False when the camera isn't one of the network.
    bool (*ip_camera)(int camera, telemetry_ip_camera *found) = [](int, telemetry_ip_camera *) {
        return false;
    };
    // Whether this unit passes keys on to closed networks instead of steering cameras itself, and
    // where each of those cameras is. False when nothing is known of it.
    bool (*is_proxy)() = [] { return false; };
    bool (*proxy_camera)(int camera, telemetry_proxy_camera *found) =
        [](int, telemetry_proxy_camera *) { return false; };
    // Fetches a page of the camera, in the background, with its login. 0 or -1. `state` names what
    // the page tells the whole state of: while it waits it gives way to a newer one, which always
    // finds room. Empty: it stays in its turn.
    int (*ip_request)(int camera, const std::string &request, const std::string &state) =
        [](int, const std::string &, const std::string &) { return -1; };
    // One datagram to the camera. The bytes sent, or -1.
    int (*ip_datagram)(int camera, int port, std::span<const std::uint8_t> data) =
        [](int, int, std::span<const std::uint8_t>) { return -1; };
};
extern telemetry_services telemetry_calls;
