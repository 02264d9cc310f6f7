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

struct telemetry_services {
    // False when the camera isn't one of the network.
    bool (*ip_camera)(int camera, telemetry_ip_camera *found) = [](int, telemetry_ip_camera *) {
        return false;
    };
    // Fetches a page of the camera, in the background, with its login. 0 or -1.
    int (*ip_request)(int camera, const std::string &request) = [](int, const std::string &) {
        return -1;
    };
    // One datagram to the camera. The bytes sent, or -1.
    int (*ip_datagram)(int camera, int port, std::span<const std::uint8_t> data) =
        [](int, int, std::span<const std::uint8_t>) { return -1; };
};
extern telemetry_services telemetry_calls;
