#include "transfer/telnetdev/telnetdev.h"

#include "board/eeprom/eeprom.h"
#include "net/hosts/hosts.h"
#include "net/modem/modem.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// Every connection task of the unit may have one, and scripts a few more.
constexpr std::size_t most_links = 300;
constexpr std::size_t longest_name = 50;
constexpr int default_port = 23;
constexpr int slow_peer_ms = 30'000;

struct connection_link {
    int socket = -1;
    int count = 0;
    bool own = false;    // connected here, so closed here
    std::string profile; // that was dialled for it
};
std::mutex changing; // guards the links
std::array<connection_link, most_links> links;

bool add_link(int socket, bool own, const std::string &profile) {
    const std::lock_guard hold(changing);
    connection_link *unused = nullptr;
    for (connection_link &each : links) {
        if (each.count > 0 && each.socket == socket) {
            ++each.count;
            return true;
        }
        if (each.count == 0 && unused == nullptr) unused = &each;
    }
    if (unused == nullptr) return false;
    *unused = {socket, 1, own, profile};
    return true;
}

void cut(std::string &name, const char *what) {
    if (name.size() <= longest_name) return;
    name.resize(longest_name);
    log_printf(LOG_DEBUG, "TN_DRV: Warning - had to truncate %s (%s)\n", what, name.c_str());
}

int connect_to(const std::string &host, int port) {
    const auto address = net_look_up("TN_DRV", host);
    if (!address) return -1;
    const sockaddr_in place = sock_place(*address, port > 0 ? port : default_port);
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "TN_DRV: Couldn't create a socket (%d/%s)\n", errno,
                   std::strerror(errno));
        return -1;
    }
    // Linux would try for more than two minutes. It limits a connection's beginning by this, too.
    const timeval patience{.tv_sec = 75, .tv_usec = 0}, unlimited{};
    setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    kernel::outside_kernel connecting;
    if (connect(socket, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0) {
        setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &unlimited, sizeof unlimited);
        return socket;
    }
    log_printf(LOG_DEBUG, "TN_DRV: connection failed to %s (%d/%s)\n", host.c_str(), errno,
               std::strerror(errno));
    ::close(socket);
    return -1;
}

// What was written still has to pass the telephone line.
void end_call(connection_link &&link) {
    constexpr int patience_seconds = 30;
    shutdown(link.socket, SHUT_WR);
    int waiting = 0;
    for (int tick = 0; tick < patience_seconds * os_ticks_per_second(); tick += 5) {
        if (ioctl(link.socket, SIOCOUTQ, &waiting) != 0 || waiting == 0) break;
        OS_SLEEP(5);
    }
    ::close(link.socket);
    net_ppp_hangup_profile(link.profile);
}

void end_call_later(connection_link link) {
    auto ending = std::make_unique<connection_link>(std::move(link));
    const auto run = [](std::intptr_t, void *argument) {
        end_call(
            std::move(*std::unique_ptr<connection_link>(static_cast<connection_link *>(argument))));
    };
    if (create_task("TN_HANGUP", run, 0, ending.get(), 8192, 10) != nullptr)
        ending.release();
    else
        end_call(std::move(*ending));
}

int no_room() {
    log_printf(LOG_DEBUG, "TN_DRV: No spare slots for new connection\n");
    return -1;
}

// The unit's own number for what the C library reports.
int set_error(int linux_error) {
    os_error() = linux_error == EWOULDBLOCK ? OS_EAGAIN : linux_error;
    return -1;
}

} // namespace

int tn_drv_open(const char *path, int) {
    const char mark = std::strchr(path, '/') != nullptr ? '/' : '\\';
    std::vector<std::string> parts = str_split(path, mark);
    std::erase(parts, "");
    if (parts.size() < 2 || stricmp(parts[0], "TELNET") != 0) {
        log_printf(LOG_DEBUG, "TN_DRV: not Telnet or ARC path\n");
        return -1;
    }
    if (parts.size() == 2 && parts[1].find_first_not_of("0123456789") == std::string::npos) {
        const int socket = std::atoi(parts[1].c_str());
        return add_link(socket, false, "") ? socket : no_room();
    }
    int port = default_port;
    if (parts.size() > 2 && stricmp(parts[1], "arc") == 0) {
        parts.erase(parts.begin() + 1);
        port = eeprom_boot.arc_port;
    }
    std::string &host = parts[1];
    std::string profile = parts.size() > 2 ? parts[2] : "ETHER";
    if (parts.size() > 3) port = std::atoi(parts[3].c_str());
    cut(host, "host");
    cut(profile, "profilename");
    log_printf(LOG_DEBUG, "TN_DRV: make Telnet connection to %s, using %s, port%d\n", host.c_str(),
               profile.c_str(), port);
    if (strnicmp(profile, "ETHER", 5) == 0) profile.clear();
    if (!profile.empty() && net_ppp_dialout(profile) != 0) {
        log_printf(LOG_DEBUG, "TN_DRV: Dialout (%s) failed\n", profile.c_str());
        return -1;
    }
    const int socket = connect_to(host, port);
    if (socket >= 0 && add_link(socket, true, profile)) return socket;
    if (socket >= 0) {
        ::close(socket);
        no_room();
    }
    if (!profile.empty()) net_ppp_hangup_profile(profile);
    return -1;
}

int tn_drv_close(int socket) {
    connection_link ended;
    {
        const std::lock_guard hold(changing);
        for (connection_link &each : links) {
            if (each.count == 0 || each.socket != socket) continue;
            if (--each.count == 0) ended = std::exchange(each, {});
            break;
        }
    }
    if (!ended.profile.empty())
        end_call_later(std::move(ended));
    else if (ended.own)
        ::close(socket);
    return 0;
}

int tn_drv_read(int socket, void *buffer, std::size_t length) {
    sock_await_input(socket);
    kernel::outside_kernel waiting;
    const ssize_t count = recv(socket, buffer, length, 0);
    if (count == 0 && length > 0) os_error() = OS_EPIPE;
    if (count >= 0) return static_cast<int>(count);
    if (errno != EWOULDBLOCK)
        log_printf(LOG_DEBUG, "TN_DRV: read returned %zx (errno=%d/%s)\n", count, errno,
                   std::strerror(errno));
    return set_error(errno);
}

// Consoles read without waiting, but what they print must arrive: a peer gets some time to take it.
// One that doesn't is cut off, or the next line would wait for it again.
int tn_drv_write(int socket, const void *buffer, std::size_t length) {
    kernel::outside_kernel waiting;
    for (;;) {
        const ssize_t count = send(socket, buffer, length, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count >= 0) return static_cast<int>(count);
        pollfd room{socket, POLLOUT, 0};
        if (errno != EWOULDBLOCK) return set_error(errno);
        if (poll(&room, 1, slow_peer_ms) > 0) continue;
        shutdown(socket, SHUT_RDWR);
        return set_error(EPIPE);
    }
}

int tn_drv_ioctl(int socket, std::uint32_t request, void *argument) {
    if (request != 1 || argument == nullptr) return -1;
    *static_cast<int *>(argument) = socket;
    return 0;
}
