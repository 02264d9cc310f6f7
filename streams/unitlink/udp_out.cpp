// Packets to the peer by UDP, and what he answers.
#include "streams/unitlink/internal.h"

#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "streams/unitlink/datagrams.h"
#include "streams/unitlink/peer.h"
#include "streams/unitlink/udp_port.h"
#include "streams/unitlink/wire.h"

#include <algorithm>
#include <array>
#include <optional>

namespace unitlink {

namespace {

constexpr std::uint32_t patience_ms = 15'000;
constexpr int look_ms = 250;

udp_port &port() {
    static udp_port one(udp_answer_port);
    return one;
}

struct udp_link {
    sent_bytes bytes;
    ip_address to{};
    int port = 0;
    std::size_t payload = 0; // of a datagram
    std::uint32_t last_answer = 0;
    bool is_over = false; // the peer said so, or has gone
};
os_guarded<std::optional<udp_link>> &present() {
    static os_guarded<std::optional<udp_link>> one("udp_str_wr");
    return one;
}
kernel::semaphore answered{0};

// What an Ethernet packet has room for, in whole words.
std::size_t payload_size() {
    constexpr int heads = 29, least = 68, most = 1500;
    constexpr std::size_t usual = 1436;
    const int mtu = net_eth_mtu_get(net_primary_if_get().c_str());
    return mtu >= least && mtu <= most ? static_cast<std::size_t>(mtu - heads) / 4 * 4 : usual;
}

using datagram = std::array<std::uint8_t, datagram_head_size + 1500>;

// Sends what `next` finds, a piece at a time, until it finds none. The link isn't held meanwhile.
template <typename Next> void send_pieces(Next next) {
    constexpr int burst = 32; // as much as any receiver has room for
    datagram made;
    for (int count = 1;; ++count) {
        sent_bytes::piece piece{};
        ip_address to{};
        int to_port = 0;
        {
            const auto link = present().lock();
            if (!*link) return;
            piece = next(**link);
            if (piece.length == 0 ||
                !(*link)->bytes.copy(piece, std::span(made).subspan(datagram_head_size)))
                return;
            to = (*link)->to;
            to_port = (*link)->port;
        }
        bytes::store_le32(made.data(), piece.count & 0xFFFFFF);
        port().send(to, to_port, std::span(made).first(datagram_head_size + piece.length));
        if (count % burst == 0) kernel::thread_sleep(1);
    }
}

void send_new() {
    send_pieces([](udp_link &link) { return link.bytes.next(link.payload); });
}

void send_again(std::uint32_t count, std::size_t length) {
    send_pieces([&](const udp_link &link) {
        const sent_bytes::piece piece{count, std::min(length, link.payload)};
        count += static_cast<std::uint32_t>(piece.length);
        length -= piece.length;
        return piece;
    });
}

// ---------------------------------------------------------------- sending

bool goes_on() {
    ip_address to{};
    {
        const auto link = present().lock();
        if ((*link)->is_over) return false;
        to = (*link)->to;
        const std::uint32_t silent = timer_ticks_since((*link)->last_answer);
        if (silent >= patience_ms) {
            log_printf(LOG_DEBUG, "IP_STREAMS: timed out, udp_alive_timer %u\n", silent);
            return false;
        }
    }
    return is_peer(to);
}

// As the peer makes room. False when he has gone.
bool send_bytes(std::span<const std::uint8_t> bytes) {
    while (!bytes.empty()) {
        std::size_t count = 0;
        {
            const auto link = present().lock();
            count = std::min(bytes.size(), (*link)->bytes.room());
            (*link)->bytes.add(bytes.first(count));
        }
        bytes = bytes.subspan(count);
        send_new();
        if (bytes.empty()) break;
        answered.wait(look_ms);
        if (!goes_on()) return false;
    }
    return true;
}

void send_packets() {
    const peer_hold hold;
    {
        outlet packets(STREAM_UDP);
        tell_of_streams(STREAM_UDP);
        std::uint32_t last_look = timer_get_ticks();
        while (packets.is_open()) {
            const stream_bytes packet = packets.next(look_ms);
            if (timer_ticks_since(last_look) >= look_ms) {
                if (!goes_on()) break;
                last_look = timer_get_ticks();
            }
            if (packet == nullptr) continue;
            if (!send_bytes(record_head(packet->size())) || !send_bytes(*packet)) break;
            packets.sent(record_head_size + packet->size());
        }
    }
    (*present().lock())->is_over = true;
    log_printf(LOG_DEBUG, "IP_STREAMS: the connection by UDP has ended\n");
    withdraw_requests(STREAM_UDP);
}

void send_by_udp(std::intptr_t, void *) {
    send_packets();
    present().lock()->reset(); // last of all: from now on there may be a new one
}

// ---------------------------------------------------------------- answers

void take_answer(std::uint32_t count, std::int32_t length) {
    constexpr std::int32_t connection_lost = -1;
    auto answer = sent_bytes::answer::stale;
    sent_bytes::piece last{};
    {
        const auto now = static_cast<std::uint64_t>(kernel::now_ms());
        const auto link = present().lock();
        if (!*link) return;
        (*link)->last_answer = timer_get_ticks();
        if (length == connection_lost) (*link)->is_over = true;
        if (length == 0) answer = (*link)->bytes.acknowledge(count, now);
        last = (*link)->bytes.last_word();
    }
    if (length > 0)
        send_again(count, std::min<std::size_t>(static_cast<std::size_t>(length), datagram_window));
    else if (answer == sent_bytes::answer::repeated)
        send_again(last.count, last.length); // so that he sees what he missed
    if (answered.count() == 0) answered.post();
}

} // namespace

bool can_send_by_udp() {
    return port().is_open();
}

bool start_udp_sender() {
    const std::optional<ip_address> peer = peer_address();
    if (!peer) return false;
    const int to_port = sock_port_at(*peer, udp_data_port);
    const std::size_t payload = payload_size();
    const auto link = present().lock();
    if (*link) {
        // He is back after a power cut, and can't say what he has.
        constexpr std::uint32_t usual_ms = 1000; // between two answers, at the most
        if (timer_ticks_since((*link)->last_answer) >= usual_ms) (*link)->bytes.forget_unread();
        if (answered.count() == 0) answered.post();
        return !(*link)->is_over;
    }
    link->emplace();
    (*link)->to = *peer;
    (*link)->port = to_port;
    (*link)->payload = payload;
    (*link)->last_answer = timer_get_ticks();
    if (create_task("udp_str_wr_image", send_by_udp, 0, nullptr, 16384, 10) == nullptr)
        link->reset();
    return true;
}

void hear_udp_answers(std::intptr_t, void *) {
    constexpr std::size_t body_size = 12 + identity_size;
    constexpr int minute = 60'000;
    while (port().open() != 0) kernel::thread_sleep(minute);
    for (;;) {
        std::array<std::uint8_t, command_header_size + body_size> message;
        ip_address from{};
        if (port().receive(message, &from, minute) != std::ssize(message)) continue;
        const std::span all(message);
        const command_header header = load_header(all.first<command_header_size>());
        const std::span body = all.subspan(command_header_size);
        if (!header.is_valid || header.type != CMD_UDP_RESEND || header.size != body_size) continue;
        const auto count = static_cast<std::int32_t>(bytes::load_le32(&body[4]));
        if (!is_peer(identity_of(body), from) || count < 0) continue;
        take_answer(static_cast<std::uint32_t>(count),
                    static_cast<std::int32_t>(bytes::load_le32(&body[8])));
    }
}

} // namespace unitlink
