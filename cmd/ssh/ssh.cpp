#include "cmd/ssh/ssh.h"

#include "cmd/ssh/channels.h"
#include "cmd/ssh/hostkey.h"
#include "net/ipv4/ipv4.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "web/activity/activity.h"
#include "web/realms/realms.h"
#include "web/server/target.h"
#include "web/users/users.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <libssh/callbacks.h>
#include <libssh/server.h>

namespace {

constexpr const char *software = "SSHServer";
constexpr int most_attempts = 3; // as by telnet
constexpr int login_ms = 60'000; // for a login and the first console
constexpr int farewell_ms = 2000;
constexpr int longest_wait_ms = 10'000;

using bind_owner = std::unique_ptr<ssh_bind_struct, released_by<ssh_bind_free>>;
using session_owner = std::unique_ptr<ssh_session_struct, released_by<ssh_free>>;
using event_owner = std::unique_ptr<ssh_event_struct, released_by<ssh_event_free>>;

// One user at a time. Only a login takes the place: who stays silent keeps nobody out.
kernel::semaphore place{1};

// The place would be taken for long by a user whose network has gone.
void notice_dead_peer(int socket) {
    const int seconds = 15;
    const int tries = 4;
    const unsigned patience_ms = 120'000;
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof seconds);
    setsockopt(socket, IPPROTO_TCP, TCP_KEEPCNT, &tries, sizeof tries);
    setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &patience_ms, sizeof patience_ms);
    const int yes = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
}

std::string peer_text(int socket) {
    ip_address peer{};
    return sock_getpeername(socket, &peer) == 0 ? ip_text(peer) : "unknown";
}

class connection {
  public:
    explicit connection(int socket) : socket_(socket), peer_(peer_text(socket)) {
        notice_dead_peer(socket);
    }
    ~connection() { leave_place(); }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    void serve() {
        const kernel::cancel_hold hold; // nothing unwinds through the library
        if (!begin()) return;
        if (!exchange_keys()) {
            answer_wrong_version();
            return;
        }
        run();
        channels_.close_all(); // before the library takes them along with the session
        const bool was_in = has_place_;
        leave_place(); // the next one may come before this client has gone
        if (was_in) say_farewell();
        ssh_event_remove_session(event_.get(), session_.get());
        ssh_disconnect(session_.get());
    }

  private:
    bool begin() {
        ssh_key_owner key = ssh_host_key();
        const bind_owner options(ssh_bind_new());
        session_.reset(ssh_new());
        event_.reset(ssh_event_new());
        if (key == nullptr || options == nullptr || session_ == nullptr || event_ == nullptr) {
            log_printf(LOG_ERROR, "SSHD: Error: no host key or no memory\n");
            return false;
        }
        const bool reads_host_files = false;
        ssh_bind_options_set(options.get(), SSH_BIND_OPTIONS_PROCESS_CONFIG, &reads_host_files);
        ssh_bind_options_set(options.get(), SSH_BIND_OPTIONS_BANNER, software);
        if (ssh_bind_options_set(options.get(), SSH_BIND_OPTIONS_IMPORT_KEY, key.get()) == SSH_OK)
            static_cast<void>(key.release()); // it is the options' now
        const int own = dup(socket_);         // the library closes its own
        if (own >= 0 && ssh_bind_accept_fd(options.get(), session_.get(), own) == SSH_OK) {
            ssh_set_blocking(session_.get(), 0);
            set_callbacks();
            return true;
        }
        log_printf(LOG_ERROR, "SSHD: Error: %s\n", ssh_get_error(options.get()));
        return false;
    }

    void set_callbacks() {
        callbacks_.userdata = this;
        callbacks_.auth_none_function = [](ssh_session, const char *, void *self) {
            return static_cast<connection *>(self)->log_in_without_password();
        };
        callbacks_.auth_password_function = [](ssh_session, const char *user, const char *password,
                                               void *self) {
            return static_cast<connection *>(self)->log_in(user, password);
        };
        callbacks_.channel_open_request_session_function = [](ssh_session, void *self) {
            return static_cast<connection *>(self)->open_channel();
        };
        ssh_callbacks_init(&callbacks_);
        ssh_set_server_callbacks(session_.get(), &callbacks_);
        ssh_set_auth_methods(session_.get(), SSH_AUTH_METHOD_PASSWORD);
    }

    // ------------------------------------------------------------ the beginning

    bool exchange_keys() {
        for (;;) {
            const int result = ssh_handle_key_exchange(session_.get());
            if (result == SSH_OK) break;
            if (result != SSH_AGAIN || is_late()) return false;
            wait({});
        }
        return ssh_event_add_session(event_.get(), session_.get()) == SSH_OK;
    }

    // Also for whoever tries the port with another protocol, and for very old clients.
    void answer_wrong_version() const {
        const char *sent = ssh_get_clientbanner(session_.get());
        if (sent == nullptr) {
            log_printf(LOG_DEBUG, "SSHD: Log: Did not receive ident string from %s.\n",
                       peer_.c_str());
            return;
        }
        const std::string line = loggable(std::string_view(sent).substr(0, 100));
        const std::string_view version = sent;
        std::string_view answer;
        if (!version.starts_with("SSH-")) {
            answer = "Protocol mismatch.\n";
            log_printf(LOG_DEBUG, "SSHD: Log: Bad protocol version identification '%s' from %s\n",
                       line.c_str(), peer_.c_str());
        } else if (!version.starts_with("SSH-2.") && !version.starts_with("SSH-1.99")) {
            answer = "Protocol major versions differ.\n";
            log_printf(LOG_DEBUG,
                       "SSHD: Log: Protocol major versions differ for %s: SSH-2.0-%s vs. %s\n",
                       peer_.c_str(), software, line.c_str());
        } else {
            log_printf(LOG_DEBUG, "SSHD: Log: %s: %s\n", peer_.c_str(),
                       loggable(ssh_get_error(session_.get())).c_str());
        }
        send(socket_, answer.data(), answer.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    }

    // ------------------------------------------------------------ logging in

    int log_in_without_password() {
        return realm_requires_login("Telnet") ? SSH_AUTH_DENIED : enter();
    }

    int log_in(const char *user, const char *password) {
        if (!realm_requires_login("Telnet")) return enter();
        if (attempts_ == most_attempts) return SSH_AUTH_DENIED;
        ++attempts_;
        const bool accepted = validate_user(user, password, socket_);
        useracc_log_login(user, nullptr, socket_, accepted);
        if (accepted) return enter();
        return SSH_AUTH_DENIED;
    }

    int enter() {
        if (!has_place_ && !place.wait(0)) {
            log_printf(LOG_DEBUG, "SSHD: Only one session allowed at once\n");
            attempts_ = most_attempts;
            return SSH_AUTH_DENIED;
        }
        has_place_ = true;
        return SSH_AUTH_SUCCESS;
    }

    void leave_place() {
        if (has_place_) place.post();
        has_place_ = false;
    }

    ssh_channel open_channel() { return has_place_ ? channels_.open(session_.get()) : nullptr; }

    // ------------------------------------------------------------ from then on

    void run() {
        while (ssh_is_connected(session_.get()) != 0) {
            if (channels_.had_any() && channels_.is_empty()) return;
            if (is_late() && !channels_.has_console()) return;
            // The answer to the last attempt is on its way.
            if (!has_place_ && attempts_ == most_attempts && !is_writing()) return;
            wait(channels_.awaited(is_writing()));
            ssh_event_dopoll(event_.get(), 0);
            channels_.carry(is_writing());
        }
    }

    // Clients leave by themselves once they have heard how it ended.
    void say_farewell() const {
        const std::int64_t until = kernel::now_ms() + farewell_ms;
        while (ssh_is_connected(session_.get()) != 0 && kernel::now_ms() < until) {
            wait({}, farewell_ms);
            ssh_event_dopoll(event_.get(), 0);
        }
    }

    bool is_late() const { return kernel::now_ms() >= late_; }
    bool is_writing() const {
        return (ssh_get_poll_flags(session_.get()) & SSH_WRITE_PENDING) != 0;
    }

    void wait(std::vector<pollfd> awaited, int longest_ms = longest_wait_ms) const {
        const short events = is_writing() ? POLLIN | POLLOUT : POLLIN;
        awaited.push_back({ssh_get_fd(session_.get()), events, 0});
        const kernel::outside_kernel waiting;
        poll(awaited.data(), awaited.size(), longest_ms);
    }

    int socket_;
    std::string peer_;
    std::int64_t late_ = kernel::now_ms() + login_ms;
    int attempts_ = 0;
    bool has_place_ = false;
    ssh_server_callbacks_struct callbacks_{};
    session_owner session_;
    event_owner event_;
    ssh_channels channels_; // before the session it belongs to
};

} // namespace

void ssh_server(int socket, const daemon_entry &) {
    log_printf(LOG_DEBUG, "SSHD: Server started, version %s\n", software);
    if (place.count() == 0) {
        log_printf(LOG_DEBUG, "SSHD: Only one session allowed at once\n");
        return;
    }
    connection(socket).serve();
    log_printf(LOG_DEBUG, "SSHD: Connection closed\n");
}
