/*
 * Runs the asking and the answering side over real UDP sockets on 127.0.0.1. Each test binds port
 * 0 to learn a free port and opens the machine with an offset that moves port 123 there. The first
 * test plays the server in a second thread, the second asks the unit's own service.
 */
#include "net/sntp/sntp.h"

#include "net/sockets/sockets.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "sysvars/clock/clock.h"
#include "tests/support/clock.h"
#include "tests/support/home.h"

#include <thread>

#include <gtest/gtest.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::uint32_t from_1900_to_1970 = 2'208'988'800;

// A server whose clock is ahead. Somebody else answers first, who didn't see the question.
void answer_once(int server, std::uint32_t ahead) {
    std::array<std::uint8_t, 48> packet;
    sockaddr_in from{};
    socklen_t size = sizeof from;
    recvfrom(server, packet.data(), packet.size(), 0, reinterpret_cast<sockaddr *>(&from), &size);
    std::copy_n(&packet[40], 8, &packet[24]);
    packet[0] = 0x24;
    packet[1] = 2;
    const auto send = [&](std::uint32_t seconds) {
        // With 90 ahead the sum is 4'294'967'380, which 32 bits hold as 84: the server is already
        // in the next era while the asker is at the end of this one.
        for (const std::size_t at : {32, 40})
            bytes::store_be32(&packet[at], test_clock::seconds + from_1900_to_1970 + seconds);
        sendto(server, packet.data(), packet.size(), 0, reinterpret_cast<sockaddr *>(&from), size);
    };
    // A single wrong bit in the returned stamp sets the first answer apart. If it were believed,
    // the result would be near 5000.
    packet[31] ^= 1;
    send(5000);
    packet[31] ^= 1;
    send(ahead);
}

TEST(Sntp, BelievesOnlyAnAnswerToItsQuestion) {
    const test_home home;
    test_clock::install();
    const int server = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in place = sock_place({127, 0, 0, 1}, 0);
    socklen_t size = sizeof place;
    ASSERT_EQ(bind(server, reinterpret_cast<const sockaddr *>(&place), size), 0);
    getsockname(server, reinterpret_cast<sockaddr *>(&place), &size);
    // The port bound above less 123 is the offset, so sock_port_at leads the question to this
    // test's server.
    ASSERT_TRUE(machine::open({home.path(), "", ntohs(place.sin_port) - 123}));
    test_clock::seconds = 2'085'978'490; // six seconds before the era ends, in 2036
    std::thread other(answer_once, server, 90);
    const auto ahead = sntp_time("127.0.0.1");
    other.join();
    close(server);
    ASSERT_TRUE(ahead.has_value());
    EXPECT_NEAR(*ahead, 90, 0.1);
}

// What the unit answers to a client of another make, or of an older unit.
int stratum_for_others() {
    const int client = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const ip_address here = {127, 0, 0, 1};
    const sockaddr_in place = sock_place(here, sock_port_at(here, sntp_port));
    // Only the first byte is set, version 4 and mode 3. The field at 12 stays zero, so the careful
    // mark is missing.
    std::array<std::uint8_t, 48> packet{0x23};
    sendto(client, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr *>(&place),
           sizeof place);
    const int count = sock_read(client, packet.data(), packet.size(), 5000);
    close(client);
    return count == std::ssize(packet) ? packet[1] : -1;
}

// But nobody should go by a clock that has only the time of the last recording.
TEST(Sntp, TellsTheTime) {
    const test_home home;
    test_clock::install();
    const int any = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in place = sock_place({}, 0);
    socklen_t size = sizeof place;
    ASSERT_EQ(bind(any, reinterpret_cast<const sockaddr *>(&place), size), 0);
    getsockname(any, reinterpret_cast<sockaddr *>(&place), &size);
    close(any);
    ASSERT_TRUE(machine::open({home.path(), "", ntohs(place.sin_port) - sntp_port}));
    sntp_serve();
    kernel::settle();
    clock_set(test_clock::seconds);
    const auto ahead = sntp_time("127.0.0.1");
    ASSERT_TRUE(ahead.has_value());
    EXPECT_NEAR(*ahead, 0, 0.1);
    // The clock is set but has no source. sntp_time took this stratum above, as it lies within 1
    // to 15.
    EXPECT_EQ(stratum_for_others(), 10);
    sntp_note_unit({127, 0, 0, 1});
    EXPECT_EQ(stratum_for_others(), 0) << "an older unit would take any time";
    // The address is the same, but sntp_time marks its question and so is told the time.
    EXPECT_TRUE(sntp_time("127.0.0.1").has_value());
    // A guessed time doesn't count as set: the answers carry stratum 0, which is_answer refuses in
    // all three tries.
    clock_guess(test_clock::seconds);
    EXPECT_FALSE(sntp_time("127.0.0.1").has_value());
}

} // namespace
