/*
 * Exercises the firewall through its public functions and its variables, set by name, on a file
 * system in memory. The firewall is started once for the whole run, and each test then begins with
 * empty rules. The volume's contents, the text saved last and the flags about the file carry over
 * from test to test. Tests of the file simulate a missing, unreadable or unwritable drive and then
 * look at which rules hold.
 */
#include "net/firewall/firewall.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "net/firewall/state.h"
#include "runtime/timers/timers.h"
#include "tests/support/printed.h"

#include <gtest/gtest.h>

namespace {

class Firewall : public testing::Test {
  protected:
    void SetUp() override {
        // Once only, because firewall_init registers the variables. With no writes left it can't
        // store its defaults, so the settings don't count as known yet.
        static const bool started = [] {
            memfs::mount("/SAFE_UPD");
            memfs::the_volume().writes_left = 0; // the card isn't there yet
            firewall_init();
            memfs::the_volume().writes_left = -1;
            return true;
        }();
        ASSERT_TRUE(started);
        // Not 0, since firewall_print_log passes over events whose time is 0.
        timer_set_wall_seconds(1'000'000);
        const auto rules = firewall::state().lock();
        *rules = {};
        // The reset has cleared this too, and without it the checks would let everything pass.
        rules->is_started = true;
    }
    static std::string log() { return printed(firewall_print_log); }
};

// The first arrival finds a file it can't read and must leave it alone; the second one loads it.
// This needs a run in which nothing was saved before: a successful save marks the settings as
// known, and then the file isn't loaded.
TEST_F(Firewall, ACardThatComesLateKeepsRulesThatCantBeRead) {
    constexpr char file[] = "/SAFE_UPD/appdrive/etc/firewall.dat";
    fs_mkdir_parents(file);
    fs_store_text(file, "open_ip=10.0.0.0\nsubnet=255.0.0.0\n");
    memfs::the_volume().unreadable = "/appdrive/etc/firewall.dat";
    firewall_drive_arrived();
    memfs::the_volume().unreadable.clear();
    firewall_drive_arrived();
    EXPECT_EQ(firewall_check_ip({192, 0, 2, 9}), -1);
}

TEST_F(Firewall, AMistypedAddressLetsNobodyElseIn) {
    EXPECT_EQ(firewall_check_ip({192, 0, 2, 9}), 0);
    EXPECT_EQ(set_sysvar("firewall_open_ip[0]", "10.1.2.3/24"), 0);
    char text[20];
    find_sysvar_value("firewall_subnet[0]", text, sizeof text, false);
    EXPECT_STREQ(text, "255.255.255.0");
    for (const char *wrong : {"10.1.2", "10.1.2.3/33", "10.1.2.3/", "x"}) {
        EXPECT_EQ(set_sysvar("firewall_open_ip[0]", wrong), -1) << wrong;
        EXPECT_EQ(firewall_check_ip({10, 1, 2, 200}), 0) << wrong;
        EXPECT_EQ(firewall_check_ip({10, 1, 3, 1}), -1) << wrong;
        find_sysvar_value("firewall_open_ip[0]", text, sizeof text, false);
        EXPECT_STREQ(text, "10.1.2.0") << wrong;
    }
    EXPECT_EQ(firewall_check_ip({127, 0, 0, 1}), 0);
    EXPECT_NE(log().find("rejecting IP address 10.1.3.1"), std::string::npos);
}

TEST_F(Firewall, AnAddressWithoutASubnetIsOneHost) {
    const auto lets_in = [](const ip_address &host) { return firewall_check_ip(host) == 0; };
    set_sysvar("firewall_open_ip[0]", "10.0.0.0/8");
    // The /8 of the former address must not carry over to this one.
    set_sysvar("firewall_open_ip[0]", "192.0.2.77");
    EXPECT_TRUE(lets_in({192, 0, 2, 77}));
    EXPECT_FALSE(lets_in({192, 0, 2, 78}));
    set_sysvar("firewall_subnet[0]", "255.255.255.0");
    EXPECT_TRUE(lets_in({192, 0, 2, 78}));
    set_sysvar("firewall_open_ip[0]", "10.1.2.3"); // its mask came first
    EXPECT_TRUE(lets_in({10, 1, 2, 4}));
    EXPECT_FALSE(lets_in({10, 1, 3, 4}));
    // The mask was used up by the address before, so this is a single host again.
    set_sysvar("firewall_open_ip[0]", "10.1.3.4");
    EXPECT_FALSE(lets_in({10, 1, 3, 5}));
}

TEST_F(Firewall, PortsAreOpenAsChosenOrOpenedByServices) {
    constexpr ip_address peer{192, 0, 2, 9};
    EXPECT_EQ(firewall_check_connection(peer, 80), 0);
    set_sysvar("firewall_tcp_min[0]", "80");
    EXPECT_EQ(firewall_check_connection(peer, 23), 0) << "half a range";
    set_sysvar("firewall_tcp_max[0]", "90");
    EXPECT_EQ(firewall_check_connection(peer, 80), 0);
    EXPECT_EQ(firewall_check_connection(peer, 23), -1);
    EXPECT_EQ(firewall_check_connection({127, 0, 0, 1}, 23), 0);
    // Entry 1 is still 0 to 0 and ends the list, so entry 2 isn't looked at.
    set_sysvar("firewall_tcp_max[2]", "30"); // behind the list's end
    EXPECT_EQ(firewall_check_connection(peer, 23), -1);
    // The range 80 to 90 has it already, so no slot is used; the 64 ports that follow get slots 0
    // to 63.
    EXPECT_EQ(firewall_open_port(85), -1);
    for (int port = 1000; port < 1064; ++port) EXPECT_EQ(firewall_open_port(port), port - 1000);
    EXPECT_EQ(firewall_open_port(1064), -2);
    EXPECT_EQ(firewall_check_connection(peer, 1063), 0);
    firewall_close_port(1063);
    EXPECT_EQ(firewall_check_connection(peer, 1063), -1);
    EXPECT_EQ(firewall_check_port(1063, 1, peer), 0) << "UDP";
}

TEST_F(Firewall, GroupsHaveTheirServicesAndQuotas) {
    constexpr ip_address peer{192, 0, 2, 9};
    // The 2 is a bit mask and means group 1. Group 0, mask 1, has no list and keeps to the general
    // UDP ports, which are all open here.
    firewall_add_udp_service(2, 67);
    EXPECT_EQ(firewall_check_port(67, 2, peer), 0);
    EXPECT_EQ(firewall_check_port(68, 2, peer), -1);
    EXPECT_EQ(firewall_check_port(68, 1, peer), 0);
    constexpr std::uint16_t web[] = {80};
    firewall_set_tcp_services(2, web);
    EXPECT_EQ(firewall_check_connection(peer, 23, 2), -1);
    EXPECT_EQ(firewall_check_connection(peer, 80, 2), 0);

    firewall_set_quota_groups(2);
    int service = 0;
    // Port 0x101 is service 31, and eight connections fill its quota. Port 0x102 is service 32
    // with a count of its own.
    for (int i = 0; i < 8; ++i) EXPECT_EQ(firewall_quota_open(0x101, 2, &service), 0);
    EXPECT_EQ(service, 31);
    EXPECT_EQ(firewall_quota_open(0x102, 2, &service), 0);
    EXPECT_EQ(firewall_quota_open(0x101, 2, &service), -1);
    EXPECT_EQ(firewall_quota_close(31), 0);
    EXPECT_EQ(firewall_quota_open(0x101, 2, &service), 0);
    // Nothing was opened for service 5, so there is no count to lower.
    EXPECT_EQ(firewall_quota_close(5), -1);
}

TEST_F(Firewall, SettingsSurviveARestart) {
    set_sysvar("firewall_open_ip[0]", "10.0.0.0/8");
    // Only the upper bound is set: half a range has to survive in its place, too.
    set_sysvar("firewall_udp_max[1]", "500");
    EXPECT_EQ(firewall_save(), 0);
    *firewall::state().lock() = {};
    EXPECT_TRUE(firewall::load_settings());
    const auto rules = firewall::state().lock();
    EXPECT_EQ(rules->permitted[0].address, 10U << 24);
    EXPECT_EQ(rules->permitted[0].mask_text, "255.0.0.0");
    EXPECT_EQ(rules->permitted[1].address, 0U);
    EXPECT_EQ(rules->udp.user[1].highest, 500);
}

TEST_F(Firewall, ANewDriveGetsTheSettingsAndAnUnreadableFileStays) {
    set_sysvar("firewall_open_ip[0]", "10.0.0.0/8");
    firewall_save();
    set_sysvar("firewall_open_ip[0]", "192.0.2.0/24"); // only tried out
    memfs::the_volume().nodes.clear();
    firewall_drive_arrived();
    EXPECT_TRUE(firewall::load_settings());
    EXPECT_EQ(firewall_check_ip({192, 0, 2, 9}), -1);

    // This lets everybody in, so the refusal below can only come from the file, which the arrival
    // must not have overwritten.
    set_sysvar("firewall_open_ip[0]", "0.0.0.0");
    memfs::the_volume().unreadable = "/appdrive/etc/firewall.dat";
    firewall_drive_arrived();
    memfs::the_volume().unreadable.clear();
    EXPECT_TRUE(firewall::load_settings());
    EXPECT_EQ(firewall_check_ip({192, 0, 2, 9}), -1);

    // What was saved while the drive was away.
    set_sysvar("firewall_open_ip[0]", "192.0.2.0/24");
    memfs::the_volume().writes_left = 0;
    // The save fails, but its text is remembered and written at the next arrival, in place of the
    // rules tried out since.
    EXPECT_EQ(firewall_save(), -1);
    memfs::the_volume().writes_left = -1;
    set_sysvar("firewall_open_ip[0]", "10.0.0.0/8"); // only tried out
    firewall_drive_arrived();
    EXPECT_TRUE(firewall::load_settings());
    EXPECT_EQ(firewall_check_ip({192, 0, 2, 9}), 0);
}

} // namespace
