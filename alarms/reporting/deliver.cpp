// One report on its way to a centre. That something was written doesn't mean that it arrived.
#include "alarms/reporting/internal.h"

#include "alarms/reporting/reporting.h"
#include "alarms/reporting/settings.h"
#include "net/hosts/hosts.h"
#include "net/interfaces/interfaces.h"
#include "net/modem/modem.h"
#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"

#include <array>
#include <cerrno>
#include <cstdint>
#include <optional>
#include <set>
#include <utility>

#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace reporting {

namespace {

constexpr int connect_patience = 10'000;
constexpr int write_patience = 30'000;
constexpr std::uint64_t silence = 10'000; // of a centre that has everything
constexpr std::uint64_t soon = 5000;
constexpr std::uint64_t most_waiting = 60'000; // for one that doesn't acknowledge

// NONE stands for every kind of failure, from a name that isn't found to a wait that ran out. The
// other three mean that the centre's side acknowledged all bytes, and differ in what it did with
// the connection afterwards.
enum class centre_answer { NONE, SILENCE, CLOSED, CLOSED_SOON };

class connection {
  public:
    // Non-blocking, so that open() can limit the wait for a connection by poll(). If socket()
    // fails, the descriptor is negative and connect() fails in turn, which open() returns as
    // false.
    connection() : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {}
    ~connection() {
        if (socket_ >= 0) ::close(socket_);
    }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    bool open(const sockaddr_in &to) {
        if (::connect(socket_, reinterpret_cast<const sockaddr *>(&to), sizeof to) == 0)
            return true;
        // POLLOUT also comes when the attempt was refused, so the socket's error decides whether
        // there is a connection.
        return errno == EINPROGRESS && wait_for(POLLOUT, connect_patience) && !has_failed();
    }

    bool send(const std::string &text) {
        const sock_block block(text);
        if (sock_write(socket_, {&block, 1}, write_patience) != 0) return false;
        // Closes only the sending half: the centre sees the end of the report, while answer() can
        // still read and notice when the centre closes its side.
        return ::shutdown(socket_, SHUT_WR) == 0;
    }

    // Judges by the send queue and by the centre's closing. If all is acknowledged at 2,000 ms,
    // closing at 4,000 gives CLOSED_SOON, closing at 8,000 gives CLOSED, and an open connection
    // gives SILENCE just after 12,000.
    centre_answer answer() {
        const std::uint64_t begin = timer_get_ticks64();
        std::optional<std::uint64_t> complete; // since when the peer has all of it
        bool has_closed = false;
        while (timer_get_ticks64() - begin < most_waiting) {
            // The poll paces the loop while the connection is open. After the centre has closed,
            // the socket would be readable at once each time, hence the short sleep below instead.
            if (!has_closed && wait_for(POLLIN, 200)) {
                std::array<char, 512> answer{};
                const ssize_t count = ::recv(socket_, answer.data(), answer.size(), 0);
                if (count < 0 && errno != EAGAIN && errno != EINTR) return centre_answer::NONE;
                // Zero bytes mean that the centre has closed its side. Whatever else it sends is
                // read and discarded.
                has_closed = count == 0;
            } else if (has_closed) {
                const kernel::outside_kernel waiting;
                ::usleep(10'000);
            }
            int unacknowledged = 0;
            // SIOCOUTQ gives the bytes not yet acknowledged. An empty queue proves delivery only
            // together with a socket free of errors, so both are asked before the count is used.
            if (::ioctl(socket_, SIOCOUTQ, &unacknowledged) != 0 || has_failed())
                return centre_answer::NONE;
            if (unacknowledged != 0) continue;
            const std::uint64_t now = timer_get_ticks64();
            // On the first pass with an empty queue this is 0, so a centre that closed before its
            // last acknowledgement was seen counts as CLOSED_SOON.
            const std::uint64_t waited = now - complete.value_or(now);
            if (!complete) complete = now;
            if (has_closed)
                return waited < soon ? centre_answer::CLOSED_SOON : centre_answer::CLOSED;
            // Measured from the complete acknowledgement, not from the last byte received: a
            // centre that keeps talking without closing counts as silent too.
            if (waited > silence) return centre_answer::SILENCE;
        }
        return centre_answer::NONE;
    }

  private:
    bool wait_for(short event, int patience_ms) const {
        const kernel::outside_kernel waiting;
        pollfd one{socket_, event, 0};
        // Also true for an error or a hang-up, which poll() reports unasked; callers have to look
        // at the socket afterwards.
        return ::poll(&one, 1, patience_ms) > 0;
    }
    // A reset, which empties the queue too.
    bool has_failed() const {
        int error = 0;
        socklen_t size = sizeof error;
        // Reading SO_ERROR clears it, so a caller must act on the first true: a second call may
        // find nothing.
        return ::getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0;
    }

    int socket_;
};

// How the unit gets to a centre: by its network, or by a call for this report.
class way_out {
  public:
    // An empty profile, "ether" in any case, or a name without a profile means the network. A
    // dialled profile is there only if a call is allowed and succeeds.
    way_out(const std::string &profile, bool may_call) {
        const net_profile *const dialled =
            profile.empty() || stricmp(profile, "ether") == 0 ? nullptr : net_profile_find(profile);
        device_ = dialled != nullptr ? dialled->port : net_primary_if_get();
        log_printf(LOG_DEBUG, "ALM_DIAL: connect over %s\n", device_.c_str());
        if (dialled != nullptr) {
            is_there_ = may_call && net_ppp_dialout(profile, true) == 0;
            // Set only after a successful call, so the destructor hangs up nothing that this
            // object didn't dial.
            if (is_there_) called_ = profile;
        } else {
            is_there_ = net_device_ready("ethernet") == 1;
        }
        if (!is_there_) log_printf(LOG_DEBUG, "ALM_DIAL: %s not ready\n", device_.c_str());
    }
    ~way_out() {
        if (!called_.empty()) net_ppp_hangup_profile(called_);
    }
    way_out(const way_out &) = delete;
    way_out &operator=(const way_out &) = delete;

    bool is_there() const { return is_there_; }
    const std::string &device() const { return device_; }

  private:
    std::string device_;
    std::string called_;
    bool is_there_ = false;
};

centre_answer send(const std::string &host, int port, const std::string &report) {
    const auto address = net_look_up("ALM_DIAL", host);
    if (!address) return centre_answer::NONE;
    log_printf(LOG_DEBUG, "ALM_DIAL: attempting to open connection <%s:%d>\n", host.c_str(), port);
    connection line;
    if (!line.open(sock_place(*address, port))) {
        log_printf(LOG_DEBUG, "ALM_DIAL: failed to open connection to server\n");
        return centre_answer::NONE;
    }
    const centre_answer answer = line.send(report) ? line.answer() : centre_answer::NONE;
    if (answer == centre_answer::NONE)
        log_printf(LOG_DEBUG, "ALM_DIAL: the centre didn't take the report\n");
    return answer;
}

// deliver() fills it when a centre closes soon after taking a report. Silence from the same host
// and port is then suspicious.
std::set<std::pair<std::string, int>> closing; // centres that do so soon, of "ADIAL"

} // namespace

delivery deliver(int number, const std::string &report, bool may_call) {
    const centre_settings to = centre(number);
    if (to.host.empty()) return delivery::FAILED;
    log_printf(LOG_DEBUG, "ALM_DIAL: server %d, alarm_profile %s\n", number, to.profile.c_str());
    // Must outlive the exchange below: its destructor ends the call.
    const way_out way(to.profile, may_call);
    if (!way.is_there()) return delivery::FAILED;
    const std::pair place{to.host, to.port};
    const centre_answer answer = send(to.host, to.port, header_text(way.device()) + report);
    if (answer == centre_answer::CLOSED_SOON) closing.insert(place);
    // Silence is normal for a centre not known to close soon, and falls through to DONE. From one
    // that is known to, it may mean that the report got no further than the connection.
    if (answer == centre_answer::SILENCE && closing.contains(place)) return delivery::UNCERTAIN;
    return answer == centre_answer::NONE ? delivery::FAILED : delivery::DONE;
}

int first_centre() {
    // The second centre goes first only if the first one's profile must wait and its own needn't;
    // if both must, the order stays.
    return net_ppp_must_wait(centre(0).profile) && !net_ppp_must_wait(centre(1).profile) ? 1 : 0;
}

void expect_silence() {
    // From here on silence counts as DONE again, until a centre is next seen closing soon.
    closing.clear();
}

} // namespace reporting

bool report_deliver(const std::string &host, int port, const std::string &report) {
    // Sends the text as given, without header or dialling, and takes silence as success whatever
    // deliver() has learnt of the centre.
    return reporting::send(host, port, report) != reporting::centre_answer::NONE;
}
