// Whoever has no address yet, or doubts his own, must send from 0.0.0.0 and gets answers that the
// stack drops where it checks for false senders. So these pass it by; only a renewal is an ordinary
// datagram.
#include "net/dhcp/dhcp.h"

#include "platform/kernel/kernel.h"
#include "platform/net/net.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>

#include <linux/if_ether.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::uint16_t server_port = 67;
constexpr std::uint16_t client_port = 68;

// What an IP packet carries to the client's port.
std::span<const std::uint8_t> payload_of(std::span<const std::uint8_t> packet) {
    constexpr std::size_t least_header = 20;
    constexpr std::size_t udp_header = 8;
    if (packet.size() < least_header || packet[9] != IPPROTO_UDP) return {};
    const std::size_t header = std::size_t{packet[0] & 0xfU} * 4;
    const std::size_t total = bytes::load_be16(&packet[2]);
    const bool is_fragment = (bytes::load_be16(&packet[6]) & 0x3fff) != 0;
    if (is_fragment || header < least_header || total > packet.size() ||
        total < header + udp_header)
        return {};
    const auto datagram = packet.subspan(header, total - header);
    const std::size_t length = bytes::load_be16(&datagram[4]);
    if (bytes::load_be16(&datagram[2]) != client_port || length < udp_header ||
        length > datagram.size())
        return {};
    return datagram.subspan(udp_header, length - udp_header);
}

// The message as a packet from nobody to everybody.
std::vector<std::uint8_t> packet_of(std::span<const std::uint8_t> message) {
    constexpr std::size_t ip_header = 20;
    constexpr std::size_t udp_header = 8;
    std::vector<std::uint8_t> packet(ip_header + udp_header);
    packet.insert(packet.end(), message.begin(), message.end());
    const auto size = static_cast<std::uint16_t>(packet.size());
    packet[0] = 0x45; // IPv4, with the shortest header
    bytes::store_be16(&packet[2], size);
    packet[8] = 64; // hops
    packet[9] = IPPROTO_UDP;
    std::fill_n(&packet[16], 4, 0xff);
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < ip_header; i += 2) sum += bytes::load_be16(&packet[i]);
    sum = (sum & 0xffff) + (sum >> 16);
    bytes::store_be16(&packet[10], static_cast<std::uint16_t>(~(sum + (sum >> 16))));
    bytes::store_be16(&packet[20], client_port);
    bytes::store_be16(&packet[22], server_port);
    bytes::store_be16(&packet[24], static_cast<std::uint16_t>(size - ip_header));
    return packet;
}

class udp_link : public dhcp_link {
  public:
    explicit udp_link(const std::string &port) : wire_(port, ETH_P_IP) {
        const std::string interface = lan::linux_name(port);
        const int on = 1;
        socket_ = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        const sockaddr_in place = sock_place({}, client_port);
        is_open_ = wire_ && socket_ >= 0 &&
                   setsockopt(socket_, SOL_SOCKET, SO_BINDTODEVICE, interface.c_str(),
                              static_cast<socklen_t>(interface.size())) == 0 &&
                   setsockopt(socket_, SOL_SOCKET, SO_BROADCAST, &on, sizeof on) == 0 &&
                   setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
                   bind(socket_, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0;
    }
    ~udp_link() override {
        if (socket_ >= 0) ::close(socket_);
    }
    udp_link(const udp_link &) = delete;
    udp_link &operator=(const udp_link &) = delete;
    bool is_open() const { return is_open_; }

    bool send(const dhcp::message &message, const ip_address *server) override {
        const std::vector<std::uint8_t> bytes = dhcp::encode(message);
        constexpr lan::mac everybody = {0xff, 0xff, 0xff, 0xff, 0xff, 0xff};
        if (message.client == ip_address{}) return wire_.send(packet_of(bytes), everybody);
        constexpr ip_address broadcast = {255, 255, 255, 255};
        const sockaddr_in to = sock_place(server != nullptr ? *server : broadcast, server_port);
        return sendto(socket_, bytes.data(), bytes.size(), 0,
                      reinterpret_cast<const sockaddr *>(&to),
                      sizeof to) == static_cast<ssize_t>(bytes.size());
    }

    std::optional<dhcp::message> receive(int patience_ms) override {
        const std::int64_t until = kernel::now_ms() + patience_ms;
        std::array<std::uint8_t, 2048> packet;
        for (std::int64_t left; (left = until - kernel::now_ms()) > 0;) {
            const std::size_t length = wire_.receive(packet, static_cast<int>(left));
            if (auto found = dhcp::decode(payload_of(std::span(packet).first(length))))
                return found;
        }
        return std::nullopt;
    }

  private:
    lan::packets wire_;
    int socket_ = -1;
    bool is_open_ = false;
};

} // namespace

std::unique_ptr<dhcp_link> dhcp_open_link(const std::string &port) {
    auto link = std::make_unique<udp_link>(port);
    if (!link->is_open()) return nullptr;
    return link;
}
