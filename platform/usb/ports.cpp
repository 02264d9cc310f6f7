// Where the machine file's devices are.
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "platform/usb/exported.h"
#include "platform/usb/wire.h"

#include <cerrno>
#include <memory>
#include <string>

#include <fcntl.h>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace usbport {

namespace {

// "SERVER BUS-ID" or "SERVER:PORT BUS-ID".
struct socket_place {
    std::string server, port, bus_id;
};

// A value without a blank, such as the default "none", gives an empty bus_id, which is_wired() and
// connect() both take for an empty port.
socket_place place_of(int port) {
    const std::string text = machine::text("usb.port" + std::to_string(port), "none");
    const auto blank = text.find(' ');
    if (blank == text.npos) return {};
    const std::string server = text.substr(0, blank);
    // The last colon splits the server: "host:3241 1-2" gives "host", "3241" and "1-2". Without
    // one, substr(0, npos) keeps the whole text and the usual port is filled in.
    const auto colon = server.rfind(':');
    return {.server = server.substr(0, colon),
            .port = colon == server.npos ? std::to_string(usual_port) : server.substr(colon + 1),
            .bus_id = text.substr(text.find_last_of(' ') + 1)};
}

// -1 when nobody takes the call.
int call(const addrinfo &address) {
    constexpr int patience_ms = 3000;
    // Non-blocking, so that connect() returns at once and poll() can limit the wait to
    // patience_ms.
    const int socket = ::socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) return -1;
    pollfd connected{socket, POLLOUT, 0};
    int error = 0;
    socklen_t size = sizeof error;
    const bool is_refused =
        ::connect(socket, address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS;
    // Being writable only says that the attempt is over; SO_ERROR tells whether it succeeded.
    // Clearing the flags then makes the socket blocking again for import_device().
    if (!is_refused && poll(&connected, 1, patience_ms) == 1 &&
        getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0 &&
        fcntl(socket, F_SETFL, 0) == 0)
        return socket;
    close(socket);
    return -1;
}

int call(const socket_place &place) {
    const kernel::outside_kernel waiting;
    const addrinfo wanted{.ai_flags = 0,
                          .ai_family = AF_UNSPEC,
                          .ai_socktype = SOCK_STREAM,
                          .ai_protocol = 0,
                          .ai_addrlen = 0,
                          .ai_addr = nullptr,
                          .ai_canonname = nullptr,
                          .ai_next = nullptr};
    addrinfo *found = nullptr;
    if (getaddrinfo(place.server.c_str(), place.port.c_str(), &wanted, &found) != 0) return -1;
    // Owns the list from here on, so that each return below frees it.
    const std::unique_ptr<addrinfo, void (*)(addrinfo *)> addresses(found, freeaddrinfo);
    // The addresses are tried one after another, and each may use up the full patience_ms before
    // the next has its turn.
    for (const addrinfo *each = found; each != nullptr; each = each->ai_next)
        if (const int socket = call(*each); socket >= 0) return socket;
    return -1;
}

} // namespace

bool is_wired(int port) {
    return !place_of(port).bus_id.empty();
}

std::unique_ptr<device> connect(int port) {
    const socket_place place = place_of(port);
    // An empty port never reaches the network. A connected socket is passed on to import_device()
    // and not closed here.
    const int socket = place.bus_id.empty() ? -1 : call(place);
    return socket >= 0 ? import_device(socket, place.bus_id) : nullptr;
}

} // namespace usbport
