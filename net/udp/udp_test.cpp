#include "net/udp/udp.h"

#include "fs/posix/posix.h"
#include "net/firewall/state.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "tests/support/in_task.h"

#include <string>

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t local = 0x7f000001;

template <typename Value> Value ask(int socket, udp_control what, Value value = {}) {
    EXPECT_EQ(udp_ioctl(socket, what, &value), 0) << what;
    return value;
}

std::string heard(int socket) {
    std::string text(100, '\0');
    const int count = udp_read(socket, text.data(), text.size());
    return count < 0 ? "none" : text.substr(0, static_cast<std::size_t>(count));
}

struct receiver {
    explicit receiver(const char *name = "udp/0") : socket(udp_open(name, posix::RDONLY)) {
        port = ask<std::uint16_t>(socket, UDP_GET_LOCAL_PORT);
        ask(socket, UDP_SET_BLOCKING, 0);
    }
    ~receiver() { udp_close(socket); }
    receiver(const receiver &) = delete;
    receiver &operator=(const receiver &) = delete;

    int socket;
    std::uint16_t port;
};

TEST(Udp, AnswersWhoeverWasHeardLast) {
    const receiver here;
    const std::string path = "/tool/udp/" + std::to_string(here.port) + "/localhost";
    const int there = posix::open(path.c_str(), posix::RDWR);
    ASSERT_GE(there, 0);
    EXPECT_EQ(ask(here.socket, UDP_WAIT_READABLE, 0), 0);
    EXPECT_EQ(posix::write(there, "question", 8), 8);
    EXPECT_EQ(ask(here.socket, UDP_WAIT_READABLE, 10), 1);
    EXPECT_EQ(heard(here.socket), "question");
    EXPECT_EQ(ask<std::uint32_t>(here.socket, UDP_GET_ADDRESS), local);
    const sock_block pieces[] = {std::string_view("an"), std::string_view("swer")};
    udp_datagram answer{pieces, 2};
    EXPECT_EQ(udp_ioctl(here.socket, UDP_SEND, &answer), 6);
    char text[10];
    EXPECT_EQ(posix::read(there, text, sizeof text), 6);
    EXPECT_EQ(posix::read(there, text, sizeof text), -1);
    EXPECT_EQ(os_error(), OS_EAGAIN);
    EXPECT_EQ(posix::close(there), 0);
    EXPECT_EQ(udp_send_once("127.0.0.1", here.port, "", 0), 0);
    EXPECT_EQ(heard(here.socket), "");
}

TEST(Udp, OnlyWellFormedNamesOpen) {
    for (const char *name :
         {"udp/", "Udp/x", "udp", "udp/65536", "udp/4294967300", "udp/5000/no..such"})
        EXPECT_EQ(udp_open(name, posix::RDWR), -1) << name;
    const int socket = udp_open("\\udp\\5000\\127.0.0.1", posix::WRONLY);
    EXPECT_EQ(ask<std::uint16_t>(socket, UDP_GET_PORT), 5000);
    int hops = 300;
    EXPECT_EQ(udp_ioctl(socket, UDP_SET_MULTICAST_TTL, &hops), -1);
    EXPECT_EQ(udp_ioctl(socket, 4, &hops), -1);
    EXPECT_EQ(udp_close(socket), 0);
    EXPECT_EQ(udp_close(socket), -1);
    EXPECT_EQ(udp_ioctl(socket, UDP_GET_SOCKET, &hops), -1);
}

TEST(Udp, ClosingEndsAReadThatWaits) {
    for (int i = 0; i < 200; ++i) {
        const int socket = udp_open("udp/0", posix::RDONLY);
        kernel::semaphore over;
        in_task([&] {
            EXPECT_EQ(heard(socket), "none");
            EXPECT_EQ(os_error(), OS_EBADF);
            over.post();
        });
        EXPECT_EQ(udp_close(socket), 0);
        over.wait();
    }
}

TEST(Udp, AConnectedEndpointHearsItsPeerOnly) {
    const receiver peer;
    const receiver stranger;
    const int socket = udp_connected_open("udp/127.0.0.1", 0, peer.port, posix::RDONLY);
    const std::uint16_t port = ask<std::uint16_t>(socket, UDP_GET_LOCAL_PORT);
    EXPECT_EQ(udp_write(socket, "hello", 5), 5);
    EXPECT_EQ(heard(peer.socket), "hello");
    EXPECT_EQ(udp_send_once("127.0.0.1", port, "false", 5), 5);
    EXPECT_EQ(udp_write(peer.socket, "true", 4), 4);
    EXPECT_EQ(heard(socket), "true");
    EXPECT_EQ(heard(socket), "none");
    udp_close(socket);
}

TEST(Udp, AGroupIsHeardByAllItsMembers) {
    const std::uint16_t port = receiver().port;
    const std::string name = "udp/" + std::to_string(port) + "/239.255.7.7";
    const int members[] = {udp_mcast_open(name.c_str(), posix::RDONLY),
                           udp_mcast_open(name.c_str(), posix::RDONLY)};
    const int sender = udp_mcast_open(name.c_str(), posix::WRONLY);
    if (udp_write(sender, "all", 3) != 3) GTEST_SKIP() << "no network for multicasts";
    for (const int each : members) {
        EXPECT_EQ(ask(each, UDP_WAIT_READABLE, 1), 1);
        EXPECT_EQ(heard(each), "all");
        udp_close(each);
    }
    udp_close(sender);
}

TEST(Udp, WhomTheFirewallRefusesIsntHeard) {
    const std::uint16_t port = receiver().port;
    const receiver open(("udp/" + std::to_string(port)).c_str());
    {
        const auto rules = firewall::state().lock();
        rules->is_started = true;
        rules->udp.user[0] = {1, 2};
    }
    udp_send_once("127.0.0.1", port, "refused", 7);
    EXPECT_EQ(ask(open.socket, UDP_WAIT_READABLE, 0), 0);
    udp_send_once("127.0.0.1", port, "refused", 7);
    EXPECT_EQ(heard(open.socket), "none");
    firewall_open_udp_port(port);
    udp_send_once("127.0.0.1", port, "let in", 6);
    EXPECT_EQ(heard(open.socket), "let in");
    *firewall::state().lock() = {};
}

} // namespace
