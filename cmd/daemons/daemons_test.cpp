#include "cmd/daemons/daemons.h"

#include "cmd/daemons/connections.h"
#include "net/firewall/firewall.h"
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "runtime/servant/servant.h"
#include "runtime/threads/threads.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/tcp_pair.h"

#include <algorithm>
#include <utility>

#include <unistd.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <gtest/gtest.h>

namespace {

TEST(Daemons, ReadsSectionsOfTheIniFile) {
    const auto found = daemon_parse_ini("port=1\r\n"
                                        "# [Comment]\r\n"
                                        "[Tills]\r\n"
                                        "port = 5100\r\n"
                                        "reply_path = /tool/pipe/port\r\n"
                                        "filter_text= a b\r\n"
                                        "n_fields = 1\r\n"
                                        "field = till 4 id\r\n"
                                        "[Scripts]\n"
                                        "cscript = report.c\n"
                                        "field = one too many\n"
                                        "port = 5101\n",
                                        10);
    ASSERT_EQ(found.size(), 2U);
    EXPECT_EQ(found[0].name, "Tills");
    EXPECT_EQ(found[0].port, 5100);
    EXPECT_EQ(found[0].reply_path, "/tool/pipe/port");
    EXPECT_EQ(found[0].path1, "srvpath");
    EXPECT_EQ(found[0].filter_text, " a b");
    ASSERT_EQ(found[0].fields.size(), 1U);
    EXPECT_EQ(found[0].fields[0].size, 4);
    EXPECT_EQ(found[1].cscript, "report.c"); // though it contains "port"
    EXPECT_EQ(found[1].port, 0);             // reading ended at the surplus field
    EXPECT_TRUE(found[1].fields.empty());

    EXPECT_EQ(daemon_parse_ini("[a]\n[b]\n[c]\n", 2).size(), 2U);

    const auto odd = daemon_parse_ini("[a]\nn_fields=-5\nport=1\nn_fields=2\nfield=x 1 d\n"
                                      "field=y 1 d\nn_fields=1\nport=2\n",
                                      2);
    EXPECT_EQ(odd[0].port, 1);
    EXPECT_EQ(odd[0].fields.size(), 1U);
}

sockaddr_in local_address(int port, in_addr_t host = INADDR_LOOPBACK) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(host);
    return address;
}

int connect_from(in_addr_t host, int port) {
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in own = local_address(0, host);
    const sockaddr_in unit = local_address(port);
    EXPECT_EQ(bind(client, reinterpret_cast<const sockaddr *>(&own), sizeof own), 0);
    EXPECT_EQ(connect(client, reinterpret_cast<const sockaddr *>(&unit), sizeof unit), 0);
    const timeval patience{0, 300'000};
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    return client;
}

// Whether the unit served and closed a new connection, or left it waiting.
bool is_served(int port) {
    const int client = connect_from(INADDR_LOOPBACK, port);
    char answer = 0;
    const bool served = recv(client, &answer, 1, 0) == 1 && recv(client, &answer, 1, 0) == 0;
    close(client);
    return served;
}

TEST(Daemons, ListenersWaitForEndedTasksToBeReclaimed) {
    static kernel::semaphore gate{0};
    servant_request({.kind = servant_kind::call, .function = [] { gate.wait(); }}, true);
    daemon_entry greeter;
    greeter.name = "greeter";
    const int port = free_port();
    greeter.port = port - machine::port_offset();
    greeter.handler = [](int peer, const daemon_entry &) { send(peer, "!", 1, MSG_NOSIGNAL); };
    ASSERT_EQ(daemon_start(greeter), 0);
    kernel::settle();
    for (int i = 0; i < 256; ++i) ASSERT_TRUE(is_served(port)) << i;
    EXPECT_FALSE(is_served(port));
    gate.post();
    kernel::advance(100);
    EXPECT_TRUE(is_served(port));
}

TEST(Daemons, AThreadServesTheNextConnectionAndEndsWhenNoneComes) {
    static std::vector<std::string> names;
    static std::vector<std::uint32_t> flags;
    daemon_entry greeter;
    greeter.name = "greeter";
    const int port = free_port();
    greeter.port = port - machine::port_offset();
    greeter.reuses_threads = true;
    greeter.handler = [](int peer, const daemon_entry &) {
        names.emplace_back(os_thread_current_name());
        flags.push_back(std::exchange(OS_THREAD_CURRENT_POINTER()->access_flag, 1));
        send(peer, "!", 1, MSG_NOSIGNAL);
    };
    const auto ready = [] {
        kernel::settle();
        return std::ranges::count(kernel::thread_list(), "srv-ready", &kernel::thread_info::name);
    };
    ASSERT_EQ(daemon_start(greeter), 0);
    kernel::settle();
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(is_served(port));
        EXPECT_EQ(ready(), 1);
    }
    ASSERT_EQ(names.size(), 2U);
    EXPECT_NE(names[0], names[1]);
    EXPECT_EQ(flags, std::vector<std::uint32_t>(2, 0));
    kernel::advance(10'000);
    EXPECT_EQ(ready(), 0);
    EXPECT_TRUE(is_served(port));
}

TEST(Daemons, ClientsWithManyConnectionsDoNotLockOutTheOthers) {
    static kernel::semaphore gate{0};
    daemon_entry idler;
    idler.name = "idler";
    const int port = free_port();
    idler.port = port - machine::port_offset();
    idler.handler = [](int peer, const daemon_entry &) {
        send(peer, "!", 1, MSG_NOSIGNAL);
        gate.wait();
    };
    ASSERT_EQ(daemon_start(idler), 0);
    kernel::settle();
    std::vector<int> open;
    const auto enters = [&](in_addr_t host) {
        open.push_back(connect_from(host, port));
        char greeting = 0;
        return recv(open.back(), &greeting, 1, 0) == 1;
    };
    int places = 0;
    while (places < 256 && enters(INADDR_LOOPBACK)) ++places;
    EXPECT_EQ(places, 224);
    for (const in_addr_t other : {INADDR_LOOPBACK + 1, INADDR_LOOPBACK + 2}) {
        for (int i = 0; i < 2; ++i, ++places) EXPECT_TRUE(enters(other));
        EXPECT_FALSE(enters(other));
    }
    for (int i = 0; i < places; ++i) gate.post();
    kernel::settle();
    EXPECT_TRUE(enters(INADDR_LOOPBACK));
    gate.post();
    for (const int each : open) close(each);
}

TEST(Daemons, WhoIsShutOutAfterwardsIsDisconnectedAMinuteLater) {
    firewall_init();
    daemon_entry listener;
    listener.name = "listener";
    const int port = free_port();
    listener.port = port - machine::port_offset();
    listener.handler = [](int peer, const daemon_entry &) {
        const kernel::outside_kernel waiting;
        char ignored = 0;
        recv(peer, &ignored, 1, 0);
    };
    ASSERT_EQ(daemon_start(listener), 0);
    kernel::settle();
    const int own = connect_from(INADDR_LOOPBACK, port);
    const int other = connect_from(INADDR_LOOPBACK + 1, port);
    const auto is_in = [](int client) {
        char answer = 0;
        return recv(client, &answer, 1, 0) < 0;
    };
    EXPECT_TRUE(is_in(other)); // the first wait, so that both are served
    ASSERT_EQ(set_sysvar("firewall_open_ip[0]", "10.0.0.0/8"), 0);
    kernel::advance(59'000);
    shut_out_clients();
    EXPECT_TRUE(is_in(other));
    kernel::advance(1'000);
    shut_out_clients();
    EXPECT_FALSE(is_in(other));
    EXPECT_TRUE(is_in(own));
    set_sysvar("firewall_open_ip[0]", "0.0.0.0");
    close(own);
    close(other);
}

} // namespace
