#include "streams/rtp/packets.h"
#include "streams/rtp/source.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

int open_port(int port) {
    const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const sockaddr_in here = sock_place({}, port);
    if (opened >= 0 && bind(opened, reinterpret_cast<const sockaddr *>(&here), sizeof here) == 0)
        return opened;
    if (opened >= 0) close(opened);
    return -1;
}

int port_of(int opened) {
    sockaddr_in here{};
    socklen_t size = sizeof here;
    getsockname(opened, reinterpret_cast<sockaddr *>(&here), &size);
    return ntohs(here.sin_port);
}

// Any report counts, if it comes from the viewer.
bool has_report(int control, const ip_address &viewer) {
    bool is_there = false;
    std::uint8_t packet[1500];
    sockaddr_in from{};
    socklen_t size = sizeof from;
    while (recvfrom(control, packet, sizeof packet, 0, reinterpret_cast<sockaddr *>(&from),
                    &size) >= 0) {
        is_there |= sock_address(from) == viewer;
        size = sizeof from;
    }
    return is_there;
}

} // namespace

// An even one for the packets, and the next one for reports.
rtp_ports::rtp_ports() {
    constexpr int attempts = 50;
    for (int i = 0; i < attempts && control < 0; ++i) {
        if (data >= 0) close(data);
        data = open_port(0);
        if (data < 0) return;
        first = port_of(data);
        if (first % 2 == 0) control = open_port(first + 1);
    }
    if (control < 0) first = 0;
}

rtp_ports::~rtp_ports() {
    for (const int each : {data, control})
        if (each >= 0) close(each);
}

void rtp_send_to_viewer(const rtp_ports &ports, const rtp_viewer &viewer) {
    constexpr std::uint32_t report_ms = 5000;
    rtp_packetiser packets(rtp_codec_of(viewer.camera), viewer.source);
    rtp_source source(mask64{1} << (viewer.camera - 1));
    if (!source) return;
    const sockaddr_in to = sock_place(viewer.address, viewer.port);
    const sockaddr_in reports_to = sock_place(viewer.address, viewer.port + 1);
    const auto send_packet = [&](std::span<const std::uint8_t> head,
                                 std::span<const std::uint8_t> payload) {
        iovec parts[] = {{const_cast<std::uint8_t *>(head.data()), head.size()},
                         {const_cast<std::uint8_t *>(payload.data()), payload.size()}};
        msghdr message{};
        message.msg_name = const_cast<sockaddr_in *>(&to);
        message.msg_namelen = sizeof to;
        message.msg_iov = parts;
        message.msg_iovlen = 2;
        sendmsg(ports.data, &message, MSG_NOSIGNAL); // what is lost on the way is lost here, too
        return true;
    };
    std::uint32_t last_report = timer_get_ticks() - report_ms;
    bool has_key = false;
    while (viewer.goes_on()) {
        if (has_report(ports.control, viewer.address)) viewer.is_alive();
        const img_ref img = source.read(os_ticks_per_second() / 4);
        if (!img || img->data.empty()) continue;
        const pic_struct &picture = *img->picture;
        has_key = has_key || rtp_is_key(packets, img->data);
        if (!has_key) continue;
        packets.send(img->data, picture.milliseconds, picture.width, picture.height, send_packet);
        if (timer_ticks_since(last_report) < report_ms) continue;
        last_report = timer_get_ticks();
        const auto report =
            rtp_sender_report(packets, picture.milliseconds,
                              std::uint64_t{picture.time} * 1000 + picture.milliseconds % 1000);
        sendto(ports.control, report.data(), report.size(), MSG_NOSIGNAL,
               reinterpret_cast<const sockaddr *>(&reports_to), sizeof reports_to);
    }
}
