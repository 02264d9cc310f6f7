// "display_pic.cgi?dbproxy=1&cam=12" and "replay_pic.cgi" answer with what the camera's own device
// sends.
#include "delivery/live/live.h"
#include "delivery/replay/replay.h"
#include "net/url/url.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "streams/proxies/internal.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

constexpr int patience_ms = 10'000;

// Everything but what says which camera, and that it is to be passed on.
std::string path_of(const http_request &request, const char *function, int channel, bool live) {
    constexpr std::array<std::string_view, 3> own = {"cam", "seq", "dbproxy"};
    std::string path = std::string(function) + "?";
    for (std::size_t i = 0; i < request.arguments.size(); ++i) {
        const std::string_view name = request.arguments[i].name;
        if (std::ranges::find(own, name) != own.end()) continue;
        path.append(name).append("=").append(http_url_encode(request.values[i])).append("&");
    }
    const std::uint64_t mask = std::uint64_t{1} << (channel & 63);
    return path + (live ? str_printf("cam=%d", channel + 1)
                        : str_printf("seq=0x%x%08x", static_cast<unsigned>(mask >> 32),
                                     static_cast<unsigned>(mask)));
}

void relay(int url, int socket) {
    int timeout = 5 * os_ticks_per_second();
    url_ioctl(url, URL_SET_TIMEOUT, &timeout);
    std::string begin = "HTTP/1.0 200 Document follows\r\n"; // the rest is the device's
    std::array<char, 1460> bytes;
    for (;;) {
        const int count = url_read_raw(url, bytes.data(), bytes.size());
        if (count <= 0) break;
        const std::array<sock_block, 2> blocks = {
            begin, sock_block(bytes.data(), static_cast<std::size_t>(count))};
        if (sock_write(socket, blocks, patience_ms) != 0) break;
        begin.clear();
    }
    log_printf(LOG_DEBUG, "DISP_PIC: Proxy session ended\n");
}

void pass_on(const http_request &request, int camera, bool live) {
    obx_proxy_detail target;
    const bool is_known = obx_proxy_camera_get(camera, live, &target) == 0;
    const std::string address = is_known ? obx_proxy_address(target) : "";
    if (address.empty()) {
        log_printf(LOG_DEBUG, "DISP_PIC: No %s for camera %d available in database, quitting\n",
                   is_known ? "IP address" : "proxy target", camera);
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
        return;
    }
    const std::string host = target.device_web_port > 0
                                 ? address + ":" + std::to_string(target.device_web_port)
                                 : address;
    const char *const function = live ? "display_pic.cgi" : "replay_pic.cgi";
    const int url = url_new();
    log_printf(LOG_DEBUG, "DISP_PIC: Proxying connect to %s/%s\n", host.c_str(), function);
    if (url >= 0 && open_url_keepalive(url, host,
                                       path_of(request, function,
                                               std::max(target.camera_phys_chan, 0), live)) == 0) {
        relay(url, request.socket);
    } else {
        log_printf(LOG_DEBUG, "DISP_PIC: Failed to open proxy connection\n");
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
    }
    if (url >= 0) close_url(url);
}

} // namespace

void proxies::pass_pages_on() {
    live_calls.passed_on = [](const http_request &request, int camera) {
        pass_on(request, camera, true);
    };
    replay_calls.passed_on = [](const http_request &request, int camera) {
        pass_on(request, camera, false);
    };
}
