#include "streams/rtp/packets.h"
#include "streams/rtp/source.h"

#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <optional>
#include <utility>
#include <vector>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

int open_port(int port, const ip_address &address) {
    const int opened = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const sockaddr_in here = sock_place(address, port);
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

// ---------------------------------------------------------------- a picture's packets

// Cut once and sent to many.
class picture_packets {
  public:
    void add(std::span<const std::uint8_t> head, std::span<const std::uint8_t> payload) {
        packet &own = packets_.emplace_back();
        std::ranges::copy(head, own.head.begin());
        own.parts[0].iov_len = head.size();
        own.parts[1] = {const_cast<std::uint8_t *>(payload.data()), payload.size()};
    }
    void clear() { packets_.clear(); }

    // A big picture may have to wait for the wire: a moment, if `may_wait`. False when not all of
    // it left; the rest is lost.
    bool send(const rtp_viewer &viewer, bool may_wait) {
        sockaddr_in to = sock_place(viewer.address, viewer.port);
        messages_.resize(packets_.size());
        for (std::size_t i = 0; i < packets_.size(); ++i) {
            packets_[i].parts[0].iov_base = packets_[i].head.data();
            messages_[i].msg_hdr = {.msg_name = &to,
                                    .msg_namelen = sizeof to,
                                    .msg_iov = packets_[i].parts.data(),
                                    .msg_iovlen = 2,
                                    .msg_control = nullptr,
                                    .msg_controllen = 0,
                                    .msg_flags = 0};
        }
        int patience = may_wait ? 5 : 0;
        for (std::size_t sent = 0; sent < messages_.size();) {
            const int count =
                sendmmsg(viewer.ports.data, &messages_[sent],
                         static_cast<unsigned>(messages_.size() - sent), MSG_NOSIGNAL);
            if (count > 0) {
                sent += static_cast<std::size_t>(count);
                continue;
            }
            if (errno != EAGAIN || --patience < 0) return false;
            constexpr int wire_ms = 10;
            kernel::outside_kernel waiting;
            pollfd line{viewer.ports.data, POLLOUT, 0};
            poll(&line, 1, wire_ms);
        }
        return true;
    }

  private:
    struct packet {
        std::array<std::uint8_t, 14> head{};
        std::array<iovec, 2> parts{};
    };
    std::vector<packet> packets_;
    std::vector<mmsghdr> messages_;
};

// ---------------------------------------------------------------- the viewers of a camera

constexpr std::size_t cameras = 32;

struct viewers {
    std::vector<rtp_viewer_ref> all;
    bool has_changed = false;
    bool has_task = false;
};
os_guarded<std::array<viewers, cameras>> &cameras_viewers() {
    static os_guarded<std::array<viewers, cameras>> all("RTPUNI");
    return all;
}

struct reached {
    rtp_viewer_ref viewer;
    bool has_key = false;
    bool is_stuck = false; // his machine may be gone: nobody waits for him twice
    std::uint32_t last_report = 0;
    // Of the first pictures that he got: another codec's have another one.
    std::optional<std::uint32_t> source{};
};

// Sends one camera until nobody watches.
class camera_sender {
  public:
    explicit camera_sender(int camera)
        : camera_(camera), source_(mask64{1} << (camera - 1), "Unicast") {}

    // False when nobody is left; true when the camera's pictures can't be had now.
    bool run() {
        while (take_changes()) {
            if (!source_) return true;
            const img_ref img = source_.read(os_ticks_per_second() / 4);
            if (timer_ticks_since(last_look_) >= 1000) look_after_viewers();
            if (!is_on()) {
                for (reached &each : reached_) each.has_key = false;
                continue;
            }
            if (img && !img->data.empty()) send(img->data, *img->picture);
            begin_for_newcomers();
        }
        return false;
    }

  private:
    // Nobody sees a camera that is switched off. Once it is on again it goes on.
    bool is_on() const {
        return mask64_test_bit(sys_nonlive_cam_mask(), static_cast<unsigned>(camera_ - 1));
    }

    // False when nobody is left: who comes now gets a new task.
    bool take_changes() {
        const auto all = cameras_viewers().lock();
        viewers &wanted = (*all)[static_cast<std::size_t>(camera_ - 1)];
        wanted.has_task = !wanted.all.empty();
        if (!std::exchange(wanted.has_changed, false) && !reached_.empty()) return wanted.has_task;
        std::vector<reached> now;
        for (const rtp_viewer_ref &each : wanted.all) {
            const auto known = std::ranges::find(reached_, each, &reached::viewer);
            now.push_back(known != reached_.end() ? *known : reached{each});
        }
        reached_ = std::move(now);
        return wanted.has_task;
    }

    void look_after_viewers() {
        last_look_ = timer_get_ticks();
        for (const reached &each : reached_) {
            if (each.viewer->ports.has_report(each.viewer->address)) each.viewer->is_alive();
            if (!each.viewer->goes_on() && rtp_stop(each.viewer) && each.source &&
                !each.viewer->is_silent())
                tell(*each.viewer, rtp_goodbye(*each.source));
        }
    }

    static void tell(const rtp_viewer &viewer, std::span<const std::uint8_t> report) {
        const sockaddr_in place = sock_place(viewer.address, viewer.port + 1);
        sendto(viewer.ports.control, report.data(), report.size(), MSG_NOSIGNAL,
               reinterpret_cast<const sockaddr *>(&place), sizeof place);
    }

    // Once a second at most: key pictures are big, and all the others get them, too.
    void begin_for_newcomers() {
        if (std::ranges::all_of(reached_, &reached::has_key)) return;
        if (timer_ticks_since(last_beginning_) < 1000) return;
        last_beginning_ = timer_get_ticks();
        source_.begin_anew(camera_);
    }

    void send(std::span<const std::uint8_t> data, const pic_struct &picture) {
        const rtp_codec codec = rtp_codec_in(picture);
        if (codec == rtp_codec::none) return;
        if (!packets_ || packets_->codec() != codec) packets_.emplace(codec, random32());
        const bool is_key = rtp_is_key(*packets_, data);
        cut_.clear();
        packets_->send(
            data, picture.milliseconds, picture.width, picture.height,
            [this](std::span<const std::uint8_t> head, std::span<const std::uint8_t> payload) {
                cut_.add(head, payload);
                return true;
            });
        for (reached &each : reached_) {
            each.has_key = each.has_key || is_key;
            if (!each.has_key) continue;
            if (!each.source) each.source = packets_->counts().source;
            each.is_stuck = !cut_.send(*each.viewer, !each.is_stuck);
            report(each, picture);
        }
    }

    void report(reached &to, const pic_struct &picture) const {
        constexpr std::uint32_t report_ms = 5000;
        if (to.last_report != 0 && timer_ticks_since(to.last_report) < report_ms) return;
        to.last_report = timer_get_ticks();
        tell(*to.viewer,
             rtp_sender_report(packets_->counts(), picture.milliseconds * rtp_clock_khz,
                               std::uint64_t{picture.time} * 1000 + picture.milliseconds % 1000));
    }

    const int camera_;
    rtp_source source_;
    std::optional<rtp_packetiser> packets_;
    picture_packets cut_;
    std::vector<reached> reached_;
    std::uint32_t last_look_ = timer_get_ticks();
    std::uint32_t last_beginning_ = timer_get_ticks();
};

void send_camera(std::intptr_t camera, void *) {
    while (camera_sender(static_cast<int>(camera)).run()) OS_SLEEP(os_ticks_per_second());
}

} // namespace

// An even one for the packets, and the next one for reports.
rtp_ports::rtp_ports(int wanted, const ip_address &here) {
    const int attempts = wanted >= 0 ? 50 : 0;
    for (int i = 0; i < attempts && control < 0; ++i) {
        if (data >= 0) close(data);
        data = wanted > 0 && i == 0 ? open_port(wanted, here) : -1;
        if (data < 0) data = open_port(0, here);
        if (data < 0) return;
        first = port_of(data);
        if (first % 2 == 0) control = open_port(first + 1, here);
    }
    if (control < 0) first = 0;
}

rtp_ports::~rtp_ports() {
    for (const int each : {data, control})
        if (each >= 0) close(each);
}

// A flood of reports waits.
bool rtp_ports::has_report(const ip_address &viewer) const {
    constexpr int most = 100;
    bool is_there = false;
    std::uint8_t packet[1500];
    sockaddr_in from{};
    socklen_t size = sizeof from;
    for (int i = 0; i < most; ++i, size = sizeof from) {
        if (recvfrom(control, packet, sizeof packet, 0, reinterpret_cast<sockaddr *>(&from),
                     &size) < 0)
            break;
        is_there |= sock_address(from) == viewer;
    }
    return is_there;
}

bool rtp_start(const rtp_viewer_ref &viewer) {
    const auto all = cameras_viewers().lock();
    viewers &own = all->at(static_cast<std::size_t>(viewer->camera - 1));
    if (std::ranges::find(own.all, viewer) != own.all.end()) return true;
    if (!own.has_task)
        own.has_task =
            create_task("RTPUNI", send_camera, viewer->camera, nullptr, 16384, 10) != nullptr;
    if (!own.has_task) return false;
    own.all.push_back(viewer);
    own.has_changed = true;
    return true;
}

bool rtp_stop(const rtp_viewer_ref &viewer) {
    const auto all = cameras_viewers().lock();
    viewers &own = all->at(static_cast<std::size_t>(viewer->camera - 1));
    if (std::erase(own.all, viewer) == 0) return false;
    own.has_changed = true;
    return true;
}
