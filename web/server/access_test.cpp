/*
 * Sends requests through a connected pair of sockets and compares what comes back, so that header
 * reading, realms, camera filtering and CGI calls are tested together. The registered functions
 * answer with the seq and cam that reached them, which shows what the filter left of a query. One
 * test calls send_with_includes with a request made by hand, another runs the server's setup on a
 * file system in memory. Functions, realms and boot settings are global and aren't put back, so
 * what one test sets up remains for those that follow in the same run.
 */
#include "web/server/server.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "tests/support/tcp_pair.h"
#include "web/http/http.h"
#include "web/realms/realms.h"
#include "web/realms/webrealms.h"
#include "web/server/files.h"
#include "web/server/internal.h"
#include "web/users/state.h"
#include "web/users/users.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

// Defaults for what a query leaves out. Mask 6 means cameras 2 and 3, which the function shows
// when nobody names any. Ann may replay only camera 2, so past.cgi without a query gets 6 & 2 = 2.
constexpr cgi_argument cameras[] = {{"cam", "1"}, {"seq", "0"}, {"cammask", "6"}};

void tell_cameras(const http_request &request) {
    http_respond(request.socket, "text/plain", request.value("seq") + "/" + request.value("cam"));
}

const std::string ann = "Authorization: Basic YW5uOnNlY3JldA\r\n"; // as some write it

std::string ask(const std::string &path, const std::string &headers = ann,
                const char *method = "GET") {
    const tcp_pair peers;
    const std::string request =
        std::string(method) + " /" + path + " HTTP/1.0\r\n" + headers + "\r\n";
    // The request must be in the socket before W_SERVER is called, because the same thread plays
    // both browser and server.
    send(peers.client, request.data(), request.size(), 0);
    W_SERVER(peers.server);
    const std::string answer = peers.heard();
    return answer.substr(answer.find("\r\n\r\n") + 4);
}

TEST(WebAccess, AFunctionIsToldOfTheCamerasThatItsUserMaySee) {
    struct {
        const char *name;
        camera_kind shows;
        const char *path;
        const char *told; // of cameras 1 to 4
    } const cases[] = {
        {"wall.cgi", camera_kind::live, "wall.cgi?seq=F", "5/0"},
        {"past.cgi", camera_kind::replay, "past.cgi?seq=F", "2/0"},
        {"plan.cgi", camera_kind::neither, "plan.cgi?seq=F", "F/1"},
        // Whatever it is called, and however.
        {"wall.asf", camera_kind::live, "wall.asf?seq=F", "5/0"},
        {"wall.frm", camera_kind::live, "wall.frm?seq=F", "5/0"},
        {"wall", camera_kind::live, "wall?seq=F", "5/0"},
        {"sqlite.cgi", camera_kind::live, "sqlite.cgi?seq=F", "5/0"},
        {nullptr, {}, "zr_wall.cgi?cam=3", "4/0"},
        {nullptr, {}, "past.cgi", "2/0"}, // of those that it shows by itself
        {nullptr, {}, "plan.cgi/wall.cgi?%63am=2", "0/0"},
        {nullptr, {}, "replay_pic.cgi/x/..%5cwall.cgi?CAM=2&seq=1&seq=A", "0/0"},
    };
    for (const auto &each : cases) {
        if (each.name == nullptr) continue; // is there already
        ASSERT_EQ(cgi_add(each.name, each.shows, tell_cameras, cameras), 0);
    }
    parse_web_realm_access("Web", "object=root");
    parse_web_realm_access("Web", "live_cams=1-3");
    {
        // The inner block ends `held` before the first request, which has to look into these
        // accounts.
        const accounts held;
        account_data(held).loaded = true;
        user_realm &realm = *user_realm_find(held, "Web", true);
        realm.auth = auth_type::basic;
        realm.connection_type = 2;
        // Ann may see cameras 1, 3 and 4 live and camera 2 in replay. For wall.cgi?seq=F the mask
        // 1111 meets her 1101 and the realm's 0111, which leaves 0101, the 5 of the table.
        // plan.cgi shows no cameras, so its F passes unchanged.
        realm.users = {{"ann", user_hash_salted("secret", ""), "", "1,3-4", "2"}};
    }
    for (const auto &each : cases) EXPECT_EQ(ask(each.path), each.told) << each.path;
    // The second Authorization header makes the credentials nobody's, even though both are the
    // same and right.
    EXPECT_NE(ask("wall.cgi", ann + ann).find("are invalid"), std::string::npos);
}

// Browsers say so where they know that they aren't overheard: with HTTPS, and on the machine
// itself.
TEST(WebAccess, APageOfAnotherSiteShowsPicturesButDoesNotUseTheUnit) {
    cgi_add("view.cgi", camera_kind::live, tell_cameras, cameras);
    cgi_add("change.cgi", camera_kind::neither, tell_cameras, cameras);
    cgi_add("hmac_set.cgi", camera_kind::neither, tell_cameras, cameras); // makes a new key
    const std::string other = ann + "sec-fetch-site: cross-site\r\n";
    const std::string own = ann + "Sec-Fetch-Site: same-origin\r\n";
    // Refused for different reasons: parameters for a function that shows no pictures, a form with
    // a query, a slaveip whose first letter is encoded, and a function that acts even without
    // parameters.
    for (const char *path : {"change.cgi?cam=2", "x/zr_change.cgi?cam=2", "x.frm?a=b", "x.var?a",
                             "view.cgi?%73laveip=10.0.0.1", "hmac_set.cgi", "x/zr_hmac_set.cgi"})
        EXPECT_NE(ask(path, other), ask(path, own)) << path;
    for (const char *path : {"view.cgi?cam=2", "change.cgi"}) // and a link
        EXPECT_EQ(ask(path, other), ask(path, own)) << path;
}

TEST(WebAccess, APostWithoutALengthBringsNothing) {
    cgi_add("posted.cgi", camera_kind::neither, tell_cameras, cameras);
    // Only the beginning is compared, because "OK" follows the function's own answer to a POST.
    const auto is_served = [](const std::string &headers) {
        return ask("posted.cgi?cam=2", ann + headers, "POST").starts_with("0/2");
    };
    // Neither a length nor an encoding counts as a body of 0 bytes. An encoding without a length
    // yields no number, and the request is refused before the function runs.
    EXPECT_TRUE(is_served(""));
    EXPECT_FALSE(is_served("Transfer-Encoding: chunked\r\n")) << "its body would be lost";
}

TEST(WebAccess, AnOpenPageShowsStrangersNothingThatNeedsALogin) {
    cgi_add("told.cgi", camera_kind::neither, tell_cameras, cameras);
    parse_web_realm_access("Web", "object=root");
    const auto page_for = [](const char *user) {
        const tcp_pair peers;
        web_request request;
        request.socket = peers.server;
        request.user = user;
        send_with_includes(request, "<b><!--#exec cgi=\"/told.cgi?cam=3\"--></b>");
        return peers.heard();
    };
    // The markup around the directive still goes out; only the function's answer is left out.
    EXPECT_EQ(page_for(http_no_user), "<b></b>");
    EXPECT_NE(page_for("ann").find("0/3</b>"), std::string::npos);
}

TEST(WebAccess, RealmsCountAlsoWithoutTheirWebDrive) {
    memfs::mount("/mdd0");
    std::strcpy(eeprom_boot.appdrive, "mdd0");
    std::strcpy(eeprom_boot.webdrive, "udd0");
    fs_store_text("/mdd0/etc/secwebuser.ini", "[Guards]\nobject = towers\n");
    EXPECT_EQ(web_server_init(), 0);
    // No other test here names this realm, so finding it shows that the file on mdd0 was read
    // although the web drive udd0 isn't mounted.
    EXPECT_NE(find_web_realm("Guards"), nullptr);
}

} // namespace
