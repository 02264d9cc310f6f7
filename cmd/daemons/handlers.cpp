#include "cmd/daemons/handlers.h"

#include "cmd/console/console.h"
#include "fs/posix/posix.h"
#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/telnet/telnet.h"
#include "platform/kernel/kernel.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/notify/notify.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace {

// How soon a stream notices that its reader has gone.
constexpr int look_ms = 250;

// "192.168.0.9"; "unknown" when the peer has gone already.
std::string peer_address(int socket) {
    ip_address peer{};
    return sock_getpeername(socket, &peer) == 0 ? ip_text(peer) : "unknown";
}

// What the reader of a log sends means nothing. False when it has gone.
bool drain(int socket) {
    std::array<char, 256> ignored{};
    ssize_t count = 0;
    do {
        count = recv(socket, ignored.data(), ignored.size(), MSG_DONTWAIT);
    } while (count > 0);
    return count < 0 && errno == EWOULDBLOCK;
}

bool send_all(int socket, const char *data, std::size_t length) {
    kernel::outside_kernel waiting;
    while (length > 0) {
        const ssize_t count = send(socket, data, length, MSG_NOSIGNAL);
        if (count <= 0) return false;
        data += count;
        length -= static_cast<std::size_t>(count);
    }
    return true;
}

void wait_for_peer(int socket, int ms) {
    kernel::outside_kernel waiting;
    pollfd input{socket, POLLIN, 0};
    poll(&input, 1, ms);
}

} // namespace

void telnet_server(int socket, const daemon_entry &) {
    const int yes = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
    std::FILE *const input = OS_THREAD_STDIN_GET();
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    const auto session = std::make_unique<console_session>();
    if (t_server_open_streams(socket, &session->telnet) != 0) {
        log_printf(LOG_DEBUG, "T_SERVER: Error starting telnet session\n");
        return;
    }
    log_printf(LOG_DEBUG, "DAEMON: Telnet server on socket %d\n", socket);
    session->socket = socket;
    strncpy_term(session->peer, peer_address(socket));
    session->local_peer = std::string_view(session->peer) == "127.0.0.1";
    process_telnet_requests(*session);
    t_server_close_streams();
    OS_THREAD_STDIN_SET(input);
    OS_THREAD_STDOUT_SET(output);
}

void debug_server(int socket, const daemon_entry &) {
    log_printf(LOG_DEBUG, "DAEMON: launching debug server\n");
    log_reader *reader = logger_attach(LOG_ERROR | LOG_DEBUG);
    if (reader == nullptr) {
        log_printf(LOG_DEBUG, "DAEMON: Error attaching to the logger\n");
        return;
    }
    std::array<char, 1024> text{};
    while (drain(socket)) {
        const int count = logger_try_read(reader, text.data(), text.size());
        if (count <= 0)
            wait_for_peer(socket, look_ms);
        else if (!send_all(socket, text.data(), static_cast<std::size_t>(count)))
            break;
    }
    logger_detach(reader);
    log_printf(LOG_DEBUG, "DAEMON: ending debug server\n");
}

void notify_server(int socket, const daemon_entry &) {
    log_printf(LOG_DEBUG, "DAEMON: launching notification server\n");
    const auto write = [](void *handle, const char *text, std::size_t length) {
        const int peer = static_cast<int>(reinterpret_cast<std::intptr_t>(handle));
        return send_all(peer, text, length) ? static_cast<int>(length) : -1;
    };
    void *const handle = reinterpret_cast<void *>(static_cast<std::intptr_t>(socket));
    const int stream = sv_notify_attach((peer_address(socket) + ":5202").c_str(), handle, write);
    if (stream >= 0) {
        while (drain(socket)) wait_for_peer(socket, look_ms);
        log_printf(LOG_DEBUG, "DAEMON: Detaching notification server\n");
        shutdown(socket, SHUT_RDWR); // the stream's thread may be waiting for the peer to read
        sv_notify_detach(stream);
    }
    log_printf(LOG_DEBUG, "DAEMON: ending notification server\n");
}

// ---------------------------------------------------------------- another unit's log

namespace {

// Empty for a camera that isn't an IP camera. Those are counted from 1, elements from 0.
std::string ip_camera_host(int camera) {
    const std::string name = "ip_cam_url[" + std::to_string(camera - 1) + "]";
    std::array<char, 32> host{};
    if (camera < 1 || find_sysvar("ip_cam_url") == nullptr ||
        sv_sysvar_value(name.c_str(), host.data(), host.size()) != 0)
        return {};
    return host.data();
}

int remote_debug(tn_session *session) {
    std::array<char, 32> host{};
    int camera = 0;
    const int words = std::sscanf(session->line, "%*s %31s %d", host.data(), &camera);
    if (words == 2 && std::string_view(host.data()) == "-c")
        if (const std::string found = ip_camera_host(camera); !found.empty())
            strncpy_term(host, found);
    if (words < 1) {
        tn_printf("Usage: \r\n"
                  "    remote_dbg <IP or name>\r\n"
                  "    remote_dbg -c camera number\r\n"
                  "<Ctrl>d to exit\r\n");
        return 0;
    }
    tn_printf("Report debug from %s\r\n", host.data());
    std::fflush(OS_THREAD_STDOUT_GET());
    // An unknown name fails where the path is opened.
    const auto address = net_look_up("REMOTE_DBG", host.data());
    const int port = address ? sock_port_at(*address, 5201) : 5201;
    const std::string path =
        "/tool/telnet/" + std::string(host.data()) + "/ether/" + std::to_string(port);
    const int log = posix::open(path.c_str(), posix::RDWR);
    int socket = -1;
    if (log < 0 || posix::ioctl(log, 1, &socket) != 0) {
        tn_printf("Failed to open connection to %s\r\n", path.c_str());
        return 0;
    }
    fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
    constexpr std::size_t longest = 255;
    std::string line;
    for (int key = 0; key != 4 && key != tn_gone; key = tn_getc()) {
        std::array<char, 256> text{};
        const int count = posix::read(log, text.data(), text.size());
        if (count == 0) break;
        if (count < 0) {
            wait_for_peer(socket, look_ms);
            continue;
        }
        line.append(text.data(), static_cast<std::size_t>(count));
        for (std::size_t end = 0; (end = std::min(line.find('\n'), longest - 1)) < line.size();) {
            tn_printf("%s: %.*s", host.data(), static_cast<int>(end + 1), line.c_str());
            line.erase(0, end + 1);
        }
        std::fflush(OS_THREAD_STDOUT_GET());
    }
    posix::close(log);
    return 0;
}

} // namespace

void remote_debug_init() {
    tn_cmd_add("REMOTE_DBG", remote_debug, "Display debug from remote server\r\n");
}
