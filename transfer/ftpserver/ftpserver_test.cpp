#include "transfer/ftpserver/internal.h"

#include "net/firewall/firewall.h"
#include "platform/kernel/kernel.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/tcp_pair.h"

#include <gtest/gtest.h>

namespace {

// A recording may take an hour, long after the daemon has ended the line for commands.
TEST(FtpServer, WhoIsShutOutGetsNoMoreOfHisFile) {
    firewall_init();
    const tcp_pair commands;
    ftpserver::data_line data(commands.server, {127, 0, 0, 2});
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK + 1);
    const int his = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    ASSERT_EQ(bind(his, reinterpret_cast<sockaddr *>(&place), sizeof place), 0);
    ASSERT_EQ(listen(his, 1), 0);
    socklen_t length = sizeof place;
    getsockname(his, reinterpret_cast<sockaddr *>(&place), &length);
    data.use_port(ntohs(place.sin_port));
    ASSERT_TRUE(data.connect());
    ASSERT_EQ(set_sysvar("firewall_open_ip[0]", "10.0.0.0/8"), 0);
    EXPECT_TRUE(data.send("a", 1));
    kernel::advance(60'000);
    EXPECT_FALSE(data.send("b", 1));
    set_sysvar("firewall_open_ip[0]", "0.0.0.0");
    close(his);
}

} // namespace
