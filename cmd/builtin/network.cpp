// What the console tells about connections and addresses.
#include "cmd/builtin/commands.h"

#include "cmd/filecmd/filecmd.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <optional>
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
    if (words.size() < 2)
        tn_printf("BAD parameters for ACTIVE %s\r\n", session->line);
    else
        tn_printf("Active profile for %s: none\r\n", str_lower_copy(words[1]).c_str());
    return 0;
}
