// Packets of other units by UDP: one port and one task for all of them.
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/errors.h"
#include "streams/unitlink/client.h"
#include "streams/unitlink/datagrams.h"
#include "streams/unitlink/link.h"
#include "streams/unitlink/udp_port.h"

#include <algorithm>
#include <array>

namespace unitlink {

namespace {

constexpr int idle_ms = 25;

udp_port &port() {
    static udp_port one(udp_data_port);
    return one;
}

// One unit's stream, for the task that receives.
class receiver {
  public:
    receiver(link_ref link, const ip_address &from)
        : link_(std::move(link)), from_(from), answer_port_(sock_port_at(from, udp_answer_port)) {}

    const ip_address &from() const { return from_; }
    bool is_for(const receiver &other) const { return link_ == other.link_; }
    bool goes_on() const { return link_->goes_on(); }

    void take(std::span<const std::uint8_t> datagram, std::uint64_t now) {
        const std::uint32_t word = bytes::load_le32(datagram.data());
        const std::size_t filler = word >> 27 & 7;
        if (datagram.size() <= datagram_head_size + filler) return;
        bytes_.take(word & 0xFFFFFF, datagram.subspan(datagram_head_size + filler), now);
    }

    // Hands on what there is room for, and tells the sender.
    void serve(std::uint64_t now) {
        if (bytes_.is_silent(now)) {
            log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_intercepter() no data from '%s'\n",
                       link_->host().c_str());
            bytes_.begin_anew();
        }
        if (bytes_.has_lost_some()) {
            reader_.next();
            link_->has_lost_some();
        }
        while (hand_over() && !bytes_.ready().empty()) bytes_.done(reader_.take(bytes_.ready()));
        for (const arrived_bytes::wish &each : bytes_.wishes(now)) tell(each.count, each.length);
    }

    void say_goodbye() const {
        constexpr std::int32_t connection_lost = -1;
        tell(0, connection_lost);
    }

  private:
    // False while a whole packet has to wait.
    bool hand_over() {
        if (!reader_.is_whole()) return true;
        if (link_->is_usable(reader_.packet()) &&
            stream_give(link_->stream(), reader_.packet(), 0) == -OS_EAGAIN)
            return false;
        reader_.next();
        return true;
    }

    void tell(std::uint32_t count, std::int32_t length) const {
        std::array<std::uint8_t, 12> body;
        std::ranges::copy(from_, body.begin());
        bytes::store_le32(&body[4], count);
        bytes::store_le32(&body[8], static_cast<std::uint32_t>(length));
        port().send(from_, answer_port_, make_command(CMD_UDP_RESEND, body, own_identity()));
    }

    const link_ref link_;
    const ip_address from_;
    const int answer_port_;
    arrived_bytes bytes_;
    packet_reader reader_{longest_packet};
};

struct newcomers {
    std::vector<std::unique_ptr<receiver>> all;
    bool has_task = false;
};
os_guarded<newcomers> &new_receivers() {
    static os_guarded<newcomers> one("ip_intercepter");
    return one;
}

// False when nobody is left: who comes now gets a new task.
bool take_up(std::vector<std::unique_ptr<receiver>> &receivers) {
    const auto fresh = new_receivers().lock();
    for (std::unique_ptr<receiver> &newcomer : fresh->all) {
        std::erase_if(receivers, [&](const auto &each) { return each->is_for(*newcomer); });
        receivers.push_back(std::move(newcomer));
    }
    fresh->all.clear();
    std::erase_if(receivers, [](const std::unique_ptr<receiver> &each) {
        if (!each->goes_on()) each->say_goodbye();
        return !each->goes_on();
    });
    fresh->has_task = !receivers.empty();
    return fresh->has_task;
}

void receive_datagrams(std::intptr_t, void *) {
    constexpr int most_at_once = 64;
    std::array<std::uint8_t, 1600> datagram;
    std::vector<std::unique_ptr<receiver>> receivers;
    while (take_up(receivers)) {
        ip_address from{};
        for (int i = 0; i < most_at_once; ++i) {
            const int size = port().receive(datagram, &from, i == 0 ? idle_ms : 0);
            if (size < 0) break;
            for (const auto &each : receivers)
                if (each->from() == from && size > static_cast<int>(datagram_head_size))
                    each->take(std::span(datagram).first(static_cast<std::size_t>(size)),
                               static_cast<std::uint64_t>(kernel::now_ms()));
        }
        for (const auto &each : receivers)
            each->serve(static_cast<std::uint64_t>(kernel::now_ms()));
    }
}

} // namespace

bool receive_by_udp(const link_ref &link) {
    constexpr int pause_ms = 1000;
    std::optional<ip_address> from;
    while (!(from = address_of(link->host())) && link->goes_on()) kernel::thread_sleep(pause_ms);
    if (!from) return false;
    link->address = *from;
    auto made = std::make_unique<receiver>(link, *from);
    const auto fresh = new_receivers().lock();
    if (port().open() != 0) return false;
    if (!fresh->has_task)
        fresh->has_task =
            create_task("ip_intercepter", receive_datagrams, 0, nullptr, 16384, 8) != nullptr;
    if (fresh->has_task) fresh->all.push_back(std::move(made));
    return fresh->has_task;
}

} // namespace unitlink
