#include "web/http/push_udp.h"

#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/http/http.h"

#include <algorithm>

namespace {

constexpr int usual_packet = 1400;    // fits an Ethernet frame
constexpr int largest_packet = 65000; // fits a datagram
constexpr int patience_ms = 10'000;
constexpr int most_missed_requests = 100;
constexpr std::uint8_t keep_alive = 0x80;

// Hears this peer only. -1 when it can't be had.
int connect_to(const ip_address &peer, int own_port, int port) {
    const std::string name = str_printf("udp/%d.%d.%d.%d", peer[0], peer[1], peer[2], peer[3]);
    const int socket = udp_connected_open(name.c_str(), own_port, port, posix::RDONLY);
    int waits_for_room = 1;
    if (socket >= 0) udp_ioctl(socket, UDP_SET_BLOCKING, &waits_for_room);
    return socket;
}

// The port from which the peer's first datagram comes; 0 when there is none in time.
std::uint16_t wait_for(const ip_address &peer, int socket) {
    const std::int64_t until = kernel::now_ms() + patience_ms;
    while (kernel::now_ms() < until) {
        int has_come = 1; // waits for that many seconds
        if (udp_ioctl(socket, UDP_WAIT_READABLE, &has_come) != 0 || has_come == 0) continue;
        std::array<std::uint8_t, 2> data{};
        const int count = udp_read(socket, data.data(), data.size());
        log_printf(LOG_DEBUG, "WEBAPI: UDP read, rv=%d, data= 0x%02X%02X\n", count, data[0],
                   data[1]);
        std::uint32_t from = 0;
        std::uint16_t port = 0;
        udp_ioctl(socket, UDP_GET_ADDRESS, &from);
        udp_ioctl(socket, UDP_GET_PORT, &port);
        // Anybody can send a datagram; the pictures are for the viewer only.
        if (count == 2 && from == bytes::load_be32(peer.data())) return port;
    }
    return 0;
}

// Tells the viewer our port over the control connection; his first datagram tells his.
int meet(int control_socket, const ip_address &peer) {
    const int shared = udp_mcast_open("udp/0", posix::RDONLY); // its port can be had once more
    if (shared < 0) return -1;
    std::uint16_t port = 0;
    udp_ioctl(shared, UDP_GET_LOCAL_PORT, &port);
    const std::array told{static_cast<char>(port >> 8), static_cast<char>(port)};
    const std::uint16_t his_port = http_put_line(control_socket, {told.data(), told.size()}) == 0
                                       ? wait_for(peer, shared)
                                       : std::uint16_t{0};
    const int socket = his_port != 0 ? connect_to(peer, port, his_port) : -1;
    udp_close(shared);
    return socket;
}

} // namespace

std::unique_ptr<udp_push> udp_push::open(int control_socket, int port, int packet_size) {
    ip_address peer{};
    if (port > 65535 || sock_getpeername(control_socket, &peer) != 0) return nullptr;
    const int socket = port > 0 ? connect_to(peer, 0, port) : meet(control_socket, peer);
    if (socket < 0) return nullptr;
    const int size = packet_size <= 0 ? usual_packet : std::min(packet_size, largest_packet);
    return std::unique_ptr<udp_push>(new udp_push(socket, static_cast<std::size_t>(size)));
}

udp_push::~udp_push() {
    udp_close(socket_);
}

void udp_push::begin_image() {
    image_ = static_cast<std::uint8_t>((image_ + 1) % 128);
    packet_ = 0;
}

void udp_push::transmit(const std::vector<std::uint8_t> &packet) const {
    udp_write(socket_, packet.data(), packet.size()); // who misses it asks for it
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
    int has_come = 0; // doesn't wait
    udp_ioctl(socket_, UDP_WAIT_READABLE, &has_come);
    if (has_come == 0 || udp_read(socket_, request.data(), request.size()) != 2) {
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
