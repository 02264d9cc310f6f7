// The settings, and the way to the cameras' own web servers: port 40000 is that of camera 1, the
// next one that of camera 2 ...
#include "cmd/daemons/daemons.h"
#include "net/hosts/hosts.h"
#include "net/sockets/sockets.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "streams/ipcams/ipcams.h"
#include "streams/proxies/internal.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/services/services.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace proxies;

namespace {

constexpr int first_port = 40000;
constexpr int usual_web_port = 80;

sv_word chosen_mode{MODE_OFF};
sv_word host_mode{0};
sv_word database_updated{0};

// ---------------------------------------------------------------- web servers of cameras

int connect_to(int camera) {
    const std::string address = ipcam_host(camera);
    const std::size_t colon = address.find(':');
    const std::string host = address.substr(0, colon);
    ip_address found{};
    if (host.empty() || net_resolve(host.c_str(), &found) != 0) return -1;
    const int port =
        colon == std::string::npos ? usual_web_port : std::atoi(address.c_str() + colon + 1);
    const int opened = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    constexpr timeval patience{.tv_sec = 5, .tv_usec = 0};
    setsockopt(opened, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    const sockaddr_in there = sock_place(found, port);
    if (connect(opened, reinterpret_cast<const sockaddr *>(&there), sizeof there) == 0)
        return opened;
    log_printf(LOG_DEBUG, "OBX_PROXY: Failed to connect to target %d\n", camera);
    close(opened);
    return -1;
}

// False when it's over. Some clients close their side behind the request and read on.
bool pass(int &from, int to) {
    std::array<char, 2048> bytes;
    const ssize_t count = recv(from, bytes.data(), bytes.size(), 0);
    if (count == 0) {
        shutdown(to, SHUT_WR);
        from = -1;
        return true;
    }
    if (count < 0) return false;
    const std::array<sock_block, 1> blocks = {
        sock_block(bytes.data(), static_cast<std::size_t>(count))};
    return sock_write(to, blocks, 10'000) == 0;
}

void serve(int client, const daemon_entry &entry) {
    constexpr int silence_ms = 2000;
    const int target = connect_to(entry.port - first_port + 1);
    if (target < 0) return;
    std::array<pollfd, 2> sides = {pollfd{client, POLLIN, 0}, pollfd{target, POLLIN, 0}};
    while (poll(sides.data(), sides.size(), silence_ms) > 0) {
        if (sides[0].revents != 0 && !pass(sides[0].fd, target)) break;
        if (sides[1].revents != 0 && !pass(sides[1].fd, client)) break;
        if (sides[1].fd < 0) break; // the camera has said all
    }
    close(target);
}

} // namespace

int proxies::mode() {
    return static_cast<int>(std::min<std::uint32_t>(chosen_mode, MODE_EITHER));
}

std::uint32_t proxies::database_version() {
    return database_updated;
}

void obx_proxy_init() {
    const sv_definition table[] = {
        {"obx_proxy_mode", SV_UNSIGNED, &chosen_mode, 4, 1, nullptr,
         "Cameras of a closed network are passed on: 0 no, 1 from the address that each device "
         "gave itself, 2 from the one that somebody gave it, 3 from that one if it has one"},
        {"obx_force_host_mode", SV_UNSIGNED, &host_mode, 4, 1, nullptr,
         "1: the web server of each camera of the network can be reached through this unit, on a "
         "port from 40000 on, also with \"obx_proxy_mode\" 0. From the next start on"},
        {"obx_database_updated", SV_UNSIGNED | SV_NO_STORE, &database_updated, 4, 1, nullptr,
         "Changed by whoever changes the closed network's database"},
    };
    sv_register(SV_NETWORK, table);
}

void obx_proxy_start_all() {
    pass_pages_on();
    telemetry_calls.is_proxy = [] { return mode() != MODE_OFF; };
    telemetry_calls.proxy_camera = [](int camera, telemetry_proxy_camera *found) {
        obx_proxy_detail detail;
        if (obx_proxy_camera_get(camera, true, &detail) != 0) return false;
        found->address = obx_proxy_address(detail);
        found->channel = std::max(detail.camera_phys_chan, 0) + 1;
        return !found->address.empty();
    };
    if (mode() == MODE_OFF && host_mode == 0) return;
    int started = 0;
    const int cameras = sys_camera_count();
    for (int camera = 0; camera < cameras; ++camera) {
        daemon_entry entry;
        entry.name = str_printf("Proxy-%d", camera);
        entry.port = first_port + camera;
        entry.handler = serve;
        entry.backlog = 15;
        if (daemon_start(entry) == 0) ++started;
    }
    log_printf(LOG_DEBUG, "OBX_PROXY: Started %d/%d proxies\n", started, cameras);
}
