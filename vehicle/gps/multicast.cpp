// Sentences from the network, as those of a unit that has a receiver.
#include "vehicle/gps/internal.h"

#include "fs/posix/posix.h"
#include "net/ipv4/ipv4.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <atomic>
#include <utility>
#include <vector>

namespace gps {

namespace {

std::atomic<bool> has_changed{false};
kernel::semaphore changed{0};

// Anybody in the network can send here, and what arrives tells the place, and the time.
class sender_check {
  public:
    explicit sender_check(const std::string &address)
        : wanted_(ip_parse(address).value_or(ip_none)) {}

    bool admits(int socket) {
        constexpr std::uint8_t first_group = 224;
        constexpr std::uint8_t everybody = 255;
        if (wanted_.front() >= first_group || wanted_.back() == everybody) return true;
        std::uint32_t number = 0;
        udp_ioctl(socket, UDP_GET_ADDRESS, &number);
        ip_address sender{};
        bytes::store_be32(sender.data(), number);
        if (sender == wanted_) return true;
        if (!std::exchange(has_told_, true))
            log_printf(LOG_DEBUG,
                       "GPS_DRV: sentences from %s don't count, gps_mcast_ip_address is %s\n",
                       ip_text(sender).c_str(), ip_text(wanted_).c_str());
        return false;
    }

  private:
    const ip_address wanted_;
    bool has_told_ = false;
};

// All that has come: some receivers send ten sentences a second. False when the network fails.
bool pass_on(int socket, int pipe, std::vector<char> &datagram, sender_check &check) {
    while (!has_changed) { // a flood can be switched off
        const int count = udp_read(socket, datagram.data(), datagram.size());
        if (count > 0) {
            if (check.admits(socket))
                posix::write(pipe, datagram.data(), static_cast<std::size_t>(count));
            continue;
        }
        if (count == 0 || os_error() == OS_EAGAIN) return true;
        log_printf(LOG_DEBUG, "GPS_DRV: read returns %d\n", os_error());
        return false;
    }
    return true;
}

void serve(const std::string &address, int pipe) {
    constexpr int pause_ms = 10'000; // a bus may be without a network for days
    const std::string path =
        str_printf("udp/%d/%s", static_cast<int>(settings.mcast_port), address.c_str());
    log_printf(LOG_DEBUG, "GPS_DRV: gps_multicast_task, opening %s\n", path.c_str());
    const int socket = udp_mcast_open(path.c_str(), posix::RDONLY);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "GPS_DRV: Failed to open %s for reading\n", path.c_str());
        changed.wait(pause_ms);
        return;
    }
    int ttl = std::max<int>(settings.mcast_ttl, 1);
    udp_ioctl(socket, UDP_SET_MULTICAST_TTL, &ttl);
    std::vector<char> datagram(16384); // the pipe refuses more than twice as much, and logs it
    sender_check check(address);
    bool works = true;
    while (works && !has_changed) {
        int patience = 1; // a second, after which settings may be others
        udp_ioctl(socket, UDP_WAIT_READABLE, &patience);
        works = pass_on(socket, pipe, datagram, check);
    }
    udp_close(socket);
}

} // namespace

void multicast_changed(const sv_change &) {
    log_printf(LOG_DEBUG, "GPS_DRV: Multicast configuration changed\n");
    has_changed = true;
    changed.post();
}

void gps_multicast_task(std::intptr_t, void *path) {
    log_printf(LOG_DEBUG, "GPS_DRV: gps_multicast_task, starting\n");
    const int pipe = posix::open(static_cast<const char *>(path), posix::WRONLY);
    if (pipe < 0) {
        log_printf(LOG_DEBUG, "GPS_DRV: Failed to open %s for writing\n",
                   static_cast<const char *>(path));
        return;
    }
    for (;;) {
        has_changed = false;
        const std::string address = multicast_address();
        if (address.empty() || settings.mcast_port <= 0)
            changed.wait();
        else
            serve(address, pipe);
    }
}

} // namespace gps
