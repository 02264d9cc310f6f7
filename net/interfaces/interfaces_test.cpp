#include "net/interfaces/state.h"

#include "tests/support/home.h"

#include <gtest/gtest.h>

namespace {

TEST(Interfaces, HaveTwoNames) {
    for (const auto &[given, port] :
         std::initializer_list<std::pair<const char *, const char *>>{{"Ether1", "eth0"},
                                                                      {"Ether2", "eth1"},
                                                                      {"Loopback", "lo0"},
                                                                      {"eth1", "eth1"},
                                                                      {"Ether0", "Ether0"},
                                                                      {"Ether", "Ether"},
                                                                      {"Ether1x", "Ether1x"}})
        EXPECT_EQ(netmgr::port_name(given), port);
}

// A port without a cable is there, and has nothing.
TEST(Interfaces, TellWhatTheyHave) {
    const test_home home("[network]\neth0 = none\n");
    EXPECT_EQ(net_device_ready("ethernet"), -1) << "before the network is up";
    EXPECT_EQ(net_device_ready("Loopback"), 1);
    netmgr_init(1);
    EXPECT_EQ(net_if_add("eth0", "unit-E0"), 0);
    EXPECT_EQ(net_if_add("eth1", "unit-E1"), -1) << "no room";
    EXPECT_EQ(net_device_ready("ethernet"), 0);
    EXPECT_EQ(net_if_up("Ether1"), 0);
    EXPECT_EQ(net_device_ready("ethernet"), 1);
    EXPECT_EQ(net_link_status_get("eth0"), 0);
    ip_address address{};
    EXPECT_EQ(net_eth_addrs_get("eth0", &address, nullptr, nullptr), -1);
    EXPECT_EQ(net_eth_addrs_set("eth0", {10, 0, 0, 2}, {}, {255, 0, 0, 0}, {}), -1);
    EXPECT_EQ(net_primary_if_get(), "eth0");
    char name[9];
    for (const auto &[given, told] :
         {std::pair{"camera.x", "camera.x"}, std::pair{"camera.xy", "TOO.LONG"}}) {
        net_hostname_default_set(given);
        net_hostname_get(name, sizeof name);
        EXPECT_STREQ(name, told);
    }
}

} // namespace
