// What 16 MiB printed at a console by SSH cost, against telnet and the SSH library on their own.
#include "cmd/ssh/ssh.h"

#include "board/tooldev/tooldev.h"
#include "cmd/console/console.h"
#include "cmd/daemons/handlers.h"
#include "cmd/ssh/hostkey.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "tests/support/bench.h"
#include "tests/support/tcp_pair.h"
#include "web/users/state.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include <sys/wait.h>

#include <libssh/server.h>

namespace {

constexpr std::size_t much = 16 << 20;
constexpr std::string_view typed = "print-much\r\nquit\r\n";
const std::string line = std::string(78, 'x') + "\r\n";

double process_seconds() {
    timespec time{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

int print_much(tn_session *) {
    for (std::size_t printed = 0; printed < much; printed += line.size())
        std::fwrite(line.data(), 1, line.size(), OS_THREAD_STDOUT_GET());
    return 0;
}

// ---------------------------------------------------------------- clients, in a process of their
// own

std::size_t read_telnet(int socket) {
    send(socket, typed.data(), typed.size(), 0);
    std::array<char, 65536> text;
    std::size_t read = 0;
    for (ssize_t count = 0; (count = recv(socket, text.data(), text.size(), 0)) > 0;)
        read += static_cast<std::size_t>(count);
    return read;
}

std::size_t read_ssh(int socket) {
    const ssh_session session = ssh_new();
    const int reads_files = 0;
    ssh_options_set(session, SSH_OPTIONS_PROCESS_CONFIG, &reads_files);
    ssh_options_set(session, SSH_OPTIONS_HOST, "unit");
    ssh_options_set(session, SSH_OPTIONS_FD, &socket);
    if (ssh_connect(session) != SSH_OK || ssh_userauth_none(session, "ann") != SSH_AUTH_SUCCESS)
        return 0;
    const ssh_channel channel = ssh_channel_new(session);
    if (ssh_channel_open_session(channel) != SSH_OK || ssh_channel_request_shell(channel) != SSH_OK)
        return 0;
    ssh_channel_write(channel, typed.data(), static_cast<std::uint32_t>(typed.size()));
    std::array<char, 65536> text;
    std::size_t read = 0;
    for (int count = 0; (count = ssh_channel_read(channel, text.data(), text.size(), 0)) > 0;)
        read += static_cast<std::size_t>(count);
    ssh_disconnect(session);
    return read;
}

// ---------------------------------------------------------------- the library alone

void serve_alone(int socket, const daemon_entry &) {
    const ssh_bind options = ssh_bind_new();
    const ssh_session session = ssh_new();
    const bool reads_files = false;
    ssh_bind_options_set(options, SSH_BIND_OPTIONS_PROCESS_CONFIG, &reads_files);
    ssh_bind_options_set(options, SSH_BIND_OPTIONS_IMPORT_KEY, ssh_host_key().release());
    ssh_bind_accept_fd(options, session, dup(socket));
    ssh_handle_key_exchange(session);
    ssh_channel channel = nullptr;
    for (bool is_open = false; !is_open;) {
        const ssh_message asked = ssh_message_get(session);
        if (asked == nullptr) std::abort();
        const int type = ssh_message_type(asked);
        is_open = type == SSH_REQUEST_CHANNEL;
        if (type == SSH_REQUEST_AUTH)
            ssh_message_auth_reply_success(asked, 0);
        else if (type == SSH_REQUEST_CHANNEL_OPEN)
            channel = ssh_message_channel_request_open_reply_accept(asked);
        else if (is_open)
            ssh_message_channel_request_reply_success(asked);
        else
            ssh_message_reply_default(asked);
        ssh_message_free(asked);
    }
    const std::string piece(32 * 1024, 'x');
    for (std::size_t sent = 0; sent < much; sent += piece.size())
        ssh_channel_write(channel, piece.data(), static_cast<std::uint32_t>(piece.size()));
    ssh_channel_send_eof(channel);
    while (const ssh_message asked = ssh_message_get(session)) ssh_message_free(asked);
    ssh_free(session); // the client has read it all
    ssh_bind_free(options);
}

// ---------------------------------------------------------------- measuring

struct visit {
    daemon_handler serve;
    std::size_t (*read)(int socket);
    double best = 1e9;
    tcp_pair peers[3];
    pid_t clients[3];

    visit(daemon_handler server, std::size_t (*reader)(int)) : serve(server), read(reader) {}

    // Before the unit's threads begin, which a new process wouldn't have.
    void start_client(int run) {
        clients[run] = fork();
        if (clients[run] != 0) return peers[run].close_client();
        close(peers[run].server);
        std::_Exit(read(peers[run].client) >= much ? 0 : 1);
    }
    void measure(int run) {
        const double begin = process_seconds();
        static kernel::semaphore served{0};
        const auto task = [](std::intptr_t socket, void *self) {
            static_cast<visit *>(self)->serve(static_cast<int>(socket), {});
            served.post();
        };
        create_task("visit", task, peers[run].server, this, 0, 10);
        served.wait();
        best = std::min(best, process_seconds() - begin);
        shutdown(peers[run].server, SHUT_RDWR);
        int status = 0;
        waitpid(clients[run], &status, 0);
        if (status != 0) std::abort();
    }
};

} // namespace

int main() {
    visit visits[] = {
        {ssh_server, read_ssh}, {telnet_server, read_telnet}, {serve_alone, read_ssh}};
    for (visit &each : visits)
        for (int run = 0; run < 3; ++run) each.start_client(run);
    bench::use_one_core();
    kernel::start();
    kernel::thread_adopt("bench", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    timer_init();
    tool_mount();
    account_data(accounts()).loaded = true;
    tn_cmd_add("PRINT-MUCH", print_much, nullptr);
    for (int run = 0; run < 3; ++run)
        for (visit &each : visits) each.measure(run);
    std::printf("16 MiB by SSH take %.3f s, by telnet %.3f s, with the library alone %.3f s\n",
                visits[0].best, visits[1].best, visits[2].best);
    bench::at_most("ssh_printing", visits[0].best / (visits[1].best + visits[2].best), 1.3);
    std::fflush(nullptr);
    std::_Exit(0);
}
