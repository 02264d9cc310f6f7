// What others have to say to cameras of the network: pages of their web servers, and datagrams.
#include "streams/ipcams/internal.h"

#include "fs/posix/posix.h"
#include "net/url/url.h"
#include "runtime/encodings/encodings.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "web/server/target.h"

#include <algorithm>
#include <array>
#include <deque>

namespace {

// What waits for a camera. Each has a task from its first request on, so that one that doesn't
// answer holds up nobody else's stop.
struct waiting_page {
    std::string page, state;
};
struct sender {
    std::deque<waiting_page> pages;
    bool has_task = false;
};
constexpr std::size_t cameras = 32, most_waiting = 20;
os_guarded<std::array<sender, cameras>> &senders() {
    static os_guarded<std::array<sender, cameras>> all("ipcamout_q");
    return all;
}
std::array<kernel::semaphore, cameras> work;

void send_requests(std::intptr_t camera, void *) {
    const auto index = static_cast<std::size_t>(camera - 1);
    for (;;) {
        work[index].wait(kernel::forever);
        waiting_page next;
        {
            const auto all = senders().lock();
            std::deque<waiting_page> &pages = (*all)[index].pages;
            if (pages.empty()) continue;
            next = std::move(pages.front());
            pages.pop_front();
        }
        ipcam_tcp_out_response(static_cast<int>(camera), next.page, nullptr);
    }
}

// False when the answer ended before its header did.
bool skip_header(int url) {
    std::array<char, 1024> line;
    for (;;) {
        const int length = url_recv_until(url, line.data(), '\n', line.size());
        if (length <= 0) return false;
        if (line[0] == '\n' || (line[0] == '\r' && length == 2)) return true;
    }
}

std::string read_body(int url) {
    constexpr std::size_t longest = 64 * 1024;
    std::string body(longest, '\0');
    const int count = url_read(url, body.data(), body.size());
    body.resize(static_cast<std::size_t>(std::max(count, 0)));
    return body;
}

} // namespace

namespace ipcams {

void list_types() {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    std::fprintf(out, "IP Camera Table\r\n");
    for (const ipcam_type &each : ipcam_types()) {
        std::fprintf(out,
                     "%s\r\n  Image JPEG URL        : %s\r\n        MPEG URL        : %s\r\n"
                     "        RTSP URL hi     : %s\r\n        RTSP URL low    : %s\r\n",
                     each.name.c_str(), loggable(each.jpeg_url).c_str(),
                     loggable(each.mpeg_url).c_str(), loggable(each.rtsp_url).c_str(),
                     loggable(each.rtsp_low_url).c_str()); // some have a login inside
        if (!each.res_high.empty())
            std::fprintf(out, "  Resolutions           : %s, %s, %s\r\n", each.res_high.c_str(),
                         each.res_med.c_str(), each.res_low.c_str());
        if (each.multiple) std::fprintf(out, "  Supports multiple image resolutions\r\n");
        if (each.family == IPCAM_KARTO) std::fprintf(out, "  Supports ZR Karto format images\r\n");
        if (each.family == IPCAM_COMPATIBLE)
            std::fprintf(out, "  Compatible with ZR Karto format images\r\n");
    }
}

} // namespace ipcams

int ipcam_tcp_out_response(int camera, const std::string &request, std::string *answer) {
    const std::string host = ipcam_host(camera);
    if (host.empty()) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera);
        return -1;
    }
    const int url = url_new();
    if (url < 0) {
        log_printf(LOG_DEBUG, "IPCAM: URL handle not found for active push (cam %d)\n", camera);
        return -1;
    }
    if (const ipcam_type *const type = ipcam_type_of(camera))
        url_set_login(url, type->user, type->password);
    int wait = 10 * os_ticks_per_second();
    url_ioctl(url, URL_SET_TIMEOUT, &wait);
    const std::size_t begin = request.find_first_not_of('/');
    const std::string page = begin == std::string::npos ? "" : request.substr(begin);
    const bool is_there = open_url_plain(url, host, page) == 0 && skip_header(url);
    if (!is_there) log_printf(LOG_DEBUG, "IPCAM: camera %d gave no answer to a request\n", camera);
    const std::string body = is_there && answer != nullptr ? read_body(url) : "";
    close_url(url);
    if (!is_there) return -1;
    if (answer != nullptr) *answer = body;
    return static_cast<int>(body.size());
}

int ipcam_tcp_out_post(int camera, const std::string &request, const std::string &state) {
    if (ipcam_host(camera).empty()) return -1;
    const auto index = static_cast<std::size_t>(camera - 1);
    {
        const auto all = senders().lock();
        sender &own = (*all)[index];
        if (!own.has_task)
            own.has_task =
                create_task("ipcamout", send_requests, camera, nullptr, 16384, 10) != nullptr;
        if (!state.empty())
            std::erase_if(own.pages,
                          [&state](const waiting_page &older) { return older.state == state; });
        if (!own.has_task || (state.empty() && own.pages.size() >= most_waiting)) {
            log_printf(LOG_DEBUG, "IPCAM: Error sending to ipcam_out queue = %zu\n",
                       own.pages.size());
            return -1;
        }
        own.pages.push_back({request, state});
    }
    work[index].post();
    return 0;
}

int ipcam_udp_send(int camera, int port, std::span<const std::uint8_t> data) {
    const std::string host = ipcam_host(camera);
    if (host.empty()) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera);
        return -1;
    }
    const std::string path =
        str_printf("/tool/udp/%d/%s", port, host.substr(0, host.find(':')).c_str());
    const int file = posix::open(path.c_str(), posix::WRONLY);
    if (file < 0) {
        log_printf(LOG_DEBUG, "IPCAM: failed to open UDP connection\n");
        return -1;
    }
    const auto sent = posix::write(file, data.data(), data.size());
    posix::close(file);
    return static_cast<int>(sent);
}

namespace {

// Settings are asked of units, which name no type: by the address as it was set.
bool ask_unit(int camera, const std::string &page, std::string *answer) {
    const std::string host = ipcam_host(camera);
    if (host.empty() || host.starts_with("0.0.0.0")) {
        log_printf(LOG_DEBUG, "IPCAM: ERROR Get peripheral sysvar - No remote IP specified()\n");
        return false;
    }
    return ipcam_tcp_out_response(camera, page, answer) >= 0;
}

} // namespace

int ipcam_peripheral_set(int camera, const std::string &assignment) {
    const std::size_t value = std::min(assignment.find('='), assignment.size() - 1) + 1;
    const std::string page =
        "peripheral.frm?" + assignment.substr(0, value) + http_url_encode(assignment.substr(value));
    return ask_unit(camera, page, nullptr) ? 0 : -1;
}

int ipcam_peripheral_get(int camera, const std::string &name, std::string *value) {
    std::string answer;
    if (!ask_unit(camera, "variable.cgi?variable=" + http_url_encode(name), &answer)) return -1;
    *value = str_trim(answer);
    return value->empty() ? -1 : 0;
}
