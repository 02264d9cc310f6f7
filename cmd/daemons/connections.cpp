#include "cmd/daemons/connections.h"

#include "net/firewall/firewall.h"
#include "net/ipv4/ipv4.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int connection_priority = 10;

std::atomic<std::uint32_t> connections{0};
// Those of connections, and the ended ones whose threads the servant hasn't reclaimed yet.
std::atomic<std::uint32_t> tasks{0};
std::atomic<bool> refuses{false};

struct connection;
// How many of the connections each client has, by address, and all of them.
struct {
    std::mutex lock;
    std::map<in_addr_t, std::uint32_t> count;
    std::set<const connection *> all;
} clients;

std::uint32_t connections_of(in_addr_t client) {
    const std::lock_guard hold(clients.lock);
    const auto found = clients.count.find(client);
    return found != clients.count.end() ? found->second : 0;
}

// Closed and no longer counted when it goes, also when its task is deleted.
struct connection {
    std::shared_ptr<const daemon_entry> entry;
    int socket;
    sockaddr_in peer;

    connection(std::shared_ptr<const daemon_entry> of, int accepted, const sockaddr_in &from)
        : entry(std::move(of)), socket(accepted), peer(from) {
        ++connections;
        const std::lock_guard hold(clients.lock);
        ++clients.count[peer.sin_addr.s_addr];
        clients.all.insert(this);
    }
    ~connection() {
        {
            const std::lock_guard hold(clients.lock);
            clients.all.erase(this);
        }
        close(socket);
        --connections;
        const std::lock_guard hold(clients.lock);
        if (--clients.count[peer.sin_addr.s_addr] == 0) clients.count.erase(peer.sin_addr.s_addr);
    }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    // "srv80-192.168.0.9/40000"
    std::string task_name() const {
        std::array<char, INET_ADDRSTRLEN> address{};
        inet_ntop(AF_INET, &peer.sin_addr, address.data(), address.size());
        return str_printf("srv%d-%s/%d", entry->port, address.data(), ntohs(peer.sin_port))
            .substr(0, os_name_size - 1);
    }
};

// ---------------------------------------------------------------- threads that are ready

// Making a thread takes longer than answering a small request, so some wait for the next one. The
// last that came is the first that goes: those that aren't needed end.
constexpr int ready_ms = 10'000;

struct ready_thread {
    kernel::semaphore called{0};
    std::unique_ptr<connection> next;
};
struct {
    std::mutex lock;
    std::vector<ready_thread *> waiting;
} ready;

// Null when nobody has come.
std::unique_ptr<connection> wait_for_next() {
    const kernel::cancel_hold hold; // whoever calls this thread counts on it
    os_thread_begin_anew("srv-ready");
    ready_thread self;
    {
        const std::lock_guard change(ready.lock);
        ready.waiting.push_back(&self);
    }
    --tasks; // no listener has to wait for its end
    if (!self.called.wait(ready_ms)) {
        std::unique_lock change(ready.lock);
        const bool is_called = std::erase(ready.waiting, &self) == 0;
        change.unlock();
        if (is_called) self.called.wait();
    }
    ++tasks;
    return std::move(self.next);
}

// False when none is ready; the connection is still the caller's.
bool give_to_ready_thread(std::unique_ptr<connection> &next) {
    ready_thread *taker = nullptr;
    {
        const std::lock_guard change(ready.lock);
        if (ready.waiting.empty()) return false;
        taker = ready.waiting.back();
        ready.waiting.pop_back();
    }
    taker->next = std::move(next);
    taker->called.post();
    return true;
}

void connection_task(std::intptr_t, void *argument) {
    std::unique_ptr<connection> own(static_cast<connection *>(argument));
    for (;;) {
        own->entry->handler(own->socket, *own->entry);
        const bool stays = own->entry->reuses_threads;
        own.reset();
        if (stays) own = wait_for_next();
        if (own == nullptr) return;
        os_thread_begin_anew(own->task_name().c_str());
    }
}

// ---------------------------------------------------------------- who may come in

// 0 would leave nobody a way in to set another number.
std::uint32_t connection_limit() {
    const std::uint32_t set = most_connections;
    return set != 0 ? set : usual_connections;
}

// The last places are for clients who have hardly any: a few that hold many, with idle consoles for
// example, don't lock out all others.
const char *reason_to_refuse(in_addr_t client) {
    constexpr std::uint32_t enough_for_a_browser = 2; // a page and its pictures
    if (refuses) return "DAEMON: New connections temporarily disabled due to low resources\n";
    const std::uint32_t limit = connection_limit();
    const std::uint32_t open = connections;
    if (open >= limit ||
        (open >= limit - limit / 8 && connections_of(client) >= enough_for_a_browser))
        return "DAEMON: Too many server threads in progress, reject cleanly\n";
    return nullptr;
}

bool is_permitted(int socket, int port) {
    ip_address peer{};
    return sock_getpeername(socket, &peer) == 0 && firewall_check_connection(peer, port) == 0;
}

// Their handlers notice that the peer has gone.
void end_connections_of(in_addr_t client) {
    const std::lock_guard hold(clients.lock);
    for (const connection *each : clients.all)
        if (each->peer.sin_addr.s_addr == client) shutdown(each->socket, SHUT_RDWR);
}

} // namespace

void shut_out_clients() {
    std::vector<in_addr_t> present;
    {
        const std::lock_guard hold(clients.lock);
        for (const auto &[client, count] : clients.count) present.push_back(client);
    }
    for (const in_addr_t client : present) {
        sockaddr_in place{};
        place.sin_addr.s_addr = client;
        const ip_address address = sock_address(place);
        if (!firewall_shuts_out(address)) continue;
        log_printf(LOG_DEBUG, "DAEMON: %s isn't permitted any more\n", ip_text(address).c_str());
        end_connections_of(client);
    }
}

void daemon_refuse_connections(bool refuse) {
    refuses = refuse;
}

void wait_for_reclaimed_tasks() {
    while (tasks >= connection_limit() && connections < connection_limit()) OS_SLEEP(1);
}

void serve_connection(const std::shared_ptr<const daemon_entry> &entry, int socket,
                      const sockaddr_in &peer) {
    if (const char *reason = reason_to_refuse(peer.sin_addr.s_addr)) {
        log_printf(LOG_DEBUG, "%s", reason);
        close(socket);
        return;
    }
    if (!is_permitted(socket, entry->port)) {
        close(socket);
        return;
    }
    auto own = std::make_unique<connection>(entry, socket, peer);
    if (entry->reuses_threads && give_to_ready_thread(own)) return;
    ++tasks;
    if (create_task(own->task_name().c_str(), connection_task, 0, own.get(), entry->stack_size,
                    connection_priority, [] { --tasks; }) != nullptr) {
        static_cast<void>(own.release()); // the task's own from now on
        return;
    }
    --tasks;
    log_printf(LOG_DEBUG, "DAEMON: Unable to create server task\n");
}
