#include "net/sntp/sntp.h"

#include "board/rtc/rtc.h"
#include "net/hosts/hosts.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/timers/timers.h"

#include <cmath>
#include <cstring>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int service_port = 123;
constexpr int tries = 3;
constexpr int patience_ms = 2000;

// Seconds since 1900 and their fractions, which begin anew in 2036: only differences count.
using ntp_time = std::uint64_t;

ntp_time now() {
    constexpr std::uint32_t from_1900_to_1970 = 2'208'988'800;
    std::uint32_t ms = 0;
    std::uint32_t seconds = rtc_read_secs_ms(&ms);
    if (seconds == 0) seconds = timer_wall_seconds();
    return ntp_time{seconds + from_1900_to_1970} << 32 | (ntp_time{ms} << 32) / 1000;
}

double seconds_between(ntp_time earlier, ntp_time later) {
    return std::ldexp(static_cast<double>(static_cast<std::int64_t>(later - earlier)), -32);
}

// ---------------------------------------------------------------- the packet

using packet = std::array<std::uint8_t, 48>;
constexpr std::size_t our_stamp_at = 24; // what the question had at the end
constexpr std::size_t received_at = 32;
constexpr std::size_t sent_at = 40;

ntp_time load(const std::uint8_t *at) {
    return bytes::load<ntp_time>(at, std::endian::big);
}

packet make_question(ntp_time stamp) {
    constexpr std::uint8_t version_4_client = 0x23;
    packet question{};
    question[0] = version_4_client;
    bytes::store(&question[sent_at], stamp, std::endian::big);
    return question;
}

// An answer of a server that knows the time itself.
bool is_answer(const packet &each, ntp_time stamp) {
    constexpr int server = 4;
    constexpr int not_synchronised = 3;
    const int stratum = each[1];
    return (each[0] & 7) == server && each[0] >> 6 != not_synchronised && stratum >= 1 &&
           stratum <= 15 && load(&each[our_stamp_at]) == stamp && load(&each[sent_at]) != 0;
}

// ---------------------------------------------------------------- the socket

// Connected, so that it hears nobody else.
class connection {
  public:
    explicit connection(const ip_address &server)
        : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        const sockaddr_in place = sock_place(server, sock_port_at(server, service_port));
        is_ready_ = socket_ >= 0 &&
                    connect(socket_, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0;
    }
    ~connection() {
        if (socket_ >= 0) close(socket_);
    }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    std::optional<double> ask() const {
        // Nobody can guess the lowest bits, which are far less than the clock knows.
        const ntp_time sent = (now() & ~ntp_time{0xfffff}) | (random32() & 0xfffff);
        const packet question = make_question(sent);
        if (!is_ready_ || send(socket_, question.data(), question.size(), MSG_NOSIGNAL) < 0)
            return std::nullopt;
        packet answer;
        const std::int64_t until = kernel::now_ms() + patience_ms;
        for (;;) {
            const int left = static_cast<int>(until - kernel::now_ms());
            const int count = sock_read(socket_, answer.data(), answer.size(), left);
            if (count < 0) return std::nullopt;
            if (count == std::ssize(answer) && is_answer(answer, sent)) break;
        }
        const double way_there = seconds_between(sent, load(&answer[received_at]));
        const double way_back = seconds_between(now(), load(&answer[sent_at]));
        return (way_there + way_back) / 2;
    }

  private:
    int socket_;
    bool is_ready_ = false;
};

} // namespace

std::optional<double> sntp_time(const char *server) {
    const auto address = net_look_up("SNTP", server);
    if (!address) return std::nullopt;
    const connection to_server(*address);
    for (int n = 0; n < tries; ++n)
        if (const auto ahead = to_server.ask()) return ahead;
    log_printf(LOG_DEBUG, "SNTP: No time from %s\n", server);
    return std::nullopt;
}
