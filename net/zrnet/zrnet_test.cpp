#include "net/zrnet/internal.h"

#include "net/ipv4/ipv4.h"

#include <gtest/gtest.h>

namespace {

TEST(Network, WhatCantBeRightIsLeftOut) {
    const struct {
        const char *given; // address, netmask, gateway
        const char *used;
    } cases[] = {
        {"192.168.1.10 255.255.255.0 192.168.1.1", "192.168.1.10 255.255.255.0 192.168.1.1"},
        {"192.168.1.10 255.255.255.0 10.0.0.1", "192.168.1.10 255.255.255.0 0.0.0.0"},
        {"192.168.1.10 255.0.255.0 192.168.1.1", "0.0.0.0 255.0.255.0 192.168.1.1"},
        {"172.16.1.10 0.0.0.0 172.16.0.1", "172.16.1.10 255.255.0.0 172.16.0.1"},
        {"0.0.0.0 0.0.0.0 10.0.0.1", "0.0.0.0 0.0.0.0 10.0.0.1"},
    };
    for (const auto &each : cases) {
        char words[3][16];
        std::sscanf(each.given, "%15s %15s %15s", words[0], words[1], words[2]);
        zrnet::interface_plan plan{
            "eth0", "-E0", *ip_parse(words[0]), *ip_parse(words[1]), *ip_parse(words[2]), {}};
        zrnet::check(plan);
        EXPECT_EQ(ip_text(plan.address) + " " + ip_text(plan.netmask) + " " + ip_text(plan.gateway),
                  each.used);
    }
}

} // namespace
