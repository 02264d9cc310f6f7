// The ways to open an endpoint.
#include "board/hwconfig/hwconfig.h"
#include "fs/posix/posix.h"
#include "net/hosts/hosts.h"
#include "net/udp/endpoints.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include <netdb.h>
#include <sys/socket.h>

using namespace udp;

namespace {

constexpr int highest_port = 65535;
constexpr int first_free_port = 1024;

bool is_multicast(const ip_address &host) {
    return host[0] >> 4 == 0xe;
}

struct plan {
    const char *who; // as messages name the call
    std::optional<ip_address> host;
    int local_port = -1; // -1: it only sends
    int remote_port = 0;
    bool connects = false;
    bool shares_port = false;
    bool waits = false;
};

bool option(const plan &wanted, int socket, int level, int name, const char *text,
            const auto &value) {
    if (setsockopt(socket, level, name, &value, sizeof value) == 0) return true;
    log_printf(LOG_DEBUG, "%s: setsockopt %s (errno=%d/%s)\n", wanted.who, text, errno,
               std::strerror(errno));
    return false;
}

// Who receives from a group hears what is sent to the group, not what else comes to the port.
bool receive_on(const plan &wanted, int socket) {
    const bool joins = wanted.host && is_multicast(*wanted.host);
    if (wanted.shares_port) option(wanted, socket, SOL_SOCKET, SO_REUSEPORT, "SO_REUSEPORT", 1);
    const int offset =
        wanted.local_port > 0 && wanted.local_port < first_free_port ? hw_port_offset() : 0;
    const sockaddr_in own =
        sock_place(joins ? *wanted.host : ip_address{}, wanted.local_port + offset);
    if (wanted.local_port + offset > highest_port ||
        bind(socket, reinterpret_cast<const sockaddr *>(&own), sizeof own) != 0) {
        log_printf(LOG_DEBUG, "%s: Bind failed (errno=%d/%s)\n", wanted.who, errno,
                   std::strerror(errno));
        return false;
    }
    // Without a network it's for later.
    return !joins || option(wanted, socket, IPPROTO_IP, IP_ADD_MEMBERSHIP, "IP_ADD_MEMBERSHIP",
                            ip_mreq{own.sin_addr, {}});
}

bool connect_to(const plan &wanted, int socket, const sockaddr_in &peer) {
    if (connect(socket, reinterpret_cast<const sockaddr *>(&peer), sizeof peer) == 0) return true;
    log_printf(LOG_DEBUG, "%s: Connect failed (errno=%d/%s)\n", wanted.who, errno,
               std::strerror(errno));
    return false;
}

int open_endpoint(const plan &wanted) {
    const int type = SOCK_DGRAM | SOCK_CLOEXEC | (wanted.waits ? 0 : SOCK_NONBLOCK);
    const int socket = ::socket(AF_INET, type, 0);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "UDP_DRV: %s, failed NU_Socket (errno=%d/%s)\n", wanted.who, errno,
                   std::strerror(errno));
        return fail(errno);
    }
    const endpoint_ptr made = std::make_shared<endpoint>(socket);
    const ip_address host = wanted.host.value_or(ip_address{});
    const sockaddr_in peer = sock_place(host, wanted.remote_port);
    made->set_peer(peer);
    const bool has_one_peer = wanted.connects && !is_multicast(host);
    made->service_port = has_one_peer ? 0 : std::max(wanted.local_port, 0);
    option(wanted, socket, SOL_SOCKET, SO_BROADCAST, "SO_BROADCAST", 1);
    if (wanted.local_port >= 0 && !receive_on(wanted, socket)) return fail(errno);
    if (has_one_peer && !connect_to(wanted, socket, peer)) return fail(errno);
    if (!add(made)) return fail(OS_EMFILE);
    log_printf(LOG_DEBUG, "UDP_DRV: %s, socket %d, port_no=%d, ip = %d.%d.%d.%d\n", wanted.who,
               socket, wanted.host ? wanted.remote_port : wanted.local_port, host[0], host[1],
               host[2], host[3]);
    return socket;
}

// ---------------------------------------------------------------- names

// What follows the device's name, which may be written "\udp\", too; it begins with a digit.
std::optional<std::string> target_of(const char *who, std::string name) {
    constexpr std::string_view backwards = "\\udp";
    if (name.starts_with(backwards)) {
        name.erase(0, 1);
        std::ranges::replace(name, '\\', '/');
    }
    constexpr std::string_view device = "UDP/";
    if (strnicmp(name, device, device.size()) == 0 && name.size() > device.size() &&
        str_is_digits(name.substr(device.size(), 1)))
        return name.substr(device.size());
    log_printf(LOG_DEBUG, "%s: Badly formatted %s\n", who, name.c_str());
    os_error() = OS_EINVAL;
    return std::nullopt;
}

std::optional<ip_address> resolve(const char *who, const std::string &host) {
    ip_address address{};
    const int error = net_resolve(host.c_str(), &address);
    if (error == 0) return address;
    if (error == EAI_NONAME)
        log_printf(LOG_DEBUG, "UDP_DRV %s: Name %s not known\r\n", who, host.c_str());
    else
        log_printf(LOG_DEBUG, "UDP_DRV %s: getaddrinfo(%s) failed (%s)\r\n", who, host.c_str(),
                   gai_strerror(error));
    os_error() = OS_ENOENT;
    return std::nullopt;
}

struct port_and_host {
    int port = 0;
    std::optional<ip_address> host;
};

// "5000" or "5000/10.0.0.9". None when the host isn't known: who wants to send to it shall not
// receive in its place.
std::optional<port_and_host> parse(const char *who, const char *name) {
    const auto target = target_of(who, name);
    if (!target) return std::nullopt;
    const std::size_t slash = std::min(target->find('/'), target->size());
    port_and_host found;
    found.port = std::atoi(target->substr(0, std::min<std::size_t>(slash, 6)).c_str());
    if (found.port > highest_port) {
        log_printf(LOG_DEBUG, "%s: Badly formatted %s\n", who, name);
        os_error() = OS_EINVAL;
        return std::nullopt;
    }
    const std::string host = target->substr(std::min(slash + 1, target->size()));
    if (!host.empty() && !(found.host = resolve(who, host.substr(0, host.find('/')))))
        return std::nullopt;
    return found;
}

bool writes(int flags) {
    return (flags & posix::WRONLY) != 0;
}

} // namespace

int udp_open(const char *name, int) {
    const auto wanted = parse("udp_open", name);
    if (!wanted) return -1;
    const bool sends = wanted->host.has_value();
    return open_endpoint({.who = "udp_open",
                          .host = wanted->host,
                          .local_port = sends ? -1 : wanted->port,
                          .remote_port = sends ? wanted->port : 0,
                          .waits = !sends});
}

int udp_connected_open(const char *name, int local_port, int remote_port, int flags) {
    constexpr const char *who = "udp_connected_open";
    const auto target = target_of(who, name);
    if (!target) return -1;
    const auto host = resolve(who, *target);
    if (!host) return -1;
    return open_endpoint({.who = who,
                          .host = host,
                          .local_port = writes(flags) ? -1 : local_port,
                          .remote_port = remote_port,
                          .connects = !writes(flags),
                          .shares_port = true});
}

int udp_mcast_open(const char *name, int flags) {
    constexpr const char *who = "udp_mcast_open";
    const auto wanted = parse(who, name);
    if (!wanted) return -1;
    return open_endpoint({.who = who,
                          .host = wanted->host,
                          .local_port = writes(flags) ? -1 : wanted->port,
                          .remote_port = wanted->port,
                          .shares_port = true});
}
