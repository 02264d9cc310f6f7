#include "cmd/daemons/daemons.h"

#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "runtime/servant/servant.h"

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

int free_port() {
    const int probe = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in own{};
    own.sin_family = AF_INET;
    socklen_t length = sizeof own;
    bind(probe, reinterpret_cast<sockaddr *>(&own), length);
    getsockname(probe, reinterpret_cast<sockaddr *>(&own), &length);
    close(probe);
    return ntohs(own.sin_port);
}

// Whether the unit served and closed a new connection, or left it waiting.
bool is_served(int port) {
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in unit{};
    unit.sin_family = AF_INET;
    unit.sin_port = htons(static_cast<std::uint16_t>(port));
    unit.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(client, reinterpret_cast<sockaddr *>(&unit), sizeof unit), 0);
    const timeval patience{0, 300'000};
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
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

} // namespace
