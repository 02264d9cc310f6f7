/*
 * Feeds request text in many spellings to the parsing, guarding and logging functions, and
 * compares the outcome with literal results. The cases for is_protected and readable_request go
 * through parse_target first and dereference its answer unchecked, so each text there has to be
 * one that parses. The tests of dates and types are text in, text out too. The last test alone
 * needs a drive: it makes folders on a FAT disk of its own and asks about names on it.
 */
#include "web/server/target.h"

#include "fs/paths/paths.h"
#include "fs/testing/fat_disk.h"
#include "web/server/files.h"

#include <gtest/gtest.h>

namespace {

// In "/a/../../b%2f..%2fc" the second ".." finds nothing left to drop and stays at the root; "%2f"
// then splits like a bare slash, so "b" goes as well and "c" remains. An encoded "?" begins the
// query just as a bare one does, which leaves the later "?" inside it.
TEST(WebTarget, EverySpellingLeadsToOnePath) {
    struct {
        const char *text;
        const char *path;
        const char *query;
    } const cases[] = {
        {"/", "index.html", ""},
        {"/?x", "index.html", "x"},
        {"/a/./b//c\\d", "a/b/c/d", ""},
        {"/a/../../b%2f..%2fc", "c", ""},
        {"/c:/x/%2e%2e/y", "c/y", ""},
        {"/e%74c. ./x.%20", "etc/x", ""},
        {"/a.cgi?b=%3f&c", "a.cgi", "b=%3f&c"},
        {"/a.cgi%3Fb=1?c", "a.cgi", "b=1?c"},
    };
    for (const auto &each : cases) {
        const auto target = parse_target(each.text);
        // Ends the test here, before an empty optional is dereferenced below.
        ASSERT_TRUE(target) << each.text;
        EXPECT_EQ(target->path, each.path) << each.text;
        EXPECT_EQ(target->query, each.query) << each.text;
    }
    // Refused: no leading "/", a zero byte, and an escape that isn't two hexadecimal digits.
    for (const char *text : {"", "x", "http://x/", "/a%00b", "/a%u003fb"})
        EXPECT_FALSE(parse_target(text)) << text;
}

TEST(WebTarget, AccountsAndStoredSettingsAreProtected) {
    for (const char *text :
         {"/etc", "/hdd0/%65TC/user.db", "/x/..%5cetc%5c", "/etc%20./x", "/frm_data/master.sfm",
          "/udd0/master.sfm", "/mdd0/upgrade/a.ZIP", "/FRM_DATA/peripheral/a.SFM_upd",
          "/x.cgi?file=/mdd0/etc/user.db", "/x.cgi?f=..%5CETC", "/mdd0/var/ucd-snmp/SNMPD.conf",
          "/var/ucd-snmp/snmpd.conf_upd"})
        EXPECT_TRUE(is_protected(*parse_target(text))) << text;
    // Near misses: "etcetera" and "/etching" merely begin like the folder, and "a=etc" has no
    // separator that would make it a path.
    for (const char *text :
         {"/etcetera", "/frm_data/a.frm", "/x.sfm", "/upgrade/a.htm", "/x.cgi?a=etc&b=/etching"})
        EXPECT_FALSE(is_protected(*parse_target(text))) << text;
}

// "%262" is decoded after the split, so its "&" stays in the value. The empty piece between "&&"
// gives no parameter, and "d" without "=" has an empty value.
TEST(WebTarget, ParametersAreSplitBeforeTheyAreDecoded) {
    const auto found = parse_query("a=1%262&b%3Dc=&&d");
    ASSERT_EQ(found.size(), 3U);
    EXPECT_EQ(found[0].value, "1&2");
    EXPECT_EQ(found[1].name, "b=c");
    EXPECT_EQ(found[2].value, "");
    // "%63" and "%31" become plain letters and digits, but "%26" has to stay: bare, it would start
    // a parameter "seq".
    EXPECT_EQ(encoded_query("%63am=%31&t=a%26seq=f"), "cam=1&t=a%26seq=f");
    // What realms are asked about is what the function takes.
    EXPECT_EQ(readable_request(*parse_target("/x.cgi?v=1&w=2&%56=3")), "x.cgi?v=1&w=2&V=3");
    // "CAM" replaces "cam" although the case differs, while "v" and "V" above count as two names.
    EXPECT_EQ(readable_request(*parse_target("/x.cgi?v=1&cam=1&v=2&CAM=3")), "x.cgi?v=2&CAM=3");
    EXPECT_EQ(readable_request(*parse_target("/x.frm?v=1&w=2&v=3")), "x.frm?v=1&w=2&v=3");

    // Encoded quotes guard a "&" like bare ones. The quote in "c" has no partner, so the "&" after
    // it still separates.
    const std::vector<std::string> values{"a=\"1&2\"", "b=\"3&4\"", "c=5\" pipe", "d=6"};
    EXPECT_EQ(parse_form("a=\"1&2\"&b=%223&4%22&c=5%22+pipe&d=6"), values);
}

// Names are decoded to be judged but shown as they were sent: "%6bey" is "key". With a login in an
// address, everything up to the last "@" before the path is hidden, and the "@" within the path
// stays.
TEST(WebTarget, LogsHoldNoSecretsAndNoForgedLines) {
    EXPECT_EQ(loggable("GET /a.cgi?user=x&newpassword=y&%6bey=z&b=1 HTTP/1.0"),
              "GET /a.cgi?user=x&newpassword=********&%6bey=********&b=1 HTTP/1.0");
    const struct {
        const char *request;
        const char *shown;
    } logins[] = {
        {"a.cgi?slaveip=10.0.0.5&cam=1", "a.cgi?slaveip=10.0.0.5&cam=1"},
        {"a.cgi?slaveip=10.0.0.5%3Bann%3Bhush&cam=1", "a.cgi?slaveip=********&cam=1"},
        {"/x.frm?connections[0]=%22slaveip=10.0.0.5;ann;hu&sh,cam=1%22&a=1",
         "/x.frm?connections[0]=********&a=1"},
        {"/x.%66rm?connections[0]=\"ann:hu&sh@10.0.0.5/imgtext.cgi?cam=1\"&a=1",
         "/x.%66rm?connections[0]=********&a=1"},
        {"rtsp://ann:hu@sh@10.0.0.5/x@y?a=1", "rtsp://********@10.0.0.5/x@y?a=1"},
        {"/x.frm?server_pwd[1]%3Dhush&ann:hush@10.0.0.5", "/x.frm?server_pwd[1]=********&********"},
    };
    for (const auto &each : logins) EXPECT_EQ(loggable(each.request), each.shown);
    // The line break becomes a blank, so a request can't start a line of its own in the log.
    EXPECT_EQ(loggable("GET /a\n0000001: 'x' fake"), "GET /a 0000001: 'x' fake");
}

// 784111777 is 9075 days and 31777 seconds after the start of 1970. The second spelling has a long
// weekday and a year of two digits.
TEST(WebFiles, DatesOfEveryAge) {
    constexpr std::int64_t when = 784111777;
    EXPECT_EQ(format_http_date(when), "Sun, 06 Nov 1994 08:49:37 GMT");
    for (const char *text : {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT"})
        EXPECT_EQ(parse_http_date(text), when) << text;
    for (const char *text : {"", "Sun", "Sun, 06 Nov", "Sun, 99 Nov 1994 08:49:37 GMT"})
        EXPECT_FALSE(parse_http_date(text)) << text;
}

TEST(WebFiles, TypesGoByThreeLetters) {
    EXPECT_STREQ(content_type_of("JPG"), "image/jpeg");
    EXPECT_STREQ(content_type_of("jpeg"), "*/*");
    EXPECT_STREQ(content_type_of("html"), "text/html");
    EXPECT_STREQ(content_type_of("JS"), "application/x-javascript");
    EXPECT_STREQ(content_type_of("json"), "*/*");
}

// "confidential" is too long for a short FAT name, so the drive gives it a second one, "CONFID~1".
// "old~1" looks like such a name but is the one that the folder was made with, hence the false at
// the end.
TEST(WebFiles, OnlyTheNamesThatPeopleGaveOpenAFile) {
    testing_fat::disk card(32 << 20);
    ASSERT_EQ(card.format() + card.mount(), 0);
    ASSERT_EQ(fs_mkdir("/hdd0/confidential", 0) + fs_mkdir("/hdd0/old~1", 0), 0);
    ASSERT_EQ(fs_set_logname("/C", "/hdd0"), 0);
    EXPECT_TRUE(uses_second_name("/hdd0/confid~1/x.htm"));
    EXPECT_TRUE(uses_second_name("/c/old~1/../CONFID~1"));
    EXPECT_FALSE(uses_second_name("/c/OLD~1/new~2.htm"));
}

} // namespace
