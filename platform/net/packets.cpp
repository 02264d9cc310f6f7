#include "platform/kernel/kernel.h"
#include "platform/net/internal.h"

#include <arpa/inet.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace lan {

namespace {

// Without it a port drops the frames of a group before anybody sees them.
bool join(int socket, int interface, const mac &group) {
    packet_mreq wanted{};
    wanted.mr_ifindex = interface;
    wanted.mr_type = PACKET_MR_MULTICAST;
    wanted.mr_alen = static_cast<std::uint16_t>(group.size());
    std::memcpy(wanted.mr_address, group.data(), group.size());
    return setsockopt(socket, SOL_PACKET, PACKET_ADD_MEMBERSHIP, &wanted, sizeof wanted) == 0;
}

} // namespace

packets::packets(std::string_view port, int protocol, const mac &group) : protocol_(protocol) {
    std::string name;
    if (find_own(port, name, interface_) != 0) return;
    const auto wanted = htons(static_cast<std::uint16_t>(protocol));
    socket_ =
        ::socket(AF_PACKET,
                 (protocol == ETH_P_ALL ? SOCK_RAW : SOCK_DGRAM) | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    sockaddr_ll place{};
    place.sll_family = AF_PACKET;
    place.sll_protocol = wanted;
    place.sll_ifindex = interface_;
    if (socket_ < 0) return;
    if (bind(socket_, reinterpret_cast<sockaddr *>(&place), sizeof place) == 0 &&
        (group == mac{} || join(socket_, interface_, group)))
        return;
    ::close(socket_);
    socket_ = -1;
}

packets::~packets() {
    if (socket_ >= 0) ::close(socket_);
}

std::size_t packets::receive(std::span<std::uint8_t> packet, int patience_ms, mac *from) {
    pollfd wanted{socket_, POLLIN, 0};
    const kernel::outside_kernel waiting;
    if (poll(&wanted, 1, patience_ms) <= 0) return 0;
    sockaddr_ll place{};
    socklen_t size = sizeof place;
    const ssize_t length = recvfrom(socket_, packet.data(), packet.size(), 0,
                                    reinterpret_cast<sockaddr *>(&place), &size);
    if (from != nullptr) std::memcpy(from->data(), place.sll_addr, from->size());
    return length > 0 ? static_cast<std::size_t>(length) : 0;
}

bool packets::send(std::span<const std::uint8_t> packet, const mac &to) const {
    sockaddr_ll place{};
    place.sll_family = AF_PACKET;
    place.sll_protocol = htons(static_cast<std::uint16_t>(protocol_));
    place.sll_ifindex = interface_;
    place.sll_halen = static_cast<std::uint8_t>(to.size());
    std::memcpy(place.sll_addr, to.data(), to.size());
    return sendto(socket_, packet.data(), packet.size(), 0, reinterpret_cast<sockaddr *>(&place),
                  sizeof place) == static_cast<ssize_t>(packet.size());
}

} // namespace lan
