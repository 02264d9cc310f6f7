/*
 * Asks time servers how far this unit's clock is off, and answers the same question for others. To
 * ask, sntp_time looks the server up and calls ask on a connection until one try yields a
 * difference. To answer, the thread that sntp_serve starts loops in serve, where make_answer fills
 * in each reply. Both sides share the 48-byte packet and its offsets; the set of noted units is
 * shared between threads behind its guard.
 */
#include "net/sntp/sntp.h"

#include "board/rtc/rtc.h"
#include "fs/posix/posix.h"
#include "net/hosts/hosts.h"
#include "net/udp/udp.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <string>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int tries = 3;
constexpr int patience_ms = 2000;

// Seconds since 1900 and their fractions, which begin anew in 2036: only differences count.
using ntp_time = std::uint64_t;

// Whole seconds go in the upper 32 bits, the fraction in the lower: 500 ms becomes 0x80000000. The
// sum of seconds wraps at 32 bits, so 2'085'978'496 since 1970 gives 0.
ntp_time now() {
    constexpr std::uint32_t from_1900_to_1970 = 2'208'988'800;
    std::uint32_t ms = 0;
    std::uint32_t seconds = rtc_read_secs_ms(&ms);
    if (seconds == 0) seconds = timer_wall_seconds();
    return ntp_time{seconds + from_1900_to_1970} << 32 | (ntp_time{ms} << 32) / 1000;
}

// The unsigned difference wraps and is then read as signed: from second 4'294'967'290 to second 84
// are 90 seconds. This holds for times less than 2^31 seconds apart, some 68 years.
double seconds_between(ntp_time earlier, ntp_time later) {
    return std::ldexp(static_cast<double>(static_cast<std::int64_t>(later - earlier)), -32);
}

// ---------------------------------------------------------------- the packet

using packet = std::array<std::uint8_t, 48>;
constexpr std::size_t set_at = 16;       // when the server's clock was
constexpr std::size_t our_stamp_at = 24; // what the question had at the end
constexpr std::size_t received_at = 32;
constexpr std::size_t sent_at = 40;

ntp_time load(const std::uint8_t *at) {
    return bytes::load<ntp_time>(at, std::endian::big);
}

// Where servers name their own source, questions of units say that they take the answer with care.
constexpr std::size_t source_at = 12;
constexpr std::uint32_t careful_unit = 0x756e6974;

packet make_question(ntp_time stamp) {
    constexpr std::uint8_t version_4_client = 0x23;
    packet question{};
    question[0] = version_4_client;
    bytes::store_be32(&question[source_at], careful_unit);
    bytes::store(&question[sent_at], stamp, std::endian::big);
    return question;
}

// An answer of a server that knows the time itself.
bool is_answer(const packet &each, ntp_time stamp) {
    constexpr int server = 4;
    constexpr int not_synchronised = 3;
    const int stratum = each[1];
    // The first byte has the mode in its lowest three bits and the leap warning in its highest
    // two: 0x24 passes, 0xe4 fails. Stratum 0, make_answer's sign for an unusable clock, fails
    // too.
    return (each[0] & 7) == server && each[0] >> 6 != not_synchronised && stratum >= 1 &&
           stratum <= 15 && load(&each[our_stamp_at]) == stamp && load(&each[sent_at]) != 0;
}

// ---------------------------------------------------------------- the socket

// Connected, so that it hears nobody else.
class connection {
  public:
    explicit connection(const ip_address &server)
        : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        const sockaddr_in place = sock_place(server, sock_port_at(server, sntp_port));
        is_ready_ = socket_ >= 0 &&
                    connect(socket_, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0;
    }
    ~connection() {
        if (socket_ >= 0) close(socket_);
    }
    connection(const connection &) = delete;
    connection &operator=(const connection &) = delete;

    // Each call draws a new stamp, so a late answer to an earlier try isn't taken for this one's.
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
        // The clocks' difference is in both terms, the travel time in one with plus and in the
        // other with minus. With a server 90 s ahead and 0.2 s each way they are 90.2 and 89.8,
        // whose mean is 90.
        const double way_there = seconds_between(sent, load(&answer[received_at]));
        const double way_back = seconds_between(now(), load(&answer[sent_at]));
        return (way_there + way_back) / 2;
    }

  private:
    int socket_;
    bool is_ready_ = false;
};

// ---------------------------------------------------------------- for others

os_guarded<std::set<ip_address>> units("sntp_units");

// True only for a noted unit whose question lacks the careful mark, and only while this clock has
// no source. An asker whose address can't be had counts as not misled.
bool would_be_misled(const packet &question, int port) {
    std::uint32_t number = 0;
    if (clock_has_source() || bytes::load_be32(&question[source_at]) == careful_unit ||
        udp_ioctl(port, UDP_GET_ADDRESS, &number) != 0)
        return false;
    ip_address from{};
    bytes::store_be32(from.data(), number);
    return units.lock()->contains(from);
}

// Stratum 0 says that nobody should go by this clock. With a source it is as good as most servers,
// without one any of them is better.
packet make_answer(const packet &question, ntp_time received, bool is_usable) {
    constexpr std::uint8_t server = 4, not_synchronised = 3 << 6;
    constexpr std::uint8_t finest_step = 0xf6; // 1/1024 second, as a power of two
    const std::uint8_t stratum = !is_usable ? 0 : clock_has_source() ? 3 : 10;
    // The asker's version bits are given back: 0x23 is answered with 0x24, or 0xe4 when the clock
    // isn't usable.
    const auto version = static_cast<std::uint8_t>(question[0] & 0x38);
    packet answer{};
    answer[0] = server | version | (stratum == 0 ? not_synchronised : 0);
    answer[1] = stratum;
    answer[2] = question[2]; // how often he asks
    answer[3] = finest_step;
    std::copy_n(&question[sent_at], sizeof(ntp_time), &answer[our_stamp_at]);
    bytes::store(&answer[set_at], received, std::endian::big);
    bytes::store(&answer[received_at], received, std::endian::big);
    // Taken last, so that the time spent here lies between the two stamps and drops out of the
    // asker's sum.
    bytes::store(&answer[sent_at], now(), std::endian::big);
    return answer;
}

void serve(std::intptr_t, void *) {
    const int port = udp_open(("udp/" + std::to_string(sntp_port)).c_str(), posix::RDWR);
    if (port < 0) {
        log_printf(LOG_ERROR,
                   "SNTP: port %d can't be had, which the machine's own time service may "
                   "have: the unit tells nobody the time\n",
                   sntp_port);
        return;
    }
    constexpr int client = 3;
    std::array<std::uint8_t, std::tuple_size_v<packet> + 1> datagram{}; // longer ones show
    for (;;) {
        const int count = udp_read(port, datagram.data(), datagram.size());
        const ntp_time received = now();
        // Keeps a failing port from using up the processor; the next line then passes over the
        // failed read.
        if (count < 0) OS_SLEEP(os_ticks_per_second());
        // Only mode 3 is answered. Answers carry mode 4, so two units can't go on answering each
        // other.
        if (count != std::tuple_size_v<packet> || (datagram[0] & 7) != client) continue;
        packet question;
        std::copy_n(datagram.begin(), question.size(), question.begin());
        const packet answer =
            make_answer(question, received, clock_is_set() && !would_be_misled(question, port));
        udp_write(port, answer.data(), answer.size());
    }
}

} // namespace

// Noting a unit twice changes nothing, and nothing here takes one out again.
void sntp_note_unit(const ip_address &unit) {
    units.lock()->insert(unit);
}

void sntp_serve() {
    if (create_task("SNTP", serve, 0, nullptr, 8192, 3) == nullptr)
        log_printf(LOG_ERROR, "SNTP: no thread\n");
}

std::optional<double> sntp_time(const char *server) {
    const auto address = net_look_up("SNTP", server);
    if (!address) return std::nullopt;
    const connection to_server(*address);
    // Three tries of 2 s each make about 6 s after the look-up. A difference of exactly 0 counts
    // as well: the test is whether there is a value.
    for (int n = 0; n < tries; ++n)
        if (const auto ahead = to_server.ask()) return ahead;
    log_printf(LOG_DEBUG, "SNTP: No time from %s\n", server);
    return std::nullopt;
}
