#include "cmd/daemons/daemons.h"

#include "board/hwconfig/hwconfig.h"
#include "cmd/daemons/handlers.h"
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
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::size_t most_daemons = 50;
constexpr std::size_t most_blocked = 25;
constexpr int listener_priority = 10;
constexpr int connection_priority = 10;
// Linux turns away what doesn't fit, and a peer tries again only after a second.
constexpr int least_backlog = 128;

constexpr std::uint32_t usual_connections = 256;

sv_word most_connections{usual_connections};
sv_word secondary_web_port{0};
char blocked_services[128];

std::atomic<std::uint32_t> connections{0};
// Those of connections, and the ended ones whose threads the servant hasn't reclaimed yet.
std::atomic<std::uint32_t> tasks{0};
std::atomic<bool> refuses{false};

// How many of the connections each client has, by address.
struct {
    std::mutex lock;
    std::map<in_addr_t, std::uint32_t> count;
} clients;

std::uint32_t connections_of(in_addr_t client) {
    const std::lock_guard hold(clients.lock);
    const auto found = clients.count.find(client);
    return found != clients.count.end() ? found->second : 0;
}

// A service without a handler isn't built into this unit.
std::vector<daemon_entry> built_in_daemons() {
    constexpr std::size_t small_stack = 16 * 1024;
    constexpr std::size_t large_stack = 128 * 1024;
    struct row {
        const char *name;
        int port;
        daemon_handler handler;
        std::size_t stack_size;
    };
    const row rows[] = {
        {"debug", 5201, debug_server, small_stack},
        {"telnet", 23, telnet_server, large_stack},
        {"sshd", 22, nullptr, large_stack},
        {"www", 80, www_server, large_stack},
        {"https", 443, https_is_ready() ? https_server : nullptr, large_stack},
        {"notify_srv", 5202, notify_server, small_stack},
        {"rtsp", 554, nullptr, large_stack},
    };
    std::vector<daemon_entry> entries;
    for (const row &each : rows) {
        entries.emplace_back();
        entries.back().name = each.name;
        entries.back().port = each.port;
        entries.back().handler = each.handler;
        entries.back().stack_size = each.stack_size;
    }
    return entries;
}

// ---------------------------------------------------------------- a connection

// Closed and no longer counted when it goes, also when its task is deleted.
struct connection {
    std::shared_ptr<const daemon_entry> entry;
    int socket;
    in_addr_t client;

    connection(std::shared_ptr<const daemon_entry> of, int accepted, in_addr_t peer)
        : entry(std::move(of)), socket(accepted), client(peer) {
        ++connections;
        const std::lock_guard hold(clients.lock);
        ++clients.count[client];
    }
    ~connection() {
        close(socket);
        --connections;
        const std::lock_guard hold(clients.lock);
        if (--clients.count[client] == 0) clients.count.erase(client);
    }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;
};

void connection_task(std::intptr_t, void *argument) {
    const std::unique_ptr<connection> own(static_cast<connection *>(argument));
    own->entry->handler(own->socket, *own->entry);
}

// 0 would leave nobody a way in to set another number.
std::uint32_t connection_limit() {
    const std::uint32_t set = most_connections;
    return set != 0 ? set : usual_connections;
}

// Clients that connect in a loop end tasks faster than their threads go; without a pause the
// machine would run out of threads.
void wait_for_reclaimed_tasks() {
    while (tasks >= connection_limit() && connections < connection_limit()) OS_SLEEP(1);
}

// One client alone doesn't lock out all others, by idle consoles for example.
const char *reason_to_refuse(in_addr_t client) {
    if (refuses) return "DAEMON: New connections temporarily disabled due to low resources\n";
    const std::uint32_t limit = connection_limit();
    if (connections >= limit || connections_of(client) >= limit - limit / 8)
        return "DAEMON: Too many server threads in progress, reject cleanly\n";
    return nullptr;
}

bool is_permitted(int socket, int port) {
    ip_address peer{};
    return sock_getpeername(socket, &peer) == 0 && firewall_check_connection(peer, port) == 0;
}

void serve(const std::shared_ptr<const daemon_entry> &entry, int socket, const sockaddr_in &peer) {
    if (const char *reason = reason_to_refuse(peer.sin_addr.s_addr)) {
        log_printf(LOG_DEBUG, "%s", reason);
        close(socket);
        return;
    }
    if (!is_permitted(socket, entry->port)) {
        close(socket);
        return;
    }
    std::array<char, 64> name{};
    std::array<char, INET_ADDRSTRLEN> address{};
    inet_ntop(AF_INET, &peer.sin_addr, address.data(), address.size());
    std::snprintf(name.data(), name.size(), "srv%d-%s/%d", entry->port, address.data(),
                  ntohs(peer.sin_port));
    name[os_name_size - 1] = '\0';
    auto own = std::make_unique<connection>(entry, socket, peer.sin_addr.s_addr);
    ++tasks;
    if (create_task(name.data(), connection_task, 0, own.get(), entry->stack_size,
                    connection_priority, [] { --tasks; }) != nullptr) {
        static_cast<void>(own.release()); // the task's own from now on
        return;
    }
    --tasks;
    log_printf(LOG_DEBUG, "DAEMON: Unable to create server task\n");
}

// ---------------------------------------------------------------- a listener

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
    const int port = entry->port + hw_port_offset();
    // A number beyond the last port would open another one, cut to its 16 bits.
    constexpr int last_port = 65535;
    const int socket =
        port <= last_port
            ? listen_with_patience(entry->name, port, std::max(entry->backlog, least_backlog))
            : -1;
    if (socket < 0) {
        log_printf(LOG_ERROR, "DAEMON: %s gives up port %d\n", entry->name.c_str(), port);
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
            serve(entry, accepted, peer);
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
         "Ports of services that don't start, separated by commas"},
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
        const int port = std::atoi(at);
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
    if (std::any_of(daemons.begin(), daemons.end(), has_port) ||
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

void daemon_refuse_connections(bool refuse) {
    refuses = refuse;
}

int daemon_manager_init(const char *ini_path) {
    load_settings();
    std::vector<daemon_entry> daemons = built_in_daemons();
    for (daemon_entry &each :
         daemon_parse_ini(read_ini(ini_path), most_daemons - 1 - daemons.size()))
        daemons.push_back(std::move(each));
    add_secondary_web(daemons);

    const std::vector<int> blocked = blocked_ports();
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
    return static_cast<int>(daemons.size());
}
