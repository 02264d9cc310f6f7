// Cameras of the network: what makes there are ("etc/IP_CAMS.INI" on the application drive), which
// of them stands behind each camera of this unit, and the way to its web server.
//
// A camera is one of the network when its "cam_mode" is 3 to 5. Cameras count from 1. For threads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// What speaks there.
enum ipcam_family : int {
    IPCAM_OTHER,      // a camera of another make
    IPCAM_KARTO,      // a unit of this kind
    IPCAM_COMPATIBLE, // one that speaks like it
    IPCAM_TUNNELLED,
};

// A section of the file. The addresses are templates.
struct ipcam_type {
    std::string name;
    std::string jpeg_url, mpeg_url, rtsp_url, rtsp_low_url;
    std::string init_url; // asked for before every connection
    std::string res_high, res_med, res_low;
    bool multiple = false; // it has pictures of several sizes
    int family = IPCAM_OTHER;
    bool raw_jfif = false;
    std::string user, password;
};

// Reads the types, registers the settings and offers the cameras to telemetry. Once, before "stored
// settings"; a new application drive gets a file with a few types.
void ipcam_init();
// Once the cameras are there: from then on the pictures of those that speak HTTP come while
// somebody wants them, recording or a viewer.
void ipcam_start();

std::span<const ipcam_type> ipcam_types();
// Null for a camera that isn't one of the network, or whose type is unknown.
const ipcam_type *ipcam_type_of(int camera);
// Whether its pictures come by RTSP, as those of all cameras with "cam_mode" 5 do. The others of
// the network send them by HTTP, or are other units ("cam_mode" 4).
bool ipcam_by_rtsp(int camera);
// Where it is, with the port where one is set: "10.0.0.7:8080". Empty when nobody said.
std::string ipcam_host(int camera);
// Its number on its server, or -1 for a camera that isn't one of the network.
int ipcam_number_get(int camera);

// An address of its type with all markers filled in. `address`: what stands for "<ip>";
// `resolution`: 0 high, 1 medium, 2 low.
std::string ipcam_build_url(int camera, std::string_view pattern, std::string_view address,
                            int resolution);

// Asks the camera's web server for a page, with the login of its type. The whole answer without its
// header; -1 when there was none.
int ipcam_tcp_out_response(int camera, const std::string &request, std::string *answer);
// The same in the background, when nobody waits for the answer: 0, or -1 when too many wait.
// `state` names what the page tells the whole state of: one that still waits gives way to a newer
// one, which always finds room.
int ipcam_tcp_out_post(int camera, const std::string &request, const std::string &state = {});
// One datagram: the bytes sent, or -1.
int ipcam_udp_send(int camera, int port, std::span<const std::uint8_t> data);

// A setting of the unit behind the camera: "name=value" to set it, and as the answer to its name.
// 0 or -1.
int ipcam_peripheral_set(int camera, const std::string &assignment);
int ipcam_peripheral_get(int camera, const std::string &name, std::string *value);

// What "IPDEBUG" has traced in the log.
enum ip_debug_level : int {
    IP_DEBUG_LOCAL_STREAMS = 1,
    IP_DEBUG_IMG_STREAMS = 5,
    IP_DEBUG_RTSP = 6,
    IP_DEBUG_LOSE_PACKETS = 7, // drops some datagrams, for tests
    IP_DEBUG_STREAMS = 8,
    IP_DEBUG_CAMERAS = 9,
    IP_DEBUG_CONTENT = 10,
    IP_DEBUG_FAILURES = 11,
};
bool ip_debug_has(ip_debug_level level);
