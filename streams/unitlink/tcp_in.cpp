// Packets of another unit by TCP.
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "streams/unitlink/client.h"
#include "streams/unitlink/link.h"

#include <algorithm>
#include <array>
#include <cerrno>

#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

namespace unitlink {

namespace {

constexpr int look_ms = 250;

// Waits until whoever reads the stream has room, which holds up the sender, too.
void hand_over(unit_link &link, packet_reader &reader) {
    if (!reader.is_whole()) return;
    while (link.goes_on() && link.is_usable(reader.packet()) &&
           stream_give(link.stream(), reader.packet(), look_ms) == -OS_EAGAIN) {
    }
    reader.next();
}

// The count, 0 when nothing came, or -1 at the end.
ssize_t receive(int socket, std::span<std::uint8_t> first, std::span<std::uint8_t> then) {
    iovec parts[] = {{first.data(), first.size()}, {then.data(), then.size()}};
    msghdr message{};
    message.msg_iov = parts;
    message.msg_iovlen = 2;
    const ssize_t count = recvmsg(socket, &message, MSG_DONTWAIT);
    if (count > 0) return count;
    if (count == 0 || (errno != EAGAIN && errno != EINTR)) return -1;
    const kernel::outside_kernel waiting;
    pollfd news{socket, POLLIN, 0};
    poll(&news, 1, look_ms);
    return 0;
}

// What fills a packet goes there at once, without a copy.
void receive_packets(unit_link &link, int socket) {
    packet_reader reader(longest_packet);
    link.has_lost_some();                  // since the connection before
    std::array<std::uint8_t, 1024> buffer; // for the beginning of the next one
    while (link.goes_on()) {
        const std::size_t room = reader.rest().size();
        const ssize_t count = receive(socket, reader.rest(), buffer);
        if (count < 0) return;
        const std::size_t in_place = std::min(room, static_cast<std::size_t>(count));
        reader.came(in_place);
        hand_over(link, reader);
        auto left = std::span(buffer).first(static_cast<std::size_t>(count) - in_place);
        while (!left.empty()) {
            left = left.subspan(reader.take(left));
            hand_over(link, reader);
        }
    }
}

// Soon at first, as a unit that restarts is back in seconds.
void run(unit_link &link) {
    constexpr int first_pause_ms = 1000, last_pause_ms = 4000;
    for (int pause_ms = first_pause_ms; link.goes_on();) {
        {
            const unit_socket socket(link.host(), data_port);
            if (socket.number() >= 0) {
                pause_ms = first_pause_ms;
                link.want_all();
                receive_packets(link, socket.number());
                log_printf(LOG_DEBUG, "IP_STREAMS: the connection to %s has ended\n",
                           link.host().c_str());
            }
        }
        for (int waited = 0; waited < pause_ms && link.goes_on(); waited += look_ms)
            kernel::thread_sleep(look_ms);
        pause_ms = std::min(2 * pause_ms, last_pause_ms);
    }
}

} // namespace

bool receive_by_tcp(const link_ref &link) {
    auto own = std::make_unique<link_ref>(link);
    const auto entry = [](std::intptr_t, void *argument) {
        const std::unique_ptr<link_ref> held(static_cast<link_ref *>(argument));
        run(**held);
    };
    const std::string name = ("tcp_str_" + link->host()).substr(0, os_name_size - 1);
    if (create_task(name.c_str(), entry, 0, own.get(), 16384, 10) == nullptr) return false;
    static_cast<void>(own.release()); // the task's own from now on
    return true;
}

} // namespace unitlink
