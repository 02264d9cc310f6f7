/*
 * Sends queries to the account pages and checks both what they answer and what the store keeps.
 * ask() calls a page's handler over a socket pair and returns the body. The fixture begins with
 * two empty realms in memory, while the volume is mounted once for the process and keeps its files
 * from test to test. A new start, a slow drive and one that refuses writes are played by setting
 * account_data and the volume's fields.
 */
#include "web/useradmin/useradmin.h"

#include "fs/posix/descriptor.h"
#include "fs/testing/memfs.h"
#include "tests/support/in_task.h"
#include "tests/support/tcp_pair.h"
#include "web/http/internal.h"
#include "web/realms/realms.h"
#include "web/server/internal.h"
#include "web/users/state.h"
#include "web/users/users.h"

#include <gtest/gtest.h>

namespace {

// What a page answers, without its header.
std::string ask(const char *page, const std::string &query, const char *user = "operator") {
    // A static is initialised once, so the pages are registered at the first call and not again.
    static const bool added = (useradmin_init(), true);
    EXPECT_TRUE(added);
    const tcp_pair peers;
    web_request request;
    request.socket = peers.server;
    request.user = user;
    cgi_call(*cgi_find(page), query, request);
    const std::string answer = peers.heard();
    // The header ends with an empty line, whose four characters are skipped too.
    return answer.substr(answer.find("\r\n\r\n") + 4);
}

class UserAdmin : public testing::Test {
  protected:
    void SetUp() override {
        static const int mounted = memfs::mount("/SAFE_UPD") + memfs::mount("/appdrive");
        ASSERT_EQ(mounted, 0);
        const accounts held;
        account_data(held) = {};
        account_data(held).loaded = true;
        // With this set write_users doesn't load the store, so accounts that an earlier test left
        // on the volume stay out.
        account_data(held).store_read = true;
        user_realm_find(held, "Web", true)->auth = auth_type::basic;
        user_realm_find(held, "Digest", true)->auth = auth_type::digest;
    }
    // Lifts the limit on writes, which would otherwise last into the next test.
    void TearDown() override { memfs::the_volume().writes_left = -1; }
};

// The steps share one set of accounts, so their order matters: ann must be there before she is
// changed, and must be gone before the empty listing. "web" finds the realm "Web", a tab (%09) in
// a name is refused, livecams=ff reads back as cameras 1-8, and of a range with a line end and a
// tab behind the 3 only the 3 is kept.
TEST_F(UserAdmin, AccountsAreAddedChangedAndDeleted) {
    // 32 hexadecimal digits pass for a finished digest, which the Digest realm accepts where it
    // refuses "plain".
    const std::string digest(32, 'a');
    struct {
        const char *page;
        std::string query;
        const char *answer;
    } const steps[] = {
        {"useradmin.cgi", "realm=web&username=ann&password=x&livecams=ff&format=csv", "OK"},
        {"useradmin.cgi", "realm=Web&username=ann&password=x&format=csv", "FAIL"},
        {"useradmin.cgi", "realm=Web&username=a%09b&password=x&format=csv", "FAIL"},
        {"useradmin.cgi", "realm=Web&username=bob", "A password must be supplied when adding"},
        {"useradmin.cgi", "realm=Digest&username=eve&password=plain", "A password must be"},
        {"useradmin.cgi", "realm=Digest&username=eve&password=" + digest, "has been added."},
        {"userdetails.cgi", "realm=Web", "1,ann,00000000000000ff,0000000000000000\n"},
        {"userdetails.cgi", "realm=Web&rangeformat=range", "1,ann,\"1-8\",\"\"\n"},
        {"useradmin.cgi", "realm=Web&user=ann&username=anna&format=csv", "FAIL"},
        {"useradmin.cgi", "realm=Web&user=ann&livecamrange=3%0d%0aWeb%09eve", "details have been"},
        {"userdetails.cgi", "realm=Web&rangeformat=range", "1,ann,\"3\",\"\"\n"},
        {"pwdchange.cgi", "realm=Web&user=ann&oldpassword=y&newpassword=z", "was invalid."},
        {"pwdchange.cgi", "realm=Web&user=ann&oldpassword=x&newpassword=z", "has been changed."},
        {"pwdchange.cgi", "realm=Web&user=ann&oldpassword=z&newpassword=z", "unchanged."},
        {"useradmin.cgi", "realm=Web&user=\"ann\"&delete=1&format=csv", "OK"},
        {"userdetails.cgi", "realm=Web", "0,-,0000000000000000,0000000000000000\n"},
        {"realmdetails.cgi", "listlength=1", "1,Web,1,0,0\n"},
        {"realmdetails.cgi", "format=js", "this[2] = new realm(\"Digest\",2,0,0)"},
    };
    // A failed step doesn't end the loop, so one cause may show up in several later steps; look at
    // the first.
    for (const auto &each : steps) {
        const std::string answer = ask(each.page, each.query);
        EXPECT_NE(answer.find(each.answer), std::string::npos) << each.query << "\n" << answer;
    }
}

TEST_F(UserAdmin, StrangersMakeNoAccountsWhereSomebodyHasOne) {
    const std::string ann = "realm=Web&username=ann&password=x&format=csv";
    EXPECT_EQ(ask("useradmin.cgi", ann, http_no_user), "OK"); // somebody has to begin
    // Adding, changing and deleting are refused alike once ann exists.
    for (const char *query :
         {"username=eve&password=x", "user=ann&password=y", "user=ann&delete=1"})
        EXPECT_EQ(ask("useradmin.cgi", std::string("realm=Web&format=csv&") + query, http_no_user),
                  "FAIL")
            << query;
    // Changing a password stays open to a caller without a login, because the old password is
    // asked for.
    EXPECT_NE(ask("pwdchange.cgi", "realm=Web&user=ann&oldpassword=x&newpassword=y", http_no_user)
                  .find("has been changed."),
              std::string::npos);
}

TEST_F(UserAdmin, WhoeverHadALoginKeepsIt) {
    const auto logs_in = [](const std::string &login) {
        return check_user_password("Web", login, credential_kind::text) == password_result::match;
    };
    ASSERT_TRUE(add_upw("Web", "old = " + md5_to_hex("secret"))); // a digest without salt
    // Only the cameras change here, so the hash without salt has to stay as it was.
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&user=old&livecamrange=1&format=csv"), "OK");
    EXPECT_TRUE(logs_in("old:secret"));
    // Longer than the 32 characters that are hashed: the whole password must still match what was
    // made from its beginning.
    const std::string password(40, 'x');
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&username=ann&format=csv&password=" + password), "OK");
    EXPECT_TRUE(logs_in("ann:" + password));
}

TEST_F(UserAdmin, WhoWasDeletedStaysAwayThoughAFileNamesHim) {
    const std::string text = "[Web]\nauth_type = 1\nann = x\nbob = x\neve = x\n";
    const posix::descriptor file("/appdrive/web.ini", posix::WRONLY | posix::CREAT | posix::TRUNC);
    posix::write(file.fd(), text.data(), text.size());
    // Plays a start of the unit. The first one claims that the store was read, so write_users
    // replaces whatever an earlier test left; later ones have it load the store. The ini file
    // comes after that, as in useracc_init.
    const auto start = [](bool is_first) {
        {
            const accounts held;
            account_data(held) = {};
            account_data(held).loaded = true;
            account_data(held).store_read = is_first;
        }
        write_users(); // which reads what is stored
        parse_realm_ini_file("/appdrive/web.ini", nullptr);
        return ask("userdetails.cgi", "realm=Web&rangeformat=range");
    };
    EXPECT_EQ(start(true), "1,ann,\"\",\"\"\n2,bob,\"\",\"\"\n3,eve,\"\",\"\"\n");
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&user=bob&delete=1&format=csv"), "OK");
    // A new name has to leave the old one behind as deleted, or the file would bring eve back
    // beside eva.
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&user=eve&username=eva&password=y&format=csv"), "OK");
    // The second round shows that the deletions also survive being loaded and written again.
    for (int n = 0; n < 2; ++n) EXPECT_EQ(start(false), "1,ann,\"\",\"\"\n2,eva,\"\",\"\"\n");
    // Adding bob by hand ends his deletion, and the next start must keep him.
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&username=bob&password=y&format=csv"), "OK");
    EXPECT_EQ(start(false), "1,ann,\"\",\"\"\n2,eva,\"\",\"\"\n3,bob,\"\",\"\"\n");
}

TEST_F(UserAdmin, TwoPeopleWhoChangeAccountsDoNotUndoEachOther) {
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&username=bob&password=x&format=csv"), "OK");
    // Slow writes let the second task arrive while the first is still storing its change.
    memfs::the_volume().write_ms = 10;
    std::string added;
    std::string deleted;
    in_task([&] { added = ask("useradmin.cgi", "realm=Web&username=ann&password=x&format=csv"); });
    in_task([&] { deleted = ask("useradmin.cgi", "realm=Web&user=bob&delete=1&format=csv"); });
    // The rounds are limited, so tasks that block each other fail the test instead of hanging it.
    for (int i = 0; i < 100 && (added.empty() || deleted.empty()); ++i) {
        kernel::advance(10);
        kernel::settle();
    }
    // TearDown resets only the number of writes, so the delay is taken back here.
    memfs::the_volume().write_ms = 0;
    EXPECT_EQ(added + deleted, "OKOK");
    EXPECT_EQ(ask("userdetails.cgi", "realm=Web&rangeformat=range"), "1,ann,\"\",\"\"\n");
}

TEST_F(UserAdmin, WhatCannotBeStoredOnlyShutsPeopleOut) {
    const auto users = [] { return ask("userdetails.cgi", "realm=Web&rangeformat=range"); };
    for (const char *name : {"ann", "bob"})
        EXPECT_EQ(
            ask("useradmin.cgi", std::string("realm=Web&password=x&format=csv&username=") + name),
            "OK");
    memfs::the_volume().writes_left = 0;
    // The answer is FAIL, yet ann is gone from memory: the listing below no longer has her.
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&user=ann&delete=1&format=csv"), "FAIL");
    // Additions and wider rights are withdrawn when they can't be stored: eve isn't listed below,
    // and bob has no camera.
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&username=eve&password=x&format=csv"), "FAIL");
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&user=bob&livecamrange=1&format=csv"), "FAIL");
    // Without him strangers could add accounts.
    EXPECT_EQ(ask("useradmin.cgi", "realm=Web&user=bob&delete=1&format=csv"), "FAIL");
    EXPECT_EQ(users(), "1,bob,\"\",\"\"\n");
    memfs::the_volume().writes_left = -1;
    // Ann's deletion is still waiting in memory, and this call stores it.
    useracc_drive_arrived();
    EXPECT_TRUE(users_are_stored());
    EXPECT_EQ(users(), "1,bob,\"\",\"\"\n");
}

} // namespace
