/*
 * Checks who gets in where by setting up realms and accounts in memory and then asking the lookups
 * as the web, FTP and serial logins would. Rules go in as lines through parse_web_realm_access or
 * parse_ftp_realm_access, logins through add_upw, and the kind of login through set_auth;
 * realm_find, check_auth and the FTP functions then answer from them. Realms, accounts and the
 * wall clock belong to the whole process, so the fixture sets them anew before each test. The
 * accounts are touched only while an `accounts` object is held. Most tests walk through a table of
 * requests with the realm or result expected for each.
 */
#include "web/realms/realms.h"

#include "board/eeprom/eeprom.h"
#include "fs/devfs/devfs.h"
#include "fs/paths/paths.h"
#include "fs/testing/fat_disk.h"
#include "fs/update/update.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "web/realms/webrealms.h"
#include "web/users/state.h"
#include "web/users/store.h"
#include "web/users/users.h"

#include <string>

#include <gtest/gtest.h>

namespace {

constexpr ip_address somebody{192, 168, 0, 9};

// Starts each test with no web realms and no accounts. What is registered with cgi_add, and drives
// or names that a test sets up, outlive it.
class Realms : public testing::Test {
  protected:
    void SetUp() override {
        timer_init();
        // The clock is set by hand, so that tests can let a nonce age by half an hour without
        // waiting.
        timer_set_wall_seconds(1'000'000);
        // Static, so that the function is added once per process although SetUp runs before each
        // test. Later runs check the remembered result again.
        static const int added = cgi_add("display_pic.asf", camera_kind::live, nullptr);
        ASSERT_EQ(added, 0);
        // web_realms() hands out its list as const, hence the cast. Nothing else may be reading
        // the list while it is emptied.
        const_cast<std::vector<web_realm> &>(web_realms()).clear(); // each test has its own
        const accounts held;
        account_data(held) = {};
        account_data(held).loaded = true;
    }
    // Passing true creates the realm when it isn't there, so this may be called before or after
    // add_upw. The accounts are released again on return, before the test asks for a decision.
    static void set_auth(const char *realm, auth_type type) {
        const accounts held;
        user_realm_find(held, realm, true)->auth = type;
    }
};

// The text after the first `before`, up to the next `after`. `before` has to occur, as its
// position isn't checked; without `after` the rest of the text is returned, since substr cuts the
// count to what is there.
std::string between(const std::string &text, const std::string &before, const std::string &after) {
    const std::size_t begin = text.find(before) + before.size();
    return text.substr(begin, text.find(after, begin) - begin);
}

// What the store writes has to be read back as the same user, and no field may break out of its
// line or column.
TEST_F(Realms, UserStoreReadsWhatItWrites) {
    ASSERT_TRUE(add_upw("Telnet", "ann = secret"));
    // After a semicolon comes a finished hash instead of a password. It is kept in lower case, as
    // the last check of this test expects.
    ASSERT_TRUE(add_upw("Web", "bob;0123456789abcdef0123456789ABCDEF"));
    // A tab separates the columns of the store, so no user name may hold one. The line below shows
    // that an empty password is refused too.
    EXPECT_FALSE(add_upw("Web", "eve\tx = y"));
    EXPECT_FALSE(add_upw("Web", "nobody = "));
    const accounts held;
    user_realm &telnet = *user_realm_find(held, "telnet", false);
    telnet.users[0].live_cameras = "1-8";
    telnet.users[0].replay_cameras = "2,70";
    // Written straight into the accounts, past the checks of add_upw: a tab in the realm's name
    // and a line break in the camera list, followed by what would read as another user of Telnet.
    // The writer has to turn the tab into a blank and end the list at the line break.
    user_realm_find(held, "Guards\tx", true)->users = {
        {"eve", "", "", "1,70\r\nTelnet\teve\t" + std::string(32, 'a'), ""}};
    const std::string text = user_store::build(held.realms());
    EXPECT_NE(text.find("\r\nGuards x\teve\t\tnone\t1,70\t0|0\r\n"), std::string::npos) << text;
    // Cameras 1-8 are written as the bits ff. The list "2,70" stays as text, because a mask of 64
    // bits has no place for camera 70.
    EXPECT_NE(text.find("\t0|ff\t2,70\r\n"), std::string::npos);

    const auto line = user_store::parse(text.substr(0, text.find("\r\n")));
    ASSERT_TRUE(line);
    EXPECT_EQ(line->realm, "Telnet");
    EXPECT_EQ(line->user.hash, telnet.users[0].hash);
    EXPECT_EQ(line->user.salt, telnet.users[0].salt);
    EXPECT_EQ(line->user.live_cameras, "1-8");
    EXPECT_EQ(line->user.replay_cameras, "2,70");
    EXPECT_EQ(user_realm_find(held, "Web", false)->users[0].hash,
              "0123456789abcdef0123456789abcdef");
}

// Socket -1 stands for the serial line, for which the realm "Serial" counts. Passwords keep their
// capitals, and "anonymous" gets no entry by its name.
TEST_F(Realms, SerialLoginChecksThePassword) {
    ASSERT_TRUE(add_upw("Serial", "ann = secret"));
    EXPECT_TRUE(validate_username("ann", -1));
    EXPECT_TRUE(validate_user("ann", "secret", -1));
    EXPECT_FALSE(validate_user("ann", "Secret", -1));
    EXPECT_FALSE(validate_user("anonymous", "x", -1));
}

// A nonce is good for the address that asked for it and for a limited time, which is longer once
// it has been used.
TEST_F(Realms, DigestNonceBelongsToItsClientAndAges) {
    set_auth("Web", auth_type::digest);
    ASSERT_TRUE(add_upw("Web", "ann = secret"));
    // Answers a challenge as a browser does with qop=auth: the hash of user, realm and password,
    // then nonce, count, cnonce and qop, then the hash of method and path, all joined by colons
    // and hashed again.
    const auto answer_to = [](const std::string &challenge) {
        const std::string nonce = between(challenge, "nonce=\"", "\"");
        const std::string secret = md5_to_hex("ann:Web:secret");
        const std::string response =
            md5_to_hex(secret + ":" + nonce + ":00000001:abc:auth:" + md5_to_hex("GET:/x"));
        return "username=\"ann\", realm=\"Web\", nonce=\"" + nonce +
               "\", uri=\"/x\", qop=auth, nc=00000001, cnonce=\"abc\", response=\"" + response +
               "\"";
    };
    // The path has parameters that the signed uri "/x" lacks. That alone must not spoil the
    // answer.
    const auto result = [](const ip_address &peer, const std::string &credentials,
                           const char *path = "x?a=1") {
        return check_auth(peer, "Web", credentials.c_str(), path).result;
    };
    const std::string good = answer_to(http_digest_challenge(somebody, "Web", "/x"));
    // Asked first from the wrong address, so that the refusal can't come from the nonce's age. It
    // also must not use up the nonce for its owner, who is let in next.
    EXPECT_EQ(result({10, 0, 0, 1}, good), access_result::credentials_needed);
    EXPECT_EQ(result(somebody, good), access_result::allowed);
    EXPECT_EQ(result(somebody, good, "/x/mci.cgi"), access_result::credentials_needed);
    timer_set_wall_seconds(timer_wall_seconds() + 1700);
    EXPECT_EQ(result(somebody, good), access_result::allowed); // once used it lives longer
    // Now 1900 seconds have passed since the last use, and the same answer that was good after
    // 1700 is refused.
    timer_set_wall_seconds(timer_wall_seconds() + 1900);
    EXPECT_EQ(result(somebody, good), access_result::credentials_needed);
    const std::string late = answer_to(http_digest_challenge(somebody, "Web", "/x"));
    // This nonce was never used, so 130 seconds are enough to end it.
    timer_set_wall_seconds(timer_wall_seconds() + 130);
    EXPECT_EQ(result(somebody, late), access_result::credentials_needed);
    EXPECT_EQ(result({127, 0, 0, 1}, good), access_result::forbidden); // remote clients only

    // Who asks for challenges in a loop doesn't lock others out, also when the clock was set back.
    const auto flood = [](int count) {
        for (int i = 0; i < count; ++i) http_digest_challenge({10, 0, 0, 1}, "Web", "/x");
    };
    flood(5000);
    // The clock falls from 1,003,730 to 1,000, which leaves the 5000 flooding nonces with times in
    // the future. A new nonce must still find room and survive the next 1000 while unused, then
    // 10,000 more after its first use.
    timer_set_wall_seconds(1'000);
    const std::string first = answer_to(http_digest_challenge(somebody, "Web", "/x"));
    flood(1000);
    EXPECT_EQ(result(somebody, first), access_result::allowed);
    flood(10'000);
    EXPECT_EQ(result(somebody, first), access_result::allowed);
}

TEST_F(Realms, ADigestAnswerMeansOneUserAndOnePage) {
    set_auth("Web", auth_type::digest);
    ASSERT_TRUE(add_upw("Web", "ann = secret"));
    // `uri` and `signed_as` are what the client signs, `path` and `method` what the server
    // received. The uri is decoded once: "%61%2520b" becomes "a%20b", and the host in front is
    // dropped. A POST may be signed as a GET, but not the other way round. `more` goes in front of
    // the answer and so gives a field twice, which is refused even with other capitals, a blank
    // before the equals sign or no quotes.
    struct {
        const char *uri;
        const char *signed_as;
        const char *path;
        const char *method;
        const char *more; // fields
        access_result result;
    } const cases[] = {
        {"/maps/", "GET", "maps", "GET", "", access_result::allowed},
        {"http://unit/maps/%61%2520b?c=/", "GET", "maps/a%20b?c=/", "GET", "",
         access_result::allowed},
        {"/?x", "GET", "index.html?x", "GET", "", access_result::allowed},
        {"/x.frm", "POST", "x.frm?a=1", "POST", "", access_result::allowed},
        {"/x.frm", "GET", "x.frm?a=1", "POST", "", access_result::allowed},
        {"/x.frm", "POST", "x.frm?a=1", "GET", "", access_result::credentials_needed},
        {"/maps/x", "GET", "maps", "GET", "", access_result::credentials_needed},
        {"/maps", "GET", "maps", "GET", "username=\"bob\", ", access_result::credentials_needed},
        {"/maps", "GET", "maps", "GET", "Username =bob, ", access_result::credentials_needed},
        {"/maps", "GET", "maps", "GET", "uri=\"/x\", ", access_result::credentials_needed},
    };
    // The older form of the answer, without qop, count and cnonce: only the two hashes with the
    // nonce between them. One nonce therefore serves for the whole table.
    const auto answer_to = [](const std::string &nonce, const std::string &uri,
                              const std::string &signed_as) {
        return "username=\"ann\", nonce=\"" + nonce + "\", uri=\"" + uri + "\", response=\"" +
               md5_to_hex(md5_to_hex("ann:Web:secret") + ":" + nonce + ":" +
                          md5_to_hex(signed_as + ":" + uri)) +
               "\"";
    };
    const std::string nonce =
        between(http_digest_challenge(somebody, "Web", "/"), "nonce=\"", "\"");
    for (const auto &each : cases) {
        const std::string given = each.more + answer_to(nonce, each.uri, each.signed_as);
        const realm_match match =
            check_auth(somebody, "Web", given.c_str(), each.path, each.method);
        EXPECT_EQ(match.result, each.result) << given;
        // A refused answer must not pass on the name that it claimed.
        EXPECT_EQ(match.user, match.result == access_result::allowed ? "ann" : http_no_user);
    }
    // Browsers ask for a new nonce by themselves, and for a password only when it was wrong.
    const auto is_stale = [&](const std::string &given) {
        return check_auth(somebody, "Web", given.c_str(), "maps").is_stale;
    };
    // The nonce is unknown, but password and path are right, so a new nonce is all that's needed.
    // With a second response field or a uri for another page the answer is wrong in itself and
    // must not count as stale.
    EXPECT_TRUE(is_stale(answer_to("never issued", "/maps", "GET")));
    EXPECT_FALSE(is_stale(answer_to("never issued", "/maps", "GET") + ", response=\"\""));
    EXPECT_FALSE(is_stale(answer_to("never issued", "/other", "GET")));
    EXPECT_NE(http_digest_challenge(somebody, "Web", "/", true).find("\", stale=true\r\n"),
              std::string::npos);
}

TEST_F(Realms, BestRealmCoversEverySpellingOfAPath) {
    // Paths without a drive lie on hdd0, and C is another name for it. So "/notes/first.txt",
    // "/c/notes/First.txt" and "/hdd0/notes/first.txt" are one file and need one answer.
    strncpy_term(eeprom_boot.webdrive, "hdd0");
    ASSERT_EQ(fs_set_logname("/C", "/hdd0"), 0);
    for (const char *line : {"object=/private", "object=pics/*.jpg", "object=reports/"})
        parse_web_realm_access("Inner", line);
    parse_web_realm_access("First", "object=hdd0/notes/first.txt");
    parse_web_realm_access("Notes", "object=notes/*");
    parse_web_realm_access("Cameras", "object=cgi");
    parse_web_realm_access("Cameras", "live_cams=1,2");
    set_auth("Inner", auth_type::basic);
    set_auth("Cameras", auth_type::none);
    ASSERT_TRUE(add_upw("Inner", "ann = secret"));
    struct {
        const char *path;
        const char *realm;
    } const cases[] = {
        {"/private/x", "Inner"},
        {"/open/../private/x", "Inner"},
        {"\\private//.\\x", "Inner"},
        {"/PRIVATE", "Inner"},
        {"/pics/1/a.jpg", "Inner"},
        {"/pics/a.jpg.txt", ""},
        {"/index.html", ""},
        {"/x/display_pic.cgi?cam=1", "Cameras"},
        {"/private. /x", "Inner"},
        {"/open/x/.../../../private./x", "Inner"},
        {"/x?cmd=PRIVATE", "Inner"},
        {"/private/x?long-enough.cgi", "Inner"},
        // A folder's list shows what lies there.
        {"/reports/x", "Inner"},
        {"/reports", "Inner"},
        {"/hdd0/reports?x", "Inner"},
        {"/notes", "Notes"},
        // A file has a drive, also where nobody names it.
        {"/notes/first.txt", "First"},
        {"/c/notes/First.txt", "First"},
        {"/hdd0/notes/first.txt", "First"},
        {"/c/notes/x.txt", "Notes"},
    };
    // Only the realm's name is compared here, so no credentials are given. An empty name means
    // that no realm covers the path.
    for (const auto &each : cases)
        EXPECT_EQ(realm_find(somebody, each.path, nullptr).realm, each.realm) << each.path;
    EXPECT_EQ(realm_find(somebody, "/private/x", nullptr).result,
              access_result::credentials_needed);
    EXPECT_EQ(realm_find(somebody, "/private/x", "YW5uOnNlY3JldA==").result,
              access_result::allowed);

    // What is asked for, or F0F when nothing is, gets cut down to the realm's cameras and then the
    // user's. The realm limits live cameras to 1 and 2 and says nothing about replays. The result
    // stands in `seq`, one bit per camera from the lowest, with cam=0 behind it.
    const auto allowed = [](const char *parameters, const char *cameras, camera_kind kind) {
        return realm_filter_camera_params("Cameras", parameters, cameras, kind, "F0F");
    };
    // Camera 3 isn't among the realm's 1 and 2. An empty mask is written out, as leaving it away
    // would ask for the default cameras.
    EXPECT_EQ(allowed("cam=3&res=hi", "1-999", camera_kind::live), "res=hi&seq=0&cam=0");
    // 7 means cameras 1 to 3; the realm leaves 1 and 2, and the user's 2-9 leaves camera 2, which
    // is bit 2.
    EXPECT_EQ(allowed("SEQ=7&res=hi", "2-9", camera_kind::live), "res=hi&seq=2&cam=0");
    // F means cameras 1 to 4. The user lacks camera 1, so e remains.
    EXPECT_EQ(allowed("cammask=F", "2-9", camera_kind::replay), "seq=e&cam=0");
    // No camera is named, so F0F counts: 1-4 and 9-12. Of these the user has 2-4 and 9, which
    // gives 10e.
    EXPECT_EQ(allowed("", "2-9", camera_kind::replay), "seq=10e&cam=0");
    // The mask has no bit for camera 70, so it is refused although the user's list includes it.
    EXPECT_EQ(allowed("cam=70", "1-999", camera_kind::live), "seq=0&cam=0");
}

// A realm without a login must not be chosen for what stands in the parameters or in folders
// before a function's name, since the client can write there what he likes. A realm that asks for
// a login may be.
TEST_F(Realms, WhatOnlyTheClientSpellsOpensNothing) {
    for (const char *line :
         {"object=welcome/pages", "object=pages/*.htm", "object=public.cgi?v=1", "object=logs/"})
        parse_web_realm_access("Open", line);
    parse_web_realm_access("Open", "object=public_pictures.cgi");
    parse_web_realm_access("Open", "object=guests.frm");
    parse_web_realm_access("Cameras", "object=cgi");
    // With 22 literal characters this beats the 3 of "cgi", also from within the parameters. Ann
    // has a login for Cameras only, so her credentials don't help her there.
    parse_web_realm_access("Keys", "object=set_the_secret_key_to=");
    set_auth("Open", auth_type::none);
    set_auth("Cameras", auth_type::basic);
    set_auth("Keys", auth_type::basic);
    ASSERT_TRUE(add_upw("Cameras", "ann = secret"));
    const char *const ann = "YW5uOnNlY3JldA==";
    struct {
        const char *path;
        const char *credentials;
        const char *realm;
        access_result result;
    } const cases[] = {
        {"/welcome/pages/a.htm", nullptr, "Open", access_result::allowed},
        {"/pages/a.htm?x=1", nullptr, "Open", access_result::allowed},
        {"/public.cgi?v=1&w=2", nullptr, "Open", access_result::allowed},
        {"/public.cgi?w=2", nullptr, "Cameras", access_result::credentials_needed},
        {"/mci.cgi?x=welcome/pages", nullptr, "Cameras", access_result::credentials_needed},
        {"/mci.cgi?x=/pages/a.htm", nullptr, "Cameras", access_result::credentials_needed},
        {"/pages/mci.cgi?x=a.htm", nullptr, "Cameras", access_result::credentials_needed},
        {"/mci.cgi?public.cgi?v=1", nullptr, "Cameras", access_result::credentials_needed},
        {"/mci.cgi?x=1", ann, "Cameras", access_result::allowed},
        {"/mci.cgi?set_the_secret_key_to=1&welcome/pages", ann, "Keys",
         access_result::credentials_needed},
        // What a CGI answers under another name.
        {"/display_pic.asf?cam=1", nullptr, "Cameras", access_result::credentials_needed},
        {"/config.frm?a=1", nullptr, "Cameras", access_result::credentials_needed},
        {"/config.var?a=1", nullptr, "Cameras", access_result::credentials_needed},
        {"/guests.frm?a=1", nullptr, "Open", access_result::allowed},
        // Nor do folders: those in front of a function's name mean nothing.
        {"/x/public.cgi?v=1", nullptr, "Open", access_result::allowed},
        {"/public_pictures.cgi/mci.cgi", nullptr, "Cameras", access_result::credentials_needed},
        {"/welcome/pages/mci.cgi", nullptr, "Cameras", access_result::credentials_needed},
        {"/welcome/pages/a.var?a=1", nullptr, "Cameras", access_result::credentials_needed},
        {"/public_pictures.cgi.frm?a=1", nullptr, "Cameras", access_result::credentials_needed},
        {"/video/VID1.PAR", nullptr, "Cameras", access_result::credentials_needed},
        {"/logs/seclog.log", nullptr, "Cameras", access_result::credentials_needed},
        {"/config.txt", nullptr, "", access_result::allowed},
    };
    for (const auto &each : cases) {
        const realm_match match = realm_find(somebody, each.path, each.credentials);
        EXPECT_EQ(match.realm, each.realm) << each.path;
        EXPECT_EQ(match.result, each.result) << each.path;
    }
}

// The prefix zr_, the ending .asf and folders in front still lead to the same function. If one of
// these names slipped past "Viewers", "Pages" would answer, which asks for no login. The same goes
// for a file named with or without its drive.
TEST_F(Realms, AFunctionsOtherNamesNeedTheSameLogin) {
    parse_web_realm_access("Viewers", "object=display_pic.cgi\\?");
    parse_web_realm_access("Viewers", "object=maps/plan.htm");
    parse_web_realm_access("Pages", "object=root");
    set_auth("Viewers", auth_type::basic);
    set_auth("Pages", auth_type::none);
    for (const char *name : {"display_pic.cgi", "zr_display_pic.cgi", "x/ZR_display_pic.cgi",
                             "display_pic.asf", "zr_display_pic.asf"})
        EXPECT_EQ(realm_find(somebody, (std::string(name) + "?cam=1").c_str(), nullptr).realm,
                  "Viewers")
            << name;
    for (const char *path : {"/maps/plan.htm", "/hdd0/maps/plan.htm", "/c/maps/plan.htm"})
        EXPECT_EQ(realm_find(somebody, path, nullptr).realm, "Viewers") << path;
}

// The pattern "root" covers whatever else is asked for. With no login on it, functions, forms,
// logs and recordings still have to fall to the realm of "cgi".
TEST_F(Realms, PagesForEverybodyOpenNoSettings) {
    parse_web_realm_access("Functions", "object=cgi");
    parse_web_realm_access("Pages", "object=root");
    set_auth("Functions", auth_type::basic);
    set_auth("Pages", auth_type::none);
    EXPECT_EQ(realm_find(somebody, "/a/b.htm", nullptr).realm, "Pages");
    for (const char *path : {"/mci.cgi", "/a/b/mci.cgi", "/x.frm?a=1", "/a/x.var?a=1",
                             "/logs/seclog.log", "/mdd0/video/DIR00000/VID00000.PAR"})
        EXPECT_EQ(realm_find(somebody, path, nullptr).result, access_result::credentials_needed)
            << path;
}

// Nobody has two logins in one request.
TEST_F(Realms, RecordedVideoNeedsTheLoginOfReplaysAlone) {
    // "root" covers the recording's path too and has a login of its own. Ann is known to Viewers
    // alone, so she gets in only if the realm of replay_pic.cgi decides by itself.
    parse_web_realm_access("Viewers", "object=replay_pic.cgi");
    parse_web_realm_access("Operators", "object=root");
    set_auth("Viewers", auth_type::basic);
    set_auth("Operators", auth_type::basic);
    ASSERT_TRUE(add_upw("Viewers", "ann = secret"));
    const auto match =
        realm_find(somebody, "/mdd0/video/DIR00000/VID00000.PAR", "YW5uOnNlY3JldA==");
    EXPECT_EQ(match.realm, "Viewers");
    EXPECT_EQ(match.result, access_result::allowed);
}

// Functions that change the unit are held to the realm of the forms, unless a realm names them
// itself, as "Guards" does with eventadd.cgi. For vparts.cgi the mode decides: none or "read" is
// free, and a "protect" isn't hidden by a second MODE=read.
TEST_F(Realms, WhatChangesTheUnitNeedsTheLoginOfForms) {
    parse_web_realm_access("Settings", "object=*.frm");
    parse_web_realm_access("Guards", "object=eventadd.cgi");
    set_auth("Settings", auth_type::basic);
    set_auth("Guards", auth_type::none);
    struct {
        const char *path;
        const char *realm;
    } const cases[] = {
        {"/x.frm?a=1", "Settings"},
        {"/x.var?user_data=a", "Settings"},
        {"/a/x.var?cscript=evil.c", "Settings"},
        {"/mci.cgi?x=1", "Settings"},
        {"/a/zr_sqlite.cgi?x=1", "Settings"},
        {"/eventmod.cgi", "Settings"},
        {"/async_record.cgi", ""}, // equipment has pictures recorded
        {"/variable.cgi?variable=connections", "Settings"},
        {"/snmp_get.cgi?peer=10.0.0.1", "Settings"},
        {"/vparts.cgi?mode=reinitialise", "Settings"},
        {"/x/zr_vparts.cgi?time=1&mode=protect&MODE=read", "Settings"},
        {"/vparts.cgi?format=csv", ""},
        {"/vparts.cgi?time=1&mode=read", ""},
        {"/eventadd.cgi", "Guards"},
        {"/events.cgi", ""},
    };
    const auto decides = [](const char *path) { return realm_find(somebody, path, nullptr).realm; };
    for (const auto &each : cases) EXPECT_EQ(decides(each.path), each.realm) << each.path;
    // Also where everybody may see the pages.
    parse_web_realm_access("Pages", "object=root");
    // Rows that no realm covered now go to "Pages". The others must stay as they were, although
    // "Pages" would let everybody in.
    set_auth("Pages", auth_type::none);
    for (const auto &each : cases)
        EXPECT_EQ(decides(each.path), *each.realm != '\0' ? each.realm : "Pages") << each.path;
}

// Whichever way the forms are named, the functions that change settings have to follow, and
// events.cgi must not be drawn in.
TEST_F(Realms, FormsAreNamedInManyWays) {
    for (const char *pattern : {"*.frm", ".FRM", "frm", "*frm", R"(*.frm\?*)"}) {
        // Without this the pattern of an earlier round would still match and hide one that fails.
        const_cast<std::vector<web_realm> &>(web_realms()).clear();
        parse_web_realm_access("Settings", std::string("object=") + pattern);
        set_auth("Settings", auth_type::basic);
        for (const char *path : {"/x.frm?a=1", "/x.var?a=1", "/variable.cgi?variable=a"})
            EXPECT_EQ(realm_find(somebody, path, nullptr).realm, "Settings") << pattern << path;
        EXPECT_EQ(realm_find(somebody, "/events.cgi", nullptr).realm, "") << pattern;
    }
}

TEST_F(Realms, PicturesAndEventsHaveNoSideDoors) {
    // Each realm is named after its function, so the answer tells directly whose login a side way
    // was given.
    for (const char *name : {"replay_pic.cgi", "events.cgi", "display_pic.cgi"}) {
        parse_web_realm_access(name, std::string("object=") + name);
        set_auth(name, auth_type::basic);
    }
    struct {
        const char *path;
        const char *realm;
    } const cases[] = {
        {"/manual_archive.cgi?destination=drive&request=archive&ranges=1-2-0xF-0x0",
         "replay_pic.cgi"},
        {"/x/zr_manual_archive.cgi", "replay_pic.cgi"},
        {"/mdd0/dbase/alarm.dbf", "events.cgi"},
        {"/mcastdisplaypic.cgi?cam=2", "display_pic.cgi"},
    };
    const auto decides = [](const char *path) { return realm_find(somebody, path, nullptr).realm; };
    for (const auto &each : cases) EXPECT_EQ(decides(each.path), each.realm) << each.path;
    // Who protects everything else keeps his own login for them.
    parse_web_realm_access("Operators", "object=root");
    // Unlike recordings, these go over to "root" as soon as it asks for a login itself.
    set_auth("Operators", auth_type::basic);
    for (const auto &each : cases) EXPECT_EQ(decides(each.path), "Operators") << each.path;
}

// No cameras and all cameras must not be mixed up: a user who was removed gets an empty mask, not
// the full one of somebody who never had to log in.
TEST_F(Realms, WhoHadToLogInAndIsGoneSeesNoCamera) {
    ASSERT_TRUE(add_upw("Web", "ann = secret"));
    // Applies a change to the realm's users while the accounts are held, and lets go of them
    // before a visit is asked.
    const auto change = [](auto what) {
        const accounts held;
        what(user_realm_find(held, "Web", true)->users);
    };
    change([](auto &users) { users[0].live_cameras = "2"; });
    const realm_visit ann("Web", "ann");
    const auto sees = [](const realm_visit &visit) { return visit.cameras(camera_kind::live); };
    // Camera 2 is the second bit, hence the mask 2.
    EXPECT_EQ(sees(ann), 2U);
    EXPECT_EQ(sees({"Web", http_no_user}), ~mask64{0}); // nobody had to
    EXPECT_EQ(sees({"Built-in login", "ann"}), ~mask64{0});
    // User names keep their capitals, so "Ann" is nobody whom the realm knows.
    EXPECT_EQ(sees({"Web", "Ann"}), 0U);
    change([](auto &users) { users.clear(); });
    // This visit began while ann existed. The one below begins after she is gone, and must not
    // pass for one without a login.
    EXPECT_EQ(sees(ann), 0U);
    EXPECT_EQ(sees({"Web", "ann"}), 0U);
    EXPECT_EQ(realm_user_cameras("Web", "ann", camera_kind::replay), "");
}

// The longest path that covers a file decides: "video" may be read, "video/new" below it also
// written. A path covers whole names only, so neither hdd10 nor "videos" profits, and ".." is
// worked out before the rights are looked up.
TEST_F(Realms, FtpRightsEndWhereTheirPathEnds) {
    ASSERT_TRUE(parse_ftp_realm_access("FTP", "path = hdd1/video -r"));
    ASSERT_TRUE(parse_ftp_realm_access("FTP", "path = hdd1/video/new -rw"));
    struct {
        const char *path;
        ftp_access mode;
        bool allowed;
    } const cases[] = {
        {"/hdd1/video/a", ftp_access::read, true},
        {"/HDD1/Video", ftp_access::read, true},
        {"/hdd1/video/a", ftp_access::write, false},
        {"/hdd1/video/new/a", ftp_access::write, true},
        {"/hdd10/video/a", ftp_access::read, false},
        {"/hdd1/videos/a", ftp_access::read, false},
        {"/hdd1/video/../etc/x", ftp_access::read, false},
        {"/hdd1/video/new/../a", ftp_access::write, false},
    };
    for (const auto &each : cases)
        EXPECT_EQ(ftp_check_path_access("FTP", each.path, each.mode), each.allowed) << each.path;
    ASSERT_TRUE(parse_ftp_realm_access("FTP", "path = hdd1/video/new/a/locked -r"));
    EXPECT_FALSE(ftp_may_move("FTP", "/hdd1/video/new/a")); // what is locked would go along
    // Shares its first letters with the folder "a" but holds nothing locked.
    EXPECT_TRUE(ftp_may_move("FTP", "/hdd1/video/new/ab"));
    std::string home;
    // The realm is found in small letters too, and its home gets a slash in front.
    EXPECT_EQ(ftp_realm_home_path("ftp", &home), 0);
    EXPECT_EQ(home, "/hdd1/video");
}

// Drives ignore some characters, and know each file by a second name.
TEST_F(Realms, FtpRightsHoldForWhateverSpellingOpensAFile) {
    testing_fat::disk card(32 << 20);
    ASSERT_EQ(card.format() + card.mount(), 0);
    // The folder has to exist on the card, for only then does it have the short name CONFID~1 that
    // the table tries.
    ASSERT_EQ(fs_mkdir("/hdd0/confidential", 0), 0);
    ASSERT_EQ(fs_set_logname("/C", "/hdd0"), 0);
    static const int registered = update_fs_register() + dev_fs_register();
    ASSERT_EQ(registered + fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
    ASSERT_EQ(fs_mount("", "/DEVICE", "DEV_FS"), 0);
    // Read and write on any drive, nothing in "confidential", only reading in "video". The last
    // two are given through the name C and must hold for hdd0 as well.
    for (const char *line : {"path = *: -rw", "path = C:/confidential -", "path = C:/video -r"})
        ASSERT_TRUE(parse_ftp_realm_access("Video FTP", line));
    // Each path is tried for writing. Those that end up in "confidential", by short name, trailing
    // dots, C or the update file system, have to be refused. "video" doesn't exist on the card, so
    // its spelling must be put right without finding it there. Devices and pipes are no drives, so
    // the '*' doesn't open them.
    struct {
        const char *path;
        bool writable;
    } const cases[] = {
        {"/hdd0/x", true},
        {"/nvd0/x", true},
        {"/hdd0/confidential", false},
        {"/hdd0/confidential./x", false},
        {"/hdd0/CONFID~1/x", false},
        {"/hdd0/confid~1. /new/x", false},
        {"/C/confidential/x", false},
        {"/SAFE_UPD/hdd0/confidential/x", false},
        {"/SAFE_UPD/hdd0/x", true},
        {"/hdd0/video. /x", false}, // isn't there yet
        {"/DEVICE/DI0", false},
        {"/tool/spipe/cmdinpipe", false},
        {"/spipe/cmdinpipe", false},
    };
    for (const auto &each : cases)
        EXPECT_EQ(ftp_check_path_access("Video FTP", each.path, ftp_access::write), each.writable)
            << each.path;
    EXPECT_TRUE(ftp_check_path_access("Video FTP", "/hdd0/video/x", ftp_access::read));
    std::string home;
    EXPECT_EQ(ftp_realm_home_path("Video FTP", &home), -1) << home; // no drive is called "*"
    fs_umount("/SAFE_UPD");
}

} // namespace
