/*
 * Runs the client against small local servers whose answers each test makes up. The tests cover
 * what an open takes and what it leaves to the reader, whole transfer of a long body, Basic and
 * Digest logins, and the ends of waits by abort, close or time-out. They share the process-wide
 * handle table and login table, so a handle left open in one would upset the test that counts all
 * hundred.
 */
#include "net/url/url.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "net/url/logins.h"
#include "runtime/encodings/encodings.h"
#include "tests/support/in_task.h"
#include "tests/support/web_peer.h"
#include "web/realms/realms.h"
#include "web/users/state.h"
#include "web/users/users.h"

#include <filesystem>
#include <map>

#include <gtest/gtest.h>

namespace {

// Closes the handle when a test leaves early through an ASSERT; the conversion lets it be passed
// as a plain number.
struct url_handle {
    url_handle() : number(url_new()) {}
    ~url_handle() { close_url(number); }
    url_handle(const url_handle &) = delete;
    url_handle &operator=(const url_handle &) = delete;
    operator int() const { return number; }
    int number;
};

std::string text_until(int url, char terminator, std::size_t maximum = 100) {
    std::string text(maximum, '\0');
    // A result of -1 becomes an empty string.
    text.resize(static_cast<std::size_t>(
        std::max(url_recv_until(url, text.data(), terminator, maximum), 0)));
    return text;
}

TEST(Url, AnOpenTakesTheStatusLineOnly) {
    std::string status;
    std::string asked;
    const web_peer server([&](const std::string &head) {
        asked = head;
        return status + "\r\nContent-Length: 9\r\n\r\npic\rture\n";
    });
    const url_handle url;
    // One handle serves all the cases, which also shows that it can be opened again after a
    // refusal.
    const std::map<std::string, int> cases = {
        {"HTTP/1.0 200 OK", 0},         {"HTTP/1.1 204 No Content", 0},
        {"HTTP/1.0 404 Not Found", -1}, {"HTTP/1.0 302 Elsewhere\r\nLocation: /", -1},
        {"HTTP/1.0 503 Busy", -1},      {"SSH-2.0", -1},
    };
    for (const auto &[line, result] : cases) {
        status = line;
        EXPECT_EQ(open_url_plain(url, server.host, "a b\r\nX: y#?c=%20"), result) << line;
        // The space, the line break and '#' are escaped, so a path can't add a header line; '?',
        // '=' and an existing "%20" go through as they are.
        EXPECT_EQ(asked, "GET /a%20b%0D%0AX:%20y%23?c=%20 HTTP/1.0\r\n\r\n");
    }
    status = "HTTP/1.0 200 OK";
    ASSERT_EQ(open_url_keepalive(url, server.host, "x"), 0);
    EXPECT_EQ(asked, "GET /x HTTP/1.0\r\nHost: " + server.host +
                         "\r\nConnection: keep-alive\r\nCache-Control: max-age=0\r\n\r\n");
    EXPECT_EQ(text_until(url, '\n'), "Content-Length: 9\r\n");
    EXPECT_EQ(text_until(url, '\r'), "\r");
    char rest[20];
    EXPECT_EQ(url_recv_header(url, rest, sizeof rest, '\r', '\n'), 1) << "a pair in two calls";
    // What is left is "pic\rture\n". Its first 4 bytes don't hold the text, so nothing is
    // consumed, and the next call finds it ending at exactly 8.
    EXPECT_EQ(url_recv_until_string(url, rest, 4, "ture"), -2);
    EXPECT_EQ(url_recv_until_string(url, rest, 8, "ture"), 8);
    EXPECT_EQ(url_ioctl(url, URL_IS_ALIVE), 1);
    // Only the last '\n' is left: the read asks for 20, gets 1 when the answer ends, and the next
    // gets nothing.
    EXPECT_EQ(url_read(url, rest, sizeof rest), 1);
    EXPECT_EQ(url_ioctl(url, URL_IS_ALIVE), 0);
    EXPECT_EQ(url_read(url, rest, sizeof rest), -1);
}

TEST(Url, ManyBytesArriveWholeAndInOrder) {
    // Each number is its own offset in the body ("0,2,4,6,8,10,13,"), so a lost, doubled or
    // swapped piece shows up.
    std::string body;
    while (body.size() < 3'000'000) body += std::to_string(body.size()) + ",";
    const web_peer server([&](const std::string &) { return "HTTP/1.0 200 OK\r\n\r\n" + body; });
    const url_handle url;
    ASSERT_EQ(open_url_plain(url, server.host, "x"), 0);
    ASSERT_EQ(url_skip_until_chars(url, '\r', '\n'), 2);
    std::string got;
    // Large reads alternate with short searches, so that bytes received straight into the caller's
    // buffer and bytes kept by the connection have to join without a gap.
    for (int count = 0; count >= 0;) {
        std::string piece(static_cast<std::size_t>(100'003), '\0');
        count = url_read(url, piece.data(), piece.size());
        got += piece.substr(0, static_cast<std::size_t>(std::max(count, 0)));
        got += text_until(url, ',', 7);
    }
    EXPECT_TRUE(got == body) << got.size();
}

TEST(Url, LogsInWhereTheServerAsks) {
    memfs::mount("/appdrive");
    fs_mkdir_parents("/appdrive/etc/x");
    // The comment line and the line with no password must be skipped, and the capital letters must
    // not matter.
    fs_store_text("/appdrive/etc/URLPROFILES.INI", "# site address user password\n"
                                                   "gate 127.0.0.1 ann wrong\ngate 127.0.0.1 ann\n"
                                                   "yard LOCALHOST ann secret\n");
    EXPECT_EQ(url_init(), 1);
    // Nothing is stored for port 99, so the entry without a port is found.
    EXPECT_EQ(url::find_login("localhost:99")->password, "secret");
    EXPECT_EQ(url_set_auth_profile("", "localhost", "ann", ""), 0);

    // The unit's own way to check a Digest answer is as strict as any.
    constexpr ip_address somebody{192, 0, 2, 9};
    {
        const accounts held;
        account_data(held).loaded = true;
        user_realm_find(held, "Web", true)->auth = auth_type::digest;
    }
    ASSERT_TRUE(add_upw("Web", "ann = secret"));
    int requests = 0;
    bool is_basic = false;
    const auto answer = [&](const std::string &head) -> std::string {
        ++requests;
        const std::string right = is_basic ? "Basic " + web_base64_encode("ann:secret") : "Digest ";
        const std::size_t place = head.find("Authorization: " + right);
        if (place != std::string::npos) {
            // 22 is the length of "Authorization: Digest ", so `given` starts behind the scheme's
            // name. The Basic case doesn't look at it, as its whole value was already matched
            // above.
            const std::string given = head.substr(place + 22, head.find('\r', place) - place - 22);
            if (is_basic || check_auth(somebody, "Web", given.c_str(), "pic?cam=1").result ==
                                access_result::allowed)
                return "HTTP/1.0 200 OK\r\n\r\n";
        }
        return is_basic ? "HTTP/1.0 401 No\r\nWWW-Authenticate: Basic realm=\"Web\"\r\n\r\nendless"
                        : http_digest_challenge(somebody, "Web", "/pic?cam=1");
    };
    const web_peer server(answer, true);
    const url_handle url;
    for (const bool basic : {true, false}) {
        is_basic = basic;
        url_set_auth_profile("gate", server.host, "ann", "secret"); // goes before the port's
        requests = 0;
        EXPECT_EQ(open_url_plain(url, server.host, "pic?cam=1"), 0);
        // The first request is refused with the challenge and the second carries the login.
        EXPECT_EQ(requests, 2);
        url_set_auth_profile("gate", server.host, "ann", "wrong");
        requests = 0;
        EXPECT_EQ(open_url_plain(url, server.host, "pic?cam=1"), -1);
        // A wrong login is tried once and then given up, not repeated for as long as the server
        // asks.
        EXPECT_EQ(requests, 2);
    }
}

std::size_t open_descriptors() {
    // The iterator's own descriptor is counted too, but in both measurements, so it cancels out.
    return static_cast<std::size_t>(
        std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}));
}

TEST(Url, AReaderIsStoppedWhateverItWaitsFor) {
    const std::size_t before = open_descriptors();
    // The answers stall before anything came, within the status line, within the headers and
    // within the body.
    const std::string answers[] = {"", "HTTP/1.0 2", "HTTP/1.0 200 OK\r\nContent-Le",
                                   "HTTP/1.0 200 OK\r\n\r\nhalf a pic"};
    for (const std::string &answer : answers) {
        const web_peer server([&](const std::string &) { return answer; }, true);
        // Repeated because the close may come before, during or after the reader's open, and each
        // order has to end the reader.
        for (int i = 0; i < 100; ++i) {
            const int url = url_new();
            kernel::semaphore over;
            in_task([&] {
                char picture[100];
                int result = open_url_plain(url, server.host, "x");
                while (result >= 0) result = url_read(url, picture, sizeof picture);
                over.post();
            });
            // Every other round aborts first; in the rest the close alone has to end the wait.
            if (i % 2 == 0) url_ioctl(url, URL_ABORT);
            EXPECT_EQ(close_url(url), 0);
            // The handle is refused at once, even while the reader still holds the connection.
            EXPECT_EQ(close_url(url), -1);
            // The task uses `url` and `over` by reference, so the round must not end before it has
            // posted.
            over.wait();
        }
    }
    // url_new gives the lowest free slot, so counting from 0 to 99 proves that none is still held.
    for (int i = 0; i < 100; ++i) EXPECT_EQ(url_new(), i) << "the readers' way out frees";
    EXPECT_EQ(url_new(), -1);
    for (int i = 0; i < 100; ++i) close_url(i);
    EXPECT_EQ(open_descriptors(), before);
}

TEST(Url, ASilentServerCostsTheTimeOutOnly) {
    const web_peer server([](const std::string &) { return "HTTP/1.0 200 OK\r\n\r\nhalf"; }, true);
    const url_handle url;
    int ticks = 3;
    url_ioctl(url, URL_SET_TIMEOUT, &ticks);
    ASSERT_EQ(open_url_plain(url, server.host, "x"), 0);
    char text[20];
    // No 'z' ever comes: the wait runs out after 3 ticks and leaves the bytes unread.
    EXPECT_EQ(url_recv_until(url, text, 'z', sizeof text), -1);
    // The 6 are the blank line's "\r\n" and "half"; the read asks for 20 and returns what it has
    // when the time is up.
    EXPECT_EQ(url_read(url, text, sizeof text), 6) << "nothing was taken before";
    EXPECT_EQ(url_ioctl(url, URL_GET_TIMEOUT, &ticks), 0);
    EXPECT_EQ(ticks, 3);
    // An abort outlasts the call it ends: even a new open fails until it is cleared.
    url_ioctl(url, URL_ABORT);
    EXPECT_EQ(open_url_plain(url, server.host, "x"), -1);
    url_ioctl(url, URL_CLEAR_ABORT);
    EXPECT_EQ(open_url_plain(url, server.host, "x"), 0);
}

} // namespace
