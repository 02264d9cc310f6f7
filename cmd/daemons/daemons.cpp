#include "cmd/daemons/daemons.h"

#include "board/hwconfig/hwconfig.h"
#include "cmd/daemons/connections.h"
#include "cmd/daemons/handlers.h"
#include "cmd/datacapture/datacapture.h"
#include "cmd/services/services.h"
#include "cmd/ssh/ssh.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "net/firewall/firewall.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "sysvars/forms/forms.h"
#include "sysvars/registry/sysvars.h"
#include "web/https/https.h"
#include "web/server/server.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::size_t most_daemons = 51;
constexpr std::size_t most_blocked = 25;
constexpr int listener_priority = 10;
// Linux turns away what doesn't fit, and a peer tries again only after a second.
constexpr int least_backlog = 128;

sv_word secondary_web_port{0};
char blocked_services[128];

// A service without a handler isn't built into this unit.
std::vector<daemon_entry> built_in_daemons() {
    constexpr std::size_t small_stack = 16 * 1024;
    constexpr std::size_t large_stack = 128 * 1024;
    struct row {
        const char *name;
        int port;
        daemon_handler handler;
        std::size_t stack_size;
        bool reuses_threads = false;
    };
    const row rows[] = {
        {"debug", 5201, debug_server, small_stack},
        {"telnet", 23, telnet_server, large_stack},
        {"sshd", 22, ssh_server, large_stack},
        {"www", 80, www_server, large_stack, true},
        {"https", 443, https_is_ready() ? https_server : nullptr, large_stack, true},
        {"notify_srv", 5202, notify_server, small_stack},
        {"rtsp", 554, cmd_calls.rtsp_server, large_stack},
        {"ftp", 21, cmd_calls.ftp_server, large_stack},
    };
    std::vector<daemon_entry> entries;
    for (const row &each : rows) {
        entries.emplace_back();
        entries.back().name = each.name;
        entries.back().port = each.port;
        entries.back().handler = each.handler;
        entries.back().stack_size = each.stack_size;
        entries.back().reuses_threads = each.reuses_threads;
    }
    return entries;
}

// ---------------------------------------------------------------- a listener

// Equipment that was switched off says no goodbye. And who did may read on: only when his system
// has forgotten the connection, mostly after 60 seconds, does it say so. Connections inherit this
// from their listener.
void notice_dead_peers(int listener) {
    const int yes = 1;
    const int idle_seconds = 70;
    setsockopt(listener, SOL_SOCKET, SO_KEEPALIVE, &yes, sizeof yes);
    setsockopt(listener, IPPROTO_TCP, TCP_KEEPIDLE, &idle_seconds, sizeof idle_seconds);
}

// The listening socket, or -1 with errno.
int listen_on(int port, int backlog) {
    log_printf(LOG_DEBUG, "DAEMON: Creating server daemon socket on port %d\n", port);
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "DAEMON: Failed to create server socket for port %d\n", port);
        return -1;
    }
    const int yes = 1;
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    notice_dead_peers(socket);
    sockaddr_in own{};
    own.sin_family = AF_INET;
    own.sin_port = htons(static_cast<std::uint16_t>(port));
    own.sin_addr.s_addr = INADDR_ANY;
    const char *failed = nullptr;
    if (bind(socket, reinterpret_cast<sockaddr *>(&own), sizeof own) != 0)
        failed = "bind";
    else if (listen(socket, backlog) != 0)
        failed = "listen on";
    if (failed == nullptr) return socket;
    const int error = errno;
    log_printf(LOG_ERROR, "DAEMON: Failed to %s server socket for port %d (%d/%s)\n", failed, port,
               error, std::strerror(error));
    close(socket);
    errno = error;
    return -1;
}

// A restarted unit may only wait for its own old connections, so it tries soon at first. By the
// second time the unit is up, and this is the last thing that somebody at the terminal reads.
int listen_with_patience(const std::string &name, int port, int backlog) {
    constexpr int quick_tries = 5;
    constexpr int minute = 60;
    for (int tries = 1;; ++tries) {
        const int socket = listen_on(port, backlog);
        if (socket >= 0) return socket;
        if (errno == EADDRINUSE)
            log_printf(LOG_DEBUG,
                       "DAEMON: another program has port %d: %s waits for it and tries again %s\n",
                       port, name.c_str(), tries < quick_tries ? "soon" : "every minute");
        OS_SLEEP((tries < quick_tries ? tries + 2 : minute) * os_ticks_per_second());
    }
}

void listener_task(std::intptr_t, void *argument) {
    const std::unique_ptr<daemon_entry> own(static_cast<daemon_entry *>(argument));
    const auto entry = std::make_shared<const daemon_entry>(std::move(*own));
    // A number beyond the last port would open another one, cut to its 16 bits.
    constexpr int last_port = 65535;
    const int socket = entry->port <= last_port - hw_port_offset()
                           ? listen_with_patience(entry->name, entry->port + hw_port_offset(),
                                                  std::max(entry->backlog, least_backlog))
                           : -1;
    if (socket < 0) {
        log_printf(LOG_ERROR, "DAEMON: %s gives up port %d\n", entry->name.c_str(), entry->port);
        return;
    }
    for (;;) {
        sockaddr_in peer{};
        socklen_t length = sizeof peer;
        int accepted = -1;
        {
            kernel::outside_kernel waiting;
            accepted = accept4(socket, reinterpret_cast<sockaddr *>(&peer), &length, SOCK_CLOEXEC);
        }
        if (accepted >= 0) {
            wait_for_reclaimed_tasks();
            serve_connection(entry, accepted, peer);
            continue;
        }
        log_printf(LOG_DEBUG, "DAEMON: Returned from accept! (errno=%d/%s) Trying again\n", errno,
                   std::strerror(errno));
        OS_SLEEP(os_ticks_per_second());
    }
}

// ---------------------------------------------------------------- start-up

std::string read_ini(const char *path) {
    if (*path != '\0')
        if (std::optional<std::string> text = fs_read_text(path)) return *std::move(text);
    log_printf(LOG_DEBUG, "DAEMON: No config file %s, use built-in daemons\n", path);
    return {};
}

void load_settings() {
    const sv_definition table[] = {
        {"secondary_web_srv", SV_UNSIGNED, &secondary_web_port, 4, 1, nullptr,
         "A second port for the web server; 0: none"},
        {"blocked_net_services", SV_STRING, blocked_services, sizeof blocked_services, 1, nullptr,
         "Ports of services that don't start, without the port offset, as 23,5201"},
        {"daemon_max_server_threads", SV_UNSIGNED, &most_connections, 4, 1, nullptr,
         "Connections that are served at the same time; 0: 256"},
    };
    sv_register(SV_NETWORK, table);
    for (const sv_definition &each : table) sv_load_specific(0, each.name);
    log_printf(LOG_DEBUG, "DAEMON: read secondary web server on port %u\n",
               secondary_web_port.load());
}

std::vector<int> blocked_ports() {
    log_printf(LOG_DEBUG, "DAEMON: blocked services %s\n", blocked_services);
    std::vector<int> ports;
    const char *at = blocked_services;
    for (std::size_t piece = 0; piece < most_blocked && at != nullptr; ++piece) {
        const int port = std::atoi(at + std::strspn(at, "\" ")); // some write quotes
        if (port > 0) {
            log_printf(LOG_DEBUG, "DAEMON: blocked service %d\n", port);
            ports.push_back(port);
        }
        at = std::strchr(at, ',');
        if (at != nullptr) ++at;
    }
    log_printf(LOG_DEBUG, "DAEMON %zu network ports blocked\n", ports.size());
    return ports;
}

bool contains(const std::vector<int> &ports, int port) {
    return std::find(ports.begin(), ports.end(), port) != ports.end();
}

// The web server once more, on the port that the installer chose.
void add_secondary_web(std::vector<daemon_entry> &daemons) {
    constexpr std::array reserved{21, 5050};
    const int port = static_cast<int>(secondary_web_port);
    const auto has_port = [&](const daemon_entry &each) { return each.port == port; };
    if (port == 0) return;
    if (daemons.size() >= most_daemons || std::any_of(daemons.begin(), daemons.end(), has_port) ||
        std::find(reserved.begin(), reserved.end(), port) != reserved.end()) {
        log_printf(LOG_DEBUG, "DAEMON: secondary web port %d disabled\n", port);
        secondary_web_port = 0;
        return;
    }
    const auto web = std::find_if(daemons.begin(), daemons.end(),
                                  [](const daemon_entry &each) { return each.name == "www"; });
    daemon_entry second = *web;
    second.name = "ww2";
    second.port = port;
    daemons.push_back(std::move(second));
}

} // namespace

static os_guarded<std::vector<int>> &started_ports() {
    static os_guarded<std::vector<int>> the_ports("daemon ports");
    return the_ports;
}

bool daemon_has_port(int port) {
    return contains(*started_ports().lock(), port);
}

static os_guarded<std::vector<int>> &blocked_at_start() {
    static os_guarded<std::vector<int>> the_ports("blocked ports");
    return the_ports;
}

bool daemon_port_is_blocked(int port) {
    return contains(*blocked_at_start().lock(), port);
}

int daemon_start(const daemon_entry &entry) {
    auto own = std::make_unique<daemon_entry>(entry);
    const std::string name = "DAEMON-" + entry.name.substr(0, 24);
    if (create_task(name.c_str(), listener_task, 0, own.get(), 8192, listener_priority) ==
        nullptr) {
        log_printf(LOG_DEBUG, "DAEMON: failed to create DAEMON %s\n", entry.name.c_str());
        return 2;
    }
    static_cast<void>(own.release()); // the task's own from now on
    started_ports().lock()->push_back(entry.port);
    return 0;
}

int daemon_manager_init(const char *ini_path) {
    load_settings();
    std::vector<daemon_entry> daemons = built_in_daemons();
    for (daemon_entry &each : daemon_parse_ini(read_ini(ini_path), most_daemons - daemons.size())) {
        data_capture_prepare(each);
        daemons.push_back(std::move(each));
    }
    add_secondary_web(daemons);

    const std::vector<int> blocked = blocked_ports();
    *blocked_at_start().lock() = blocked;
    log_printf(LOG_DEBUG, "DAEMON : Found %zu daemons\n", daemons.size());
    for (const daemon_entry &each : daemons) {
        if (each.port < 1) {
            log_printf(LOG_ERROR, "DAEMON: %s has no port\n", each.name.c_str());
        } else if (contains(blocked, each.port)) {
            log_printf(LOG_DEBUG, "DAEMON: service on port %d has been disabled\n", each.port);
        } else if (each.handler != nullptr) {
            log_printf(LOG_DEBUG, "DAEMON : start %s daemon\n", each.name.c_str());
            daemon_start(each);
        }
    }
    remote_debug_init();
    const auto look = [](std::uint32_t seconds, void *) {
        if (seconds % 10 == 0) shut_out_clients();
    };
    timer_add_second_callback(look, nullptr, 0, "daemons");
    return static_cast<int>(daemons.size());
}
