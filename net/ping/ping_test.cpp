/*
 * Sends real probes to the loopback address, so that no other machine is needed. The tests cover
 * the single probe by each means, the count that ping_host returns, and the text that traceroute
 * prints.
 */
#include "net/ping/ping.h"

#include "net/ping/probe.h"
#include "tests/support/printed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

using probes::means;
using probes::outcome;
using testing::HasSubstr;

constexpr ip_address here{127, 0, 0, 1};

// Which of the first two a process may use depends on who runs it.
TEST(Ping, EveryMeansTellsThatAMachineAnswers) {
    for (const means how : {means::echo, means::raw_echo, means::datagram}) {
        const probes::result found = probes::ask(how, here, 64, 2000);
        // Without the right to open such a socket there is nothing to test. A plain UDP socket
        // needs no right, so the datagram may not be skipped.
        if (found.what == outcome::not_sent && how != means::datagram) continue;
        EXPECT_EQ(found.what, outcome::answered) << static_cast<int>(how);
        EXPECT_EQ(found.from, here);
    }
    EXPECT_EQ(ping_host("localhost"), 1);
    EXPECT_EQ(ping_host("no name", {.count = 2}), PING_UNKNOWN_HOST);
}

// Somebody listens on the port that should be closed.
TEST(Ping, SilenceOfADatagramTellsNothing) {
    // From 1 to 200. The probe adds its hops to 33434, so the listener below takes the same port,
    // between 33435 and 33634.
    const int hops = 1 + getpid() % 200; // other tests have theirs
    const int listener = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const sockaddr_in place = sock_place(here, 33434 + hops);
    ASSERT_EQ(bind(listener, reinterpret_cast<const sockaddr *>(&place), sizeof place), 0);
    // The listener's socket accepts the datagram, so no refusal comes back, and nobody replies.
    EXPECT_EQ(probes::ask(means::datagram, here, hops, 100).what, outcome::silent);
    close(listener);
}

TEST(Ping, TracesARoute) {
    const auto trace = [](const std::vector<std::string> &words) {
        return printed([&](std::FILE *out) { traceroute(words, out); });
    };
    EXPECT_THAT(trace({"localhost", "-q", "1"}), HasSubstr("\r\n 1  127.0.0.1 "));
    // No words, the question mark, a limit of 0 hops, a second host and an option without its
    // value must each bring up the usage.
    for (const std::vector<std::string> &wrong :
         {std::vector<std::string>{}, {"?"}, {"localhost", "-m", "0"}, {"a", "b"}, {"a", "-w"}})
        EXPECT_THAT(trace(wrong), testing::StartsWith("Usage: "));
}

} // namespace
