/*
 * Sends one packet with a limited number of hops and reports what became of it. Each question has
 * a connected socket of its own, on which replies arrive as data and ICMP errors in the error
 * queue. The caller picks a means, with best_means trying which sockets this process may open; ask
 * then sends, polls in short turns and reads until something belongs to the question or the time
 * is up.
 */
#include "net/ping/probe.h"

#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/numbers/numbers.h"

#include <chrono>
#include <cstring>
#include <optional>

#include <linux/errqueue.h>
#include <netinet/in.h>
#include <netinet/ip_icmp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace probes {

namespace {

using moment = std::chrono::steady_clock::time_point;

double ms_since(moment then) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - then)
        .count();
}

int open_socket(means how) {
    switch (how) {
    // Linux's ICMP socket for ordinary users, which the system may refuse; the raw one below needs
    // a privilege.
    case means::echo: return socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_ICMP);
    case means::raw_echo: return socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMP);
    case means::datagram: break;
    }
    return socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
}

// A socket for each question, so that no late answer to another one counts.
class question {
  public:
    question(means how, const ip_address &target, int hops)
        : how_(how), target_(target), id_(random15()), socket_(open_socket(how)) {
        constexpr int closed_ports = 33434; // where nobody listens, by custom
        const int on = 1;
        // For a datagram the port follows the hops: 64 hops lead to port 33498. ICMP has no ports,
        // so 0 stands there.
        const sockaddr_in to = sock_place(target, how == means::datagram ? closed_ports + hops : 0);
        // The steps stop at the first failure, and send then refuses. Without IP_RECVERR the error
        // queue would stay empty, and without the connection ::send would have no destination.
        is_ready_ = socket_ >= 0 &&
                    setsockopt(socket_, IPPROTO_IP, IP_TTL, &hops, sizeof hops) == 0 &&
                    setsockopt(socket_, IPPROTO_IP, IP_RECVERR, &on, sizeof on) == 0 &&
                    connect(socket_, reinterpret_cast<const sockaddr *>(&to), sizeof to) == 0;
    }
    ~question() {
        if (socket_ >= 0) close(socket_);
    }
    // A copy would close the same socket a second time.
    question(const question &) = delete;
    question &operator=(const question &) = delete;

    int socket_number() const { return socket_; }

    bool send() const {
        std::array<std::uint8_t, 64> packet{};
        packet[0] = ICMP_ECHO;
        bytes::store_be16(&packet[4], id_); // Linux puts its own there, unless the socket is raw
        // Must come last, while its own field is still 0, since the sum covers the whole packet.
        // With the id 0x1234 the words add up to 0x1a34, and the checksum is 0xe5cb. As a datagram
        // the same bytes are mere payload.
        bytes::store_be16(&packet[2], checksum(packet));
        return is_ready_ && ::send(socket_, packet.data(), packet.size(), MSG_NOSIGNAL) >= 0;
    }

    // What has come, if it belongs to the question.
    std::optional<result> read() const {
        // The error queue comes first, as it also tells who refused and why; recv would yield no
        // more than an error number.
        if (const auto refusal = read_error()) return refusal;
        std::array<std::uint8_t, 256> packet;
        const ssize_t count = recv(socket_, packet.data(), packet.size(), MSG_DONTWAIT);
        if (count < 0 || !is_answer(std::span(packet).first(static_cast<std::size_t>(count))))
            return std::nullopt;
        return result{outcome::answered, target_};
    }

  private:
    static std::uint16_t checksum(std::span<const std::uint8_t> packet) {
        std::uint32_t sum = 0;
        // Takes two bytes at a time, so the length must be even, as the 64 of the packet are.
        for (std::size_t at = 0; at < packet.size(); at += 2) sum += bytes::load_be16(&packet[at]);
        // Folding once may carry again, hence the second time below: 0x1ffff becomes 0x10000, then
        // 0x10001, whose low half 1 is inverted to 0xfffe.
        sum = (sum >> 16) + (sum & 0xffff);
        return static_cast<std::uint16_t>(~(sum + (sum >> 16)));
    }

    bool is_answer(std::span<const std::uint8_t> packet) const {
        // A raw socket sees replies to other processes, too, and with the IP header in front. For
        // the other two the kernel has already sorted them.
        if (how_ != means::raw_echo) return true;
        if (packet.empty()) return false;
        // The low four bits count words of four bytes: 0x45 gives 20. The reply's type is then at
        // 20, its id at 24, and at least 28 bytes are needed.
        const std::size_t ip_header = 4U * (packet[0] & 15U);
        return packet.size() >= ip_header + 8 && packet[ip_header] == ICMP_ECHOREPLY &&
               bytes::load_be16(&packet[ip_header + 4]) == id_;
    }

    // Linux keeps what routers and the machine itself say about the packet.
    std::optional<result> read_error() const {
        std::array<std::uint8_t, 64> sent;
        iovec into{sent.data(), sent.size()};
        alignas(cmsghdr) std::array<char, 512> control;
        msghdr message{};
        message.msg_iov = &into;
        message.msg_iovlen = 1;
        message.msg_control = control.data();
        message.msg_controllen = control.size();
        const ssize_t count = recvmsg(socket_, &message, MSG_ERRQUEUE | MSG_DONTWAIT);
        if (count < 0) return std::nullopt;
        // The start of the packet that caused the error comes back here, so its id tells whether
        // it was ours.
        if (how_ == means::raw_echo && (count < 8 || bytes::load_be16(&sent[4]) != id_))
            return std::nullopt;
        for (cmsghdr *each = CMSG_FIRSTHDR(&message); each != nullptr;
             each = CMSG_NXTHDR(&message, each)) {
            if (each->cmsg_level != IPPROTO_IP || each->cmsg_type != IP_RECVERR) continue;
            struct {
                sock_extended_err error;
                sockaddr_in from;
            } found{};
            // Copies no more than the message holds. What is missing stays 0 from the
            // initialisation.
            std::memcpy(&found, CMSG_DATA(each),
                        std::min(sizeof found, each->cmsg_len - CMSG_LEN(0)));
            return judge(found.error, sock_address(found.from));
        }
        return std::nullopt;
    }

    result judge(const sock_extended_err &error, const ip_address &from) const {
        // The error arose on this machine, for instance for want of a route, and no router
        // reported it.
        if (error.ee_origin != SO_EE_ORIGIN_ICMP) return {outcome::unreachable, from};
        // The hops ran out on the way; the sender is the router where that happened.
        if (error.ee_type == ICMP_TIME_EXCEEDED) return {outcome::expired, from};
        if (error.ee_type != ICMP_DEST_UNREACH) return {outcome::barred, from};
        switch (error.ee_code) {
        case ICMP_PORT_UNREACH: // a firewall before the machine may say so, too
            // Only a machine that is up can refuse a port, so the target's own refusal is an
            // answer. The same from another address means that something in between turned the
            // packet away.
            return {from == target_ ? outcome::answered : outcome::barred, from};
        case ICMP_NET_UNREACH:
        case ICMP_HOST_UNREACH:
        case ICMP_NET_UNKNOWN:
        case ICMP_HOST_UNKNOWN: return {outcome::unreachable, from};
        default: return {outcome::barred, from};
        }
    }

    means how_;
    ip_address target_;
    std::uint16_t id_;
    int socket_;
    bool is_ready_ = false;
};

} // namespace

means best_means() {
    // Opening a socket is the test itself: it is closed at once, and each question opens its own.
    for (const means each : {means::echo, means::raw_echo}) {
        const int socket = open_socket(each);
        if (socket < 0) continue;
        close(socket);
        return each;
    }
    return means::datagram;
}

result ask(means how, const ip_address &target, int hops, int timeout_ms) {
    constexpr int look_ms = 250;
    const question asked(how, target, hops);
    const moment start = std::chrono::steady_clock::now();
    if (!asked.send()) return {outcome::not_sent};
    for (;;) {
        // Worked out anew in each round, so that packets that don't belong to the question can't
        // prolong the wait.
        const int left = timeout_ms - static_cast<int>(ms_since(start));
        if (left <= 0) return {};
        // Reached at least every 250 ms or so, as poll waits no longer than look_ms, so a
        // cancelled thread needn't sit out a long timeout.
        kernel::thread_test_cancel();
        // Errors needn't be asked for: poll reports them in any case, and so wakes for the error
        // queue, too.
        pollfd input{asked.socket_number(), POLLIN, 0};
        {
            const kernel::outside_kernel waiting;
            poll(&input, 1, std::min(left, look_ms));
        }
        if (auto found = asked.read()) {
            found->ms = ms_since(start);
            return *found;
        }
    }
}

} // namespace probes
