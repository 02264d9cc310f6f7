// What receivers of the cameras' groups report: "rtcp" listens on each group's control port and
// logs it. Nothing is joined while no camera is sent.
#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "streams/rtp/groups.h"

#include <array>
#include <cerrno>
#include <map>

namespace {

class listener {
  public:
    listener(int camera, const rtp_group &group) : group_(group) {
        const std::string name = str_printf("udp/%d/%d.%d.%d.%d", group.port + 1, group.address[0],
                                            group.address[1], group.address[2], group.address[3]);
        socket_ = udp_mcast_open(name.c_str(), posix::RDONLY);
        if (socket_ < 0)
            log_printf(LOG_DEBUG, "MULTICAST: rtcp_task %d, udp_mcast_open %s failed, errno %d\n",
                       camera, name.c_str(), os_error());
    }
    ~listener() {
        if (socket_ >= 0) udp_close(socket_);
    }
    listener(const listener &) = delete;
    listener &operator=(const listener &) = delete;

    // Without a network nothing can be joined; later it may go.
    bool is_worn_out() const {
        constexpr std::uint32_t minute = 60'000;
        return socket_ < 0 && timer_ticks_since(opened_) >= minute;
    }
    const rtp_group &group() const { return group_; }

    // A flood of them isn't worth more than this.
    void hear() const {
        constexpr int most = 20;
        std::array<std::uint8_t, 1500> packet;
        for (int n = 0; n < most && socket_ >= 0; ++n) {
            if (udp_read(socket_, packet.data(), packet.size()) < 2) return;
            tell(packet[1]);
        }
    }

  private:
    static void tell(int type) {
        switch (type) {
        case 200: log_printf(LOG_DEBUG, "MULTICAST: sender report\n"); break;
        case 201: break; // each receiver sends one every few seconds
        case 202: log_printf(LOG_DEBUG, "MULTICAST: source description\n"); break;
        case 203: log_printf(LOG_DEBUG, "MULTICAST: bye\n"); break;
        case 204: log_printf(LOG_DEBUG, "MULTICAST: application specific\n"); break;
        default: log_printf(LOG_DEBUG, "MULTICAST: unknown type %d\n", type); break;
        }
    }

    rtp_group group_;
    int socket_ = -1;
    std::uint32_t opened_ = timer_get_ticks();
};

} // namespace

void rtp_groups::hear_reports(std::intptr_t, void *) {
    std::map<int, listener> listeners;
    for (;;) {
        const mask64 sent = sent_cameras();
        for (int camera = 1; camera <= most_cameras; ++camera) {
            const bool is_sent = mask64_test_bit(sent, static_cast<unsigned>(camera - 1));
            const rtp_group group = rtp_group_of(camera);
            const auto own = listeners.find(camera);
            if (own != listeners.end() &&
                (!is_sent || own->second.group() != group || own->second.is_worn_out()))
                listeners.erase(own);
            if (is_sent) listeners.try_emplace(camera, camera, group);
        }
        for (const auto &[camera, one] : listeners) one.hear();
        OS_SLEEP(os_ticks_per_second());
    }
}
