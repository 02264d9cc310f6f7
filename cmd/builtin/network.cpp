// What the console tells about connections and addresses.
#include "cmd/builtin/commands.h"

#include "cmd/filecmd/filecmd.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "net/ping/ping.h"
#include "net/sntp/sntp.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/clock/clock.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <span>
#include <string>

#include <netinet/in.h>
#include <sys/socket.h>

namespace {

constexpr int most_sockets = 2048;

const char *protocol_of(int socket) {
    int type = 0;
    socklen_t length = sizeof type;
    getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &length);
    switch (type) {
    case SOCK_STREAM: return "TCP";
    case SOCK_DGRAM: return "UDP";
    case SOCK_RAW: return "RAW";
    case SOCK_RDM: return "RDM";
    case SOCK_SEQPACKET: return "SEQ";
    default: return "";
    }
}

struct place {
    ip_address address;
    int port;
};

// Nothing for what is no socket, or is bound or connected to nothing.
using address_call = int (*)(int socket, sockaddr *address, socklen_t *length);
std::optional<place> place_of(int socket, address_call call) {
    sockaddr_in found{};
    socklen_t length = sizeof found;
    if (call(socket, reinterpret_cast<sockaddr *>(&found), &length) != 0 ||
        found.sin_family != AF_INET || found.sin_port == 0)
        return {};
    return place{sock_address(found), ntohs(found.sin_port)};
}

} // namespace

void print_ports(std::FILE *output) {
    std::fprintf(output, "\nConnections:\r\n"
                         "socket protocol : my_port ->   remote address : his_port\r\n");
    for (int socket = 0; socket < most_sockets; ++socket) {
        const auto own = place_of(socket, getsockname);
        const auto peer = place_of(socket, getpeername);
        if (own && peer)
            std::fprintf(output, "%6d %8s : %-7d -> %16s : %d\r\n", socket, protocol_of(socket),
                         own->port, ip_text(peer->address).c_str(), peer->port);
    }
    std::fprintf(output, "\nServices:\r\nsocket protocol : my_port\r\n");
    for (int socket = 0; socket < most_sockets; ++socket) {
        const auto own = place_of(socket, getsockname);
        if (own && !place_of(socket, getpeername))
            std::fprintf(output, "%6d %8s : %d\r\n", socket, protocol_of(socket), own->port);
    }
}

void print_sockets(std::FILE *output) {
    int used = 0;
    for (int socket = 0; socket < most_sockets; ++socket) used += *protocol_of(socket) != '\0';
    std::fprintf(output, "Sockets : Available %d, Total %d\r\n", most_sockets - used, most_sockets);
}

int print_interface_address(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("BAD parameters for GETIP %s\r\n", session->line);
        return 0;
    }
    const std::string name = str_lower_copy(words[1]);
    ip_address address{};
    if (net_if_addr_get(name.c_str(), &address) == 0)
        tn_printf("IP address of %s: %s\r\n", name.c_str(), ip_text(address).c_str());
    else
        tn_printf("Error getting IP for interface %s\r\n", name.c_str());
    return 0;
}

// Only connections that are dialled have one.
int print_profile(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("BAD parameters for ACTIVE %s\r\n", session->line);
        return 0;
    }
    const std::string name = str_lower_copy(words[1]);
    std::array<char, 64> profile{};
    if (name.starts_with("com") || name.starts_with("ppp"))
        net_if_device_name_get(name.c_str(), profile.data(), profile.size());
    tn_printf("Active profile for %s: %s\r\n", name.c_str(),
              profile[0] != 0 ? profile.data() : "none");
    return 0;
}

int ping_machine(tn_session *session) {
    constexpr int usual_count = 5;
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Usage: ping <address> <count>\r\n");
        return 0;
    }
    const int count = words.size() > 2 ? std::max(1, std::atoi(words[2].c_str())) : usual_count;
    log_printf(LOG_DEBUG, "TN_CMD: ping_remote %s, %d\n", words[1].c_str(), count);
    ping_host(words[1].c_str(),
              {.count = count, .report = OS_THREAD_STDOUT_GET(), .is_over = tn_interrupted});
    return 0;
}

int trace_route(tn_session *session) {
    const auto words = split_words(session->line);
    traceroute(std::span(words).subspan(1), OS_THREAD_STDOUT_GET(), tn_interrupted);
    return 0;
}

int ask_time_server(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() < 2) {
        tn_printf("Please specify an SNTP server (IP or FQDN)\r\n");
        return 0;
    }
    const char *const server = words[1].c_str();
    const std::optional<double> ahead = sntp_time(server);
    if (!ahead) {
        tn_printf("Failed to obtain time from SNTP server\r\n");
        return 0;
    }
    if (words.size() > 2) clock_note_source();
    if (std::abs(*ahead) < 0.005) { // it would be shown as 0.00
        tn_printf("Clock correct (using server %s)\r\n", server);
        return 0;
    }
    tn_printf("Clock error %.2f\r\n", *ahead);
    const auto seconds = std::lround(*ahead);
    if (words.size() < 3 || seconds == 0) return 0;
    log_printf(LOG_DEBUG, "TN_CMD: SNTP moves the clock by %ld seconds\n", seconds);
    clock_move(*ahead);
    tn_printf("Clock adjusted by %ld seconds (using SNTP server %s)\r\n", seconds, server);
    return 0;
}
