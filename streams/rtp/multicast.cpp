// Cameras that everybody in the network may watch, in one group each, and their announcements.
#include "streams/rtp/groups.h"

#include "net/interfaces/interfaces.h"
#include "net/zrnet/zrnet.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "streams/rtp/packets.h"
#include "streams/rtp/source.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <optional>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using rtp_groups::group_socket;
using rtp_groups::sent_cameras;

namespace {

constexpr std::size_t cameras = rtp_groups::most_cameras;

sv_word is_available{1};
std::array<sv_word, cameras> ttls;
std::array<std::array<std::uint8_t, 4>, cameras> groups;
sv_word base_port{2000}, set_by_ip{0}, enabled{0}, methods{0}, interface_number{0}, audio_codec{0};

std::string interface_name() {
    return "eth" + std::to_string(interface_number);
}

ip_address own_address() {
    ip_address own{};
    if (net_eth_addrs_get(interface_name().c_str(), &own, nullptr, nullptr) != 0)
        net_eth_addrs_get(net_primary_if_get().c_str(), &own, nullptr, nullptr);
    return own;
}

// ---------------------------------------------------------------- pictures

class sent_camera {
  public:
    explicit sent_camera(rtp_codec codec) : packets_(codec, random32()) {}

    rtp_codec codec() const { return packets_.codec(); }

    // `own`: the address that the unit has now. What leaves from an older one gets lost.
    void send(const img_struct &img, const ip_address &own) {
        const pic_struct &picture = *img.picture;
        const rtp_group group = rtp_group_of(picture.camera);
        if (group != group_) has_key_ = false;
        if (!line_ || group != group_ || own != own_) line_.emplace(group.ttl);
        group_ = group;
        own_ = own;
        has_key_ = has_key_ || rtp_is_key(packets_, img.data);
        if (!has_key_) return;
        packets_.send(
            img.data, picture.milliseconds, picture.width, picture.height,
            [this](std::span<const std::uint8_t> head, std::span<const std::uint8_t> payload) {
                line_->send(group_.address, group_.port, head, payload);
                return true;
            });
    }

  private:
    rtp_packetiser packets_;
    std::optional<group_socket> line_;
    rtp_group group_;
    ip_address own_{};
    bool has_key_ = false;
};

void send_cameras(mask64 wanted) {
    log_printf(LOG_DEBUG, "MULTICAST: Changing active camera mask to 0x%08X\n",
               static_cast<unsigned>(wanted));
    rtp_source source(wanted, "Multicast");
    if (!source) return OS_SLEEP(os_ticks_per_second());
    std::map<int, std::unique_ptr<sent_camera>> sent;
    ip_address own = own_address();
    std::uint32_t last_look = timer_get_ticks();
    while (sent_cameras() == wanted) {
        const img_ref img = source.read(os_ticks_per_second());
        if (timer_ticks_since(last_look) >= 1000) {
            last_look = timer_get_ticks();
            own = own_address();
        }
        if (!img || img->data.empty()) continue;
        const rtp_codec codec = rtp_codec_in(*img->picture);
        if (codec == rtp_codec::none) continue;
        std::unique_ptr<sent_camera> &camera = sent[img->picture->camera];
        if (camera == nullptr || camera->codec() != codec)
            camera = std::make_unique<sent_camera>(codec);
        camera->send(*img, own);
    }
}

void multicast_task(std::intptr_t, void *) {
    for (;;) {
        const mask64 wanted = sent_cameras();
        rtp_groups::send_sound(wanted);
        if (wanted != 0)
            send_cameras(wanted);
        else
            OS_SLEEP(os_ticks_per_second());
    }
}

// ---------------------------------------------------------------- announcements

std::vector<std::uint8_t> announcement(int camera) {
    constexpr std::string_view type("application/sdp\0", 16);
    const ip_address own = own_address();
    const int identifier = rtp_group_of(camera).port + camera; // receivers list one for each
    std::vector<std::uint8_t> packet(8);
    packet[0] = 0x20;
    bytes::store_be16(&packet[2], static_cast<std::uint16_t>(identifier));
    std::ranges::copy(own, packet.begin() + 4);
    const std::string text = rtp_describe_group(camera, own);
    packet.insert(packet.end(), type.begin(), type.end());
    packet.insert(packet.end(), text.begin(), text.end());
    return packet;
}

void sap_task(std::intptr_t, void *) {
    constexpr ip_address everybody{224, 2, 127, 254};
    constexpr int port = 9875, ttl = 255, seconds = 5;
    for (;;) {
        OS_SLEEP(seconds * os_ticks_per_second());
        const mask64 wanted = sent_cameras();
        if (wanted == 0) continue;
        const group_socket line(ttl);
        for (int camera = 1; camera <= static_cast<int>(cameras); ++camera)
            if (mask64_test_bit(wanted, static_cast<unsigned>(camera - 1)) &&
                rtp_codec_of(camera) != rtp_codec::none)
                line.send(everybody, port, announcement(camera), {});
    }
}

} // namespace

mask64 rtp_groups::sent_cameras() {
    return is_available != 0 ? enabled & sys_nonlive_cam_mask() : 0;
}

rtp_groups::group_socket::group_socket(int ttl)
    : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    const ip_address own = own_address();
    in_addr interface {};
    std::copy(own.begin(), own.end(), reinterpret_cast<std::uint8_t *>(&interface));
    setsockopt(socket_, IPPROTO_IP, IP_MULTICAST_TTL, &ttl, sizeof ttl);
    if (own != ip_address{})
        setsockopt(socket_, IPPROTO_IP, IP_MULTICAST_IF, &interface, sizeof interface);
}

rtp_groups::group_socket::~group_socket() {
    if (socket_ >= 0) close(socket_);
}

void rtp_groups::group_socket::send(const ip_address &group, int port,
                                    std::span<const std::uint8_t> head,
                                    std::span<const std::uint8_t> payload) const {
    sockaddr_in to = sock_place(group, port);
    iovec parts[] = {{const_cast<std::uint8_t *>(head.data()), head.size()},
                     {const_cast<std::uint8_t *>(payload.data()), payload.size()}};
    msghdr message{};
    message.msg_name = &to;
    message.msg_namelen = sizeof to;
    message.msg_iov = parts;
    message.msg_iovlen = 2;
    sendmsg(socket_, &message, MSG_NOSIGNAL);
}

int rtp_groups::sound_coding() {
    return static_cast<int>(audio_codec.load());
}

rtp_group rtp_group_of(int camera) {
    const auto own = static_cast<std::size_t>(std::clamp(camera, 1, static_cast<int>(cameras)) - 1);
    return {groups[own], static_cast<int>(std::clamp(base_port.load(), 1U, 65000U)),
            static_cast<int>(std::min(ttls[own].load(), 255U))};
}

void multicast_init_sysvars() {
    for (std::size_t i = 0; i < cameras; ++i) {
        ttls[i] = 1;
        groups[i] = {239, 255, 1, static_cast<std::uint8_t>(i + 1)};
    }
    const sv_definition table[] = {
        {"multicast_avail", SV_UNSIGNED, &is_available, 4, 1, nullptr,
         "0: no camera is sent to groups"},
        {"mcast_ttl", SV_UNSIGNED | SV_INDEXED, ttls.data(), 4, cameras, nullptr,
         "How many routers each camera's packets may pass"},
        {"mcast_base_port_no", SV_UNSIGNED, &base_port, 4, 1, nullptr,
         "UDP port of the cameras' groups"},
        {"mcast_set_by_ip", SV_UNSIGNED | SV_NOT_BUILT, &set_by_ip, 4, 1, nullptr,
         "Groups follow the unit's address"},
        {"mcast_enable_mask", SV_UNSIGNED, &enabled, 4, 1, nullptr,
         "Mask of the cameras that are sent to their groups, where everybody may watch them"},
        {"mcast_ip_address", SV_IP_STRING | SV_INDEXED, groups.data(), 4, cameras, nullptr,
         "Each camera's group"},
        {"mcast_methods", SV_UNSIGNED | SV_NOT_BUILT, &methods, 4, 1, nullptr, "Ways of sending"},
        {"mcast_ether_port_no", SV_UNSIGNED, &interface_number, 4, 1, nullptr,
         "Number of the Ethernet port that they leave by"},
        {"mcast_audio_codec", SV_UNSIGNED, &audio_codec, 4, 1, nullptr,
         "How players get the cameras' sound: 0 as PCMU, which all of them know, 1 as DVI4"},
    };
    sv_register(SV_NETWORK, table);
}

void multicast_start() {
    if (is_available == 0) {
        log_printf(LOG_DEBUG, "MULTICAST: Multicast is disabled on this system\n");
        return;
    }
    log_printf(LOG_DEBUG, "MULTICAST: Starting multicast task\n");
    create_task("mcast", multicast_task, 0, nullptr, 16384, 10);
    create_task("sap", sap_task, 0, nullptr, 16384, 10);
    create_task("rtcp", rtp_groups::hear_reports, 0, nullptr, 8192, 10);
    rtp_groups::add_picture_page();
}
