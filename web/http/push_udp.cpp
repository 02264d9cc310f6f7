#include "web/http/push_udp.h"

#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "web/http/http.h"

#include <algorithm>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int usual_packet = 1400;    // fits an Ethernet frame
constexpr int largest_packet = 65000; // fits a datagram
constexpr int patience_ms = 10'000;
constexpr int most_missed_requests = 100;
constexpr std::uint8_t keep_alive = 0x80;

sockaddr_in address_of(const ip_address &peer, int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    std::copy(peer.begin(), peer.end(), reinterpret_cast<std::uint8_t *>(&address.sin_addr.s_addr));
    return address;
}

bool connect_to(int socket, const sockaddr_in &peer) {
    return connect(socket, reinterpret_cast<const sockaddr *>(&peer), sizeof peer) == 0;
}

// Tells the viewer our port over the control connection; his first datagram tells his.
bool meet(int socket, int control_socket, const ip_address &peer) {
    sockaddr_in own = address_of({}, 0);
    socklen_t length = sizeof own;
    if (bind(socket, reinterpret_cast<sockaddr *>(&own), length) != 0 ||
        getsockname(socket, reinterpret_cast<sockaddr *>(&own), &length) != 0 ||
        http_put_line(control_socket, {reinterpret_cast<const char *>(&own.sin_port), 2}) != 0)
        return false;
    const std::int64_t until = kernel::now_ms() + patience_ms;
    for (std::int64_t left = patience_ms; left > 0; left = until - kernel::now_ms()) {
        pollfd answer{socket, POLLIN, 0};
        {
            const kernel::outside_kernel waiting;
            if (poll(&answer, 1, static_cast<int>(left)) <= 0) return false;
        }
        std::array<std::uint8_t, 2> data{};
        sockaddr_in from{};
        length = sizeof from;
        const ssize_t count = recvfrom(socket, data.data(), data.size(), MSG_DONTWAIT,
                                       reinterpret_cast<sockaddr *>(&from), &length);
        log_printf(LOG_DEBUG, "WEBAPI: UDP read, rv=%zd, data= 0x%02X%02X\n", count, data[0],
                   data[1]);
        // Anybody can send a datagram; the pictures are for the viewer only.
        if (count == 2 && from.sin_addr.s_addr == address_of(peer, 0).sin_addr.s_addr)
            return connect_to(socket, from);
    }
    return false;
}

} // namespace

std::unique_ptr<udp_push> udp_push::open(int control_socket, int port, int packet_size) {
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return nullptr;
    const int size = packet_size <= 0 ? usual_packet : std::min(packet_size, largest_packet);
    std::unique_ptr<udp_push> push(new udp_push(socket, static_cast<std::size_t>(size)));
    ip_address peer{};
    if (sock_getpeername(control_socket, &peer) != 0) return nullptr;
    const bool is_connected = port > 0 ? port <= 65535 && connect_to(socket, address_of(peer, port))
                                       : meet(socket, control_socket, peer);
    return is_connected ? std::move(push) : nullptr;
}

udp_push::~udp_push() {
    close(socket_);
}

void udp_push::begin_image() {
    image_ = static_cast<std::uint8_t>((image_ + 1) % 128);
    packet_ = 0;
}

void udp_push::transmit(const std::vector<std::uint8_t> &packet) const {
    const kernel::outside_kernel waiting;
    ::send(socket_, packet.data(), packet.size(), 0); // who misses it asks for it
}

bool udp_push::send(std::span<const std::uint8_t> data) {
    std::vector<std::uint8_t> &packet = recent_[next_recent_];
    next_recent_ = (next_recent_ + 1) % recent_.size();
    packet.assign({image_, packet_++});
    packet.insert(packet.end(), data.begin(), data.end());
    transmit(packet);
    answer_requests();
    if (missed_requests_ <= most_missed_requests) return true;
    log_printf(LOG_DEBUG, "WEBAPI: No keep alive requests\n");
    return false;
}

void udp_push::answer_requests() {
    std::array<std::uint8_t, 2> request{};
    if (recv(socket_, request.data(), request.size(), MSG_DONTWAIT) != 2) {
        ++missed_requests_;
        return;
    }
    missed_requests_ = 1;
    if ((request[0] & keep_alive) == 0) resend(request[0], request[1]);
}

void udp_push::resend(std::uint8_t image, std::uint8_t packet) {
    log_printf(LOG_DEBUG, "WEBAPI: resend request img_no = %d, pkt_no = %d\n", image, packet);
    const auto found = std::ranges::find_if(recent_, [&](const std::vector<std::uint8_t> &each) {
        return each.size() >= 2 && each[0] == image && each[1] == packet;
    });
    if (found != recent_.end()) transmit(*found);
}
