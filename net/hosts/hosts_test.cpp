#include "net/hosts/hosts.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/printed.h"

#include <cstring>

#include <gtest/gtest.h>
#include <netdb.h>

namespace {

class Hosts : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memfs::mount("/mdd0");
        std::strcpy(eeprom_boot.appdrive, "mdd0");
        fs_store_text("/mdd0/etc/hosts", "# comment 10.0.0.1\n"
                                         "nvr 10.0.0.2\r\n"
                                         "a-name-of-more-than-31-characters 10.0.0.3\n"
                                         "wrong 10.0.0\n"
                                         "lonely\n"
                                         "gate 10.0.0.4 and more\n");
        fs_store_text("/mdd0/ETC/PROFILES.INI", "station secret COM2 01234 10.1.0.0 255.255.0.0\n"
                                                "short secret COM2 01234 10.1.0.0 255.255.0\n");
        net_hosts_load();
        net_profiles_load();
    }
};

TEST_F(Hosts, TheFileNamesHostsAndWhatIsWrongInItIsPassedOver) {
    EXPECT_EQ(net_hosts_load(), -1) << "twice";
    char names[200];
    sv_full_value("hosts", names, sizeof names, false, false, false);
    EXPECT_STREQ(names, R"("HOME","localhost","nvr","gate")");
    ip_address address{};
    EXPECT_EQ(net_resolve("NVR", &address), 0);
    EXPECT_EQ(address, (ip_address{10, 0, 0, 2}));
    EXPECT_EQ(net_resolve("home", &address), 0);
    EXPECT_EQ(address, (ip_address{127, 0, 0, 1}));
    EXPECT_EQ(net_resolve("192.0.2.7", &address), 0);
    EXPECT_EQ(address, (ip_address{192, 0, 2, 7}));
    EXPECT_EQ(net_host_find("wrong", &address), -1);
}

TEST_F(Hosts, ProfilesKeepTheirPasswords) {
    char names[100];
    sv_full_value("profile_name", names, sizeof names, false, false, false);
    EXPECT_STREQ(names, R"("Ethernet","station")");
    ASSERT_NE(net_profile_find("STATION"), nullptr);
    EXPECT_EQ(net_profile_find("STATION")->lan, (ip_address{10, 1, 0, 0}));
    EXPECT_TRUE(net_pap_check("station", "secret"));
    EXPECT_FALSE(net_pap_check("station", "secre"));
    EXPECT_FALSE(net_pap_check("Station", "secret"));
    const std::string shown = printed(net_profiles_print);
    EXPECT_NE(shown.find("\tPassword=******\r\n\tLAN Address=010.001.000.000"), std::string::npos);
    EXPECT_EQ(shown.find("secret"), std::string::npos);
}

} // namespace
