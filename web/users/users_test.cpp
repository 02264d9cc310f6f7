#include "web/users/users.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "fs/paths/paths.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "tests/support/clock.h"
#include "tests/support/in_task.h"
#include "web/realms/realms.h"
#include "web/realms/webrealms.h"
#include "web/users/state.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

class Users : public testing::Test {
  protected:
    void SetUp() override {
        test_clock::install();
        ASSERT_EQ(check_reboot(), SAFE_MODE_INIT);
        memfs::the_volume().nodes.clear();
        ASSERT_EQ(memfs::mount("/hdd0"), 0);
        fs_set_logname("/appdrive", "/hdd0");
        static const int registered = update_fs_register();
        ASSERT_EQ(registered, 0);
        ASSERT_EQ(fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
        ASSERT_EQ(posix::mkdir("/hdd0/ETC"), 0);
    }
    void TearDown() override {
        fs_umount("/SAFE_UPD");
        fs_umount("/hdd0");
    }

    static void put(const char *name, const std::string &text) {
        const int file = posix::open((std::string("/hdd0/ETC/") + name).c_str(),
                                     posix::WRONLY | posix::CREAT | posix::TRUNC);
        ASSERT_GE(file, 0);
        posix::write(file, text.data(), text.size());
        posix::close(file);
    }
    // The users of a realm after the unit has started.
    static std::string start(const char *realm) {
        {
            const accounts held;
            account_data(held) = {};
        }
        in_task(useracc_init);
        kernel::advance(3'000); // it waits for a drive that is missing
        return users_of(realm);
    }
    static std::string users_of(const char *name) {
        const accounts held;
        std::string users;
        if (const user_realm *realm = user_realm_find(held, name, false))
            for (const user_record &each : realm->users) users += each.name + " ";
        return users;
    }
};

const std::string digest(32, 'a');

TEST_F(Users, DefaultsOfEveryFileCountAtTheFirstStartOnly) {
    put("USERS.INI", "[Telnet]\r\ndef_user = ann = secret\r\nren\xC3\xA9 = secret\r\n");
    put("WEB.INI", "[Pages]\r\ndef_user = bob=secret\r\n");
    EXPECT_EQ(start("Telnet"), "ann ren\xC3\xA9 ");
    parse_realm_ini_file("/hdd0/ETC/WEB.INI", nullptr);
    EXPECT_EQ(users_of("Pages"), "bob ");
    const std::string kept = users_changed_here();
    EXPECT_NE(kept.find("\tann\t"), kept.npos);
    EXPECT_EQ(kept.find("ren"), kept.npos) << "his file adds him again";

    put("USERS.INI", "[Telnet]\r\ndef_user = eve = secret\r\nren\xC3\xA9 = secret\r\n");
    EXPECT_EQ(start("Telnet"), "ann ren\xC3\xA9 ");
    EXPECT_EQ(users_of("Pages"), "bob ");
}

TEST_F(Users, AccountsSurviveAPowerCutOfOlderFirmware) {
    const std::string line = "Telnet\tann\t" + digest + "\tnone\t0|0\t0|0\r\n";
    for (const std::string &broken : {std::string(16384, '\0'), line + "Telnet\tbob\t" + digest}) {
        put("USER.DB", broken);
        put("USERDB.BAK", line + line.substr(0, 7) + "eve" + line.substr(10));
        EXPECT_EQ(start("Telnet"), "ann eve ");
        EXPECT_LT(posix::open("/hdd0/ETC/USERDB.BAK", posix::RDONLY), 0);
        EXPECT_EQ(start("Telnet"), "ann eve ");
    }
}

TEST_F(Users, AccountsThatCannotBeReadOpenNothing) {
    std::strcpy(eeprom_boot.password, "letmein");
    const auto enter = [](const char *password) { return validate_user("ann", password, -1); };
    EXPECT_EQ(start("Serial"), "");
    EXPECT_FALSE(realm_requires_login("Serial")); // a unit that never had accounts
    EXPECT_FALSE(enter("letmein"));
    put("USERS.INI", "[Serial]\r\nann = secret\r\n");
    EXPECT_EQ(start("Serial"), "ann ");
    EXPECT_FALSE(enter("letmein"));

    fs_umount("/hdd0"); // the card is pulled
    EXPECT_EQ(start("Serial"), "");
    EXPECT_TRUE(realm_requires_login("Serial"));
    EXPECT_FALSE(realm_requires_login("Telnet"));
    EXPECT_FALSE(enter("secret"));
    EXPECT_TRUE(enter("letmein"));

    ASSERT_EQ(fs_mount("", "/hdd0", "MEM_FS"), 0); // and put in again
    useracc_drive_arrived();
    EXPECT_EQ(users_of("Serial"), "ann ");
    EXPECT_TRUE(enter("secret"));
    EXPECT_FALSE(enter("letmein"));

    {
        const accounts held;
        user_realm_find(held, "Serial", false)->users.clear();
    }
    EXPECT_TRUE(write_users());
    EXPECT_FALSE(realm_requires_login("Serial")); // whoever deletes the last one opens it
}

// Somebody wrote "digest" where a number belongs, and nobody noticed that all was open.
TEST_F(Users, ARealmWhoseTypeIsAWordBarsStrangersAndNobodyElse) {
    constexpr ip_address somebody{192, 168, 0, 9};
    const struct {
        const char *viewers, *operators;         // the types of these realms
        const char *for_pictures, *for_settings; // in which of them a stranger has to log in
    } cases[] = {
        {"2", "2", "Viewers", "Operators"}, // ann's accounts keep the digests of this start
        {"digest", "\"Digest\"", "Viewers", "Operators"},
        {"digest", "2", "Operators", "Operators"}, // as before: they may have no account there
        {"2", "basic", "Viewers", "Operators"},
        {"3", "basic", "", "Operators"},
        {"none", "none", "", ""},
        {"0", "0", "", ""},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(std::string(each.viewers) + ", " + each.operators);
        const auto section = [](const char *name, const char *object, const char *type) {
            return std::string("[") + name + "]\nobject = " + object + "\nauth_type = " + type +
                   "\nconnection_type = 2\nann = secret\n";
        };
        put("WEB.INI", section("Viewers", "display_pic.cgi", each.viewers) +
                           section("Operators", "root", each.operators));
        start("");
        const_cast<std::vector<web_realm> &>(web_realms()).clear();
        parse_realm_ini_file("/hdd0/ETC/WEB.INI", parse_web_realm_access);
        const auto asking = [&](const char *path) {
            const realm_match match = realm_find(somebody, path, nullptr);
            return match.result == access_result::allowed ? "" : match.realm;
        };
        EXPECT_EQ(asking("/display_pic.cgi"), each.for_pictures);
        EXPECT_EQ(asking("/x.frm?a=1"), each.for_settings);
        // Other units can't log in: their sirens and recordings go on.
        EXPECT_EQ(realm_admits_unit(somebody, "/x.frm?a=1"), *each.operators != '2');
        const realm_match ann = realm_find(somebody, "/x.frm?a=1", "YW5uOnNlY3JldA==");
        EXPECT_EQ(ann.result == access_result::allowed, *each.operators != '2');
        const realm_match monitor = realm_find({127, 0, 0, 1}, "/x.frm?a=1", nullptr);
        EXPECT_EQ(monitor.result == access_result::allowed, *each.operators != '2');
        EXPECT_EQ(realm_user_cameras(ann.realm, ann.user, camera_kind::live), "1-999");
    }
}

// Of the oldest firmware.
TEST_F(Users, TheOldPasswordFileCountsWhereTheNewOneCannotBeRead) {
    put("USERS", "# ann letmein\r\nann secret of hers\r\nbob\r\n");
    EXPECT_EQ(start("Serial"), "");
    put("USERS.INI", "[Serial]\r\neve = secret\r\n");
    memfs::the_volume().unreadable = "/ETC/USERS.INI";
    EXPECT_EQ(start("Serial"), "ann ");
    memfs::the_volume().unreadable.clear();
    EXPECT_TRUE(validate_user("ann", "secret", -1));
    EXPECT_EQ(start("Serial"), "eve ");
}

// Default users must not take the place of accounts that can't be read for a moment.
TEST_F(Users, AccountsOutliveABriefReadFailure) {
    put("USERS.INI", "[Serial]\r\nann = secret\r\n");
    EXPECT_EQ(start("Serial"), "ann ");
    put("USERS.INI", "[Serial]\r\ndef_user = guest=guest\r\n");
    memfs::the_volume().unreadable = "/ETC/USER.DB";
    EXPECT_EQ(start("Serial"), "");
    memfs::the_volume().unreadable.clear();
    write_users();
    EXPECT_EQ(start("Serial"), "ann ");
}

// The unit was started with a new card.
TEST_F(Users, ACardThatComesBackKeepsItsAccounts) {
    EXPECT_EQ(start("Serial"), "");
    put("USER.DB", "Serial\tann\tx\tnone\r\n");
    useracc_drive_arrived();
    EXPECT_EQ(start("Serial"), "ann ");
}

TEST_F(Users, ANewDriveGetsTheAccounts) {
    put("USERS.INI", "[FTP]\r\npath = hdd0/video -r\r\nann = secret\r\n");
    EXPECT_EQ(start("FTP"), "ann ");
    memfs::the_volume().nodes.clear();
    memfs::the_volume().write_ms = 1000;
    in_task(useracc_drive_arrived);
    bool is_answered = false;
    in_task([&] { is_answered = users_of("FTP") == "ann "; });
    EXPECT_TRUE(is_answered) << "logins wait for a slow card";
    kernel::advance(60'000);
    memfs::the_volume().write_ms = 0;
    EXPECT_EQ(start("FTP"), "ann ");
    EXPECT_FALSE(ftp_check_path_access("FTP", "/hdd0/etc/x", ftp_access::read));

    // Also one with another unit's accounts to which the application moves.
    ASSERT_EQ(memfs::mount("/hdd1"), 0);
    ASSERT_EQ(fs_store_text("/hdd1/ETC/USER.DB", "others"), 0);
    fs_set_logname("/appdrive", "/hdd1");
    useracc_drive_arrived();
    EXPECT_TRUE(fs_read_text("/hdd1/ETC/USER.DB").value_or("").starts_with("FTP\tann\t"));
}

} // namespace
