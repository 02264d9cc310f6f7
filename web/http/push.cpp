// The server push: parts of a multipart answer or packets, paced to a bit rate.
#include "web/http/internal.h"

#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "web/http/push_udp.h"

#include <algorithm>
#include <cerrno>
#include <numeric>
#include <vector>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

struct http_push {
    int socket = -1;
    std::int64_t bit_rate = 0;
    std::int64_t deadline = 0; // when the next bytes may go, in ms
    bool suppress_boundaries = false;
    bool has_failed = false;
    std::unique_ptr<udp_push> packets; // null: over TCP
};

namespace {

#define BOUNDARY "0plm(Karto-Connected:Server-Push:Boundary-String)1qaz"

constexpr std::string_view part_boundary = "\n--" BOUNDARY "\n";
constexpr std::string_view last_boundary = "\n--" BOUNDARY "--\n";
constexpr std::string_view status_line = "HTTP/1.0 200 Document follows\r\n";

// A viewer who takes nothing for so long has gone.
int patience_ms() {
    constexpr int without_mode = 2000;
    const std::uint32_t seconds = std::clamp<std::uint32_t>(web_settings.push_timeout, 1, 600);
    return web_settings.push_mode != 0 ? static_cast<int>(seconds * 1000) : without_mode;
}

std::size_t total_length(std::span<const sock_block> blocks) {
    return std::accumulate(
        blocks.begin(), blocks.end(), std::size_t{0},
        [](std::size_t sum, const sock_block &each) { return sum + each.length; });
}

// Waits until so many bytes fit the bit rate. False when the viewer leaves meanwhile: at a low rate
// a picture takes minutes.
bool pace(http_push &push, std::size_t bytes) {
    if (push.bit_rate <= 0) return true;
    constexpr std::int64_t longest_sleep = 1000;
    std::int64_t early = push.deadline - kernel::now_ms();
    for (; early >= kernel::ms_per_tick; early = push.deadline - kernel::now_ms()) {
        OS_SLEEP(static_cast<int>(std::min(early, longest_sleep) / kernel::ms_per_tick));
        if (OS_SOCK_IS_CONNECTED(push.socket) == 0) return false;
    }
    const std::int64_t rate = push.bit_rate;
    push.deadline = kernel::now_ms() + std::max<std::int64_t>(early, 0) +
                    (8000 * static_cast<std::int64_t>(bytes) + rate + 15999) / rate;
    return true;
}

int write_packets(http_push &push, const sock_block &block) {
    std::span<const std::uint8_t> rest(static_cast<const std::uint8_t *>(block.data), block.length);
    while (!rest.empty()) {
        const auto packet = rest.first(std::min(rest.size(), push.packets->packet_size()));
        if (!pace(push, packet.size()) || !push.packets->send(packet)) return -1;
        rest = rest.subspan(packet.size());
    }
    return 0;
}

int write_all(http_push &push, std::span<const sock_block> blocks) {
    if (push.packets == nullptr) {
        push.has_failed = !pace(push, total_length(blocks)) ||
                          sock_write(push.socket, blocks, patience_ms()) != 0;
        return push.has_failed ? -1 : 0;
    }
    const bool is_sent = std::ranges::all_of(
        blocks, [&](const sock_block &each) { return write_packets(push, each) == 0; });
    return is_sent ? 0 : -1;
}

} // namespace

http_push_owner http_begin_controlled_push(int socket, const http_push_options &options) {
    http_push_owner push(new http_push);
    push->socket = socket;
    push->bit_rate = options.bit_rate;
    push->suppress_boundaries = options.suppress_boundaries;
    push->deadline = kernel::now_ms();
    log_printf(LOG_DEBUG, "WEBAPI: http_begin_controlled_push, bit rate = %lld, pkt_size = %d\n",
               static_cast<long long>(options.bit_rate), options.packet_size);
    if (options.udp_port != 0) {
        push->suppress_boundaries = true;
        push->packets = udp_push::open(socket, options.udp_port, options.packet_size);
        return push->packets != nullptr ? std::move(push) : nullptr;
    }
    const int yes = 1;
    if (setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes) != 0)
        log_printf(LOG_DEBUG, "WEBAPI: error setting TCP_NODELAY (%d)\n", errno);
    if (!options.suppress_boundaries &&
        http_send_header(socket,
                         {.content_type = "multipart/x-mixed-replace;boundary=" BOUNDARY}) != 0)
        return nullptr;
    return push;
}

void http_push_end::operator()(http_push *push) const {
    log_printf(LOG_DEBUG, "WEBAPI: http_end_controlled_push\n");
    // Who has stopped reading doesn't get the last boundary either.
    if (!push->has_failed && !push->suppress_boundaries && OS_SOCK_IS_CONNECTED(push->socket) != 0)
        static_cast<void>(http_put_line(push->socket, last_boundary));
    delete push;
}

std::string http_part_header(std::string_view content_type, std::size_t length) {
    const std::string header =
        http_format_header({.content_type = std::string(content_type),
                            .content_length = static_cast<std::int64_t>(length)});
    // A status line has no place behind a boundary: some readers refuse it.
    return std::string(part_boundary) + header.substr(status_line.size());
}

int http_push_part(http_push &push, std::string_view header, std::span<const sock_block> blocks) {
    if (push.packets != nullptr) {
        push.packets->begin_image();
        return write_all(push, blocks);
    }
    std::vector<sock_block> all;
    all.reserve(blocks.size() + 2);
    if (push.suppress_boundaries) {
        header.remove_prefix(part_boundary.size());
        all.emplace_back(status_line);
    }
    all.emplace_back(header);
    all.insert(all.end(), blocks.begin(), blocks.end());
    return write_all(push, all);
}

int http_push_blocks(http_push &push, std::string_view content_type,
                     std::span<const sock_block> blocks) {
    return http_push_part(push, http_part_header(content_type, total_length(blocks)), blocks);
}

int http_write_blocks(http_push &push, std::span<const sock_block> blocks) {
    return write_all(push, blocks);
}
