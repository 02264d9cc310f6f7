// Who logged in, or tried to: told to whoever reads the connections, the security log, syslog, and
// for guests a file of their own.
#include "web/activity/activity.h"

#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "net/ipv4/ipv4.h"
#include "net/sockets/sockets.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "web/seclog/seclog.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <string>

#include <netinet/in.h>
#include <sys/socket.h>

namespace {

enum connection_log : std::uint32_t { LOG_GUESTS = 2, LOG_LOGINS = 8 }; // of "log_connections"
enum syslog_priority : int { LOGIN_FAILED = 92, LOGIN_DONE = 94 };
constexpr std::uint64_t longest_guest_file = 102400;

const auto no_syslog = [](int, const char *) {};
std::atomic<void (*)(int priority, const char *text)> syslog{no_syslog};

// What somebody typed must not look like lines of a log.
std::string one_line(const char *typed) {
    std::string text = typed;
    std::ranges::replace_if(
        text, [](char c) { return (c >= 0 && c < ' ') || c == 127; }, ' ');
    return text;
}

struct login_place {
    std::string interface = "Serial";
    std::string address; // "Foreign IP 10.0.0.1", empty for a serial line
    std::string sockets; // "Socket no 5, myport 23, hisport 40000"

    explicit login_place(int socket) {
        if (socket == -1) return;
        const int own_port = sock_service_port(socket);
        interface = own_port == 21   ? "FTP"
                    : own_port == 22 ? "SSH"
                    : own_port == 23 ? "Telnet"
                                     : str_printf("(Socket %d)", own_port);
        sockaddr_in peer{};
        socklen_t length = sizeof peer;
        int peer_port = -1;
        if (getpeername(socket, reinterpret_cast<sockaddr *>(&peer), &length) == 0)
            peer_port = ntohs(peer.sin_port);
        ip_address foreign{};
        sock_getpeername(socket, &foreign);
        address = "Foreign IP " + ip_text(foreign);
        sockets = str_printf("Socket no %d, myport %d, hisport %d", socket, own_port, peer_port);
    }
    std::string lines() const { return address.empty() ? "" : address + "\r\n" + sockets + "\r\n"; }
};

void append(const char *path, const char *mode, const std::string &text) {
    std::FILE *file = posix::fopen(path, mode);
    if (file == nullptr) {
        log_printf(LOG_DEBUG, "USERACC: Couldn't open %s\n", path);
        return;
    }
    std::fwrite(text.data(), 1, text.size(), file);
    std::fclose(file);
}

void tell(const login_place &place, const std::string &text, bool accepted) {
    if (!accepted) {
        sec_log_printf("%s", text.c_str());
        if (!place.address.empty())
            sec_log_printf("%s, %s", place.address.c_str(), place.sockets.c_str());
    }
    const std::string where = place.address.empty() ? "" : ", " + place.address;
    syslog.load()(accepted ? LOGIN_DONE : LOGIN_FAILED, (text + where).c_str());
}

void log_guest(const login_place &place, const std::string &identity, bool accepted) {
    const std::string what =
        place.interface + (accepted ? " User login access by <anonymous>"
                                    : " Login attempt by <anonymous>/<" + identity + ">");
    tell(place, what, accepted);
    if ((safe_config.log_connections & LOG_GUESTS) == 0) return;
    const std::string folder = "/" + std::string(eeprom_boot.logdrive) + "/logs/";
    const std::string path = folder + "access.txt";
    posix::stat_record status;
    if (posix::stat(path.c_str(), &status) == 0 && status.size > longest_guest_file) {
        posix::unlink((folder + "access_bak.txt").c_str());
        posix::rename(path.c_str(), (folder + "access_bak.txt").c_str());
    }
    const std::int32_t offset = sys_utc_offset();
    const std::string date = time_text(local_time_now(offset), "%a %b %e %H:%M:%S %Y");
    const std::string who = accepted ? "/<" + identity + ">" : "";
    append(path.c_str(), "a",
           what + who + " @ " + date + " " + utc_offset_text(offset) + "\r\n" + place.lines() +
               "\n");
}

} // namespace

void login_log_set_syslog(void (*send)(int priority, const char *text)) {
    syslog = send != nullptr ? send : no_syslog;
}

void useracc_log_login(const char *user, const char *identity, int socket, bool accepted) {
    const login_place place(socket);
    if (identity != nullptr) return log_guest(place, one_line(identity), accepted);
    const std::string name = one_line(user);
    const std::string text = accepted ? place.interface + " User [" + name + "] logged in"
                                      : place.interface + " FAILED LOGIN User: [" + name + "]";
    tell(place, text, accepted);
    if ((safe_config.log_connections & LOG_LOGINS) != 0)
        append("/tool/pipe/connect", "w", text + "\r\n" + place.lines());
}
