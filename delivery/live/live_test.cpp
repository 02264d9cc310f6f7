/*
 * Runs the live CGI functions from query to bytes on the socket, in kernel time that the tests
 * advance themselves. A `viewer` starts a request in a task and reads the other end of a socket
 * pair, as raw text or as a list of camera numbers. The unit is set up once and shared by the
 * tests, so whoever changes the live cameras, a failure state, the cipher or the rule for delays
 * puts it back.
 */
#include "delivery/live/live.h"

#include "board/systemstate/systemstate.h"
#include "cameras/camfail/camfail.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"
#include "tests/support/tcp_pair.h"
#include "web/http/internal.h"
#include "web/server/internal.h"
#include "web/users/users.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <vector>

namespace {

using testing::HasSubstr;

// Somebody who asked for live pictures.
class viewer {
  public:
    explicit viewer(const std::string &query, const char *entry = "display_pic.cgi",
                    const std::string &user = http_no_user) {
        // The task may run long after the constructor has returned, so it holds copies of the
        // strings. `is_served_` turns true when the CGI function returns, which is how the tests
        // see that a stream has ended.
        in_task([this, query, entry, user] {
            web_request request;
            request.user = user;
            request.realm = "Web";
            request.socket = peers_.server;
            request.peer = {127, 0, 0, 1};
            cgi_call(*cgi_find(entry), query, request);
            is_served_ = true;
        });
    }
    ~viewer() {
        // Closing the client's end is what the stream has to notice. The wait, at most 100 steps
        // of 100 ms, also keeps this object alive while the task still uses its members.
        peers_.close_client();
        for (int waited = 0; !is_served_ && waited < 100; ++waited) kernel::advance(100);
        EXPECT_TRUE(is_served_) << "the viewer's leaving isn't noticed";
    }
    viewer(const viewer &) = delete;
    viewer &operator=(const viewer &) = delete;

    std::string hear(int milliseconds = 0) {
        std::string all = peers_.heard();
        // Reads after each step of 20 ms, so that the socket is emptied and the viewer doesn't
        // count as slow. Time moves in whole steps: 50 ms become 60. With 0 it takes what is there
        // already.
        for (int passed = 0; passed < milliseconds; passed += 20) {
            kernel::advance(20);
            all += peers_.heard();
        }
        return all;
    }
    // The cameras of the JPEG pictures that come meanwhile in a stream of blocks; below 0 for
    // pictures of a failure.
    std::vector<int> cameras(int milliseconds) {
        blocks_ += hear(milliseconds);
        // The HTTP header is cut off once; until its end has come, no block is looked at.
        if (const std::size_t header = blocks_.find("\r\n\r\n");
            !is_begun_ && header != blocks_.npos)
            blocks_.erase(0, header + 4), is_begun_ = true;
        std::vector<int> cameras;
        while (is_begun_ && blocks_.size() > stream_block_header_size) {
            // A block has its kind in byte 0, the camera from 0 in byte 1 and the length of its
            // data from byte 2 on. A failure of camera 2 has 1 in byte 1 and is listed as -2.
            const std::size_t length = stream_block_header_size + bytes::load_be32(&blocks_[2]);
            // The rest of this block is still to come; it stays in `blocks_` for the next call.
            if (blocks_.size() < length) break;
            if (blocks_[0] == BLOCK_JFIF) cameras.push_back(blocks_[1] + 1);
            if (blocks_[0] == BLOCK_PICTURE) cameras.push_back(-blocks_[1] - 1);
            blocks_.erase(0, length);
        }
        return cameras;
    }
    bool is_served() const { return is_served_; }

  private:
    tcp_pair peers_;
    std::string blocks_; // not yet looked at
    bool is_begun_ = false;
    std::atomic<bool> is_served_{false};
};

class Live : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        // Static, so that it outlasts the suite and the services that use it.
        static test_home home;
        start_cameras();
        in_task([] {
            // Bits 0 to 2: cameras 1 to 3 are live, and camera 4 is the first that is refused.
            vidfncs_set_live_cameras(7);
            rec_profile_init();
            camfail_init();
            rep_cipher_vars_init();
            live_init();
            // Before this state `display_pic` answers 503 to everybody.
            set_system_up_state(SYSTEM_UP);
        });
        kernel::settle();
    }
};

TEST_F(Live, RequestsAreUnderstoodOrRefused) {
    // The answers show what parsing made of the query. Audio "2" is bit 33 and so reads 34, while
    // "on" with camera 3 is bit 2 and reads 3. An unknown format falls back to JFIF, which in turn
    // changes the mode minimal to binary.
    const std::pair<const char *, const char *> cases[] = {
        {"", "cam=1&fields=0&res=MED&seq=0000000000000001&dwell=0"},
        {"&seq=6&cam=1", "cam=2&fields=0&res=MED&seq=0000000000000006&"},
        {"&format=mp4", "&format=mp4&audmode=udp&format=minimal&pps=25&"},
        {"&format=x&txmode=minimal", "&format=jfif&audmode=udp&format=binary&pps=0&"},
        {"&format=mp4&fields=1", "&format=jfif&audmode=udp&txmode=mime&"},
        {"&audio=on&cam=3", "&audio=3&"},
        {"&audio=2", "&audio=34&"},
        {"&res=<script>", "&res=%3CSCRIPT%3E&"},
    };
    for (const auto &[query, answer] : cases)
        EXPECT_THAT(viewer(std::string("query_only=1") + query).hear(), HasSubstr(answer));
    EXPECT_THAT(viewer("query_only=1", "display_pic.asf").hear(), HasSubstr("format=mp4"));
    // Camera 4 and camera 64 aren't live, and a profile name that isn't a number is unknown.
    for (const char *query : {"cam=4", "seq=8000000000000000", "dindex=night"})
        EXPECT_THAT(viewer(query).hear(), HasSubstr(" 404 ")) << query;
    // No service has set its entry in `live_calls` here, so audio, monitor and proxy are refused.
    // The last query asks for a port above 65535, the highest there is.
    for (const char *query :
         {"audio=1", "audmask=2", "slaveip=10.0.0.1", "dbproxy=1", "udp_port=70000"})
        EXPECT_THAT(viewer(query).hear(), HasSubstr(" 503 ")) << query;
}

TEST_F(Live, AsManyPicturesAsWantedAreSent) {
    viewer one("fields=1");
    std::string answer;
    // Allows 5 seconds at most; the read after the loop fetches what came just before the stream
    // ended.
    for (int tried = 0; !one.is_served() && tried < 50; ++tried) answer += one.hear(100);
    answer += one.hear();
    EXPECT_TRUE(one.is_served());
    EXPECT_THAT(answer, HasSubstr("\r\nContent-type: image/jpeg\r\n"));
    // FF D9 is the marker that ends a JPEG, so the picture has arrived whole.
    EXPECT_TRUE(answer.ends_with("\xFF\xD9"));

    EXPECT_EQ(viewer("txmode=binary&fields=4").cameras(2000), std::vector<int>(4, 1));
    // Two a second make 6 in 3 seconds; one more or less depends on where the first falls.
    const auto slow = viewer("txmode=binary&pps=2").cameras(3000).size();
    EXPECT_TRUE(slow >= 5 && slow <= 7) << slow;
    viewer brief("duration=2");
    brief.hear(2500);
    EXPECT_TRUE(brief.is_served());
}

TEST_F(Live, EveryCameraComesAtItsFullRate) {
    // Several pictures are on their way at a time.
    dsp::set_fate_rule([](auto) { return dsp::fate{.delay_ms = 10}; });
    for (const char *cameras : {"1", "7"}) {
        viewer watching(std::string("txmode=binary&seq=") + cameras);
        // The first second is left out, as the stream is still starting. After that, 50 pictures
        // in 2 seconds are 25 a second, and a camera must reach this also when three are watched.
        watching.cameras(1000);
        const auto seen = watching.cameras(2000);
        EXPECT_NEAR(std::ranges::count(seen, 1), 50, 2) << cameras;
        EXPECT_NEAR(std::ranges::count(seen, 3), *cameras == '7' ? 50 : 0, 2);
    }
    dsp::set_fate_rule(nullptr);
}

TEST_F(Live, SeveralCamerasComeTogetherOrOneAfterTheOther) {
    // 5 is bits 0 and 2: cameras 1 and 3.
    const auto together = viewer("txmode=binary&seq=5").cameras(2000);
    EXPECT_GE(std::ranges::count(together, 1), 3);
    EXPECT_GE(std::ranges::count(together, 3), 3);
    const auto turns = viewer("txmode=binary&seq=5&dwell=1").cameras(3000);
    // Counts the changes of camera, and the first picture as one, since `last` starts at 0: 1, 1,
    // 3, 3, 1 gives 3.
    const int changes = static_cast<int>(std::ranges::count_if(
        turns, [last = 0](int camera) mutable { return std::exchange(last, camera) != camera; }));
    EXPECT_TRUE(changes >= 2 && changes <= 4) << changes;
}

TEST_F(Live, AFailedCameraIsShownAsSuchUntilItComesBack) {
    viewer watching("txmode=binary&cam=2&repcamfail=0");
    EXPECT_GE(watching.cameras(1000).size(), 3U);
    // Counts cameras from 0, so 1 is the camera 2 that is being watched.
    camfail_set_state(1, true, "TEST");
    EXPECT_EQ(std::ranges::count(watching.cameras(20), -2), 1);
    kernel::advance(3000);
    camfail_set_state(1, false, "TEST");
    // Thrown away: notices and pictures from before the return may still be on their way.
    watching.cameras(500);
    const auto back = watching.cameras(1000);
    EXPECT_GE(std::ranges::count(back, 2), 3);
    EXPECT_EQ(std::ranges::count(back, -2), 0);

    // Of cameras that come one after the other, each is shown failed in its turn.
    camfail_set_state(1, true, "TEST");
    // Camera 1 has the first second, so nothing failed shows in the first 900 ms. The next 900 ms
    // reach the turn of camera 2 and bring one failure; the repeat after 60 is too far off to add
    // another.
    viewer turns("txmode=binary&seq=3&dwell=1&repcamfail=60");
    EXPECT_EQ(std::ranges::count(turns.cameras(900), -2), 0);
    EXPECT_EQ(std::ranges::count(turns.cameras(900), -2), 1);
    timer_set_wall_seconds(timer_wall_seconds() + 3);
    camfail_set_state(1, false, "TEST");

    // Camera 0 asks for the failure picture itself, which comes as an ordinary JPEG answer.
    viewer none("cam=0&fields=1");
    EXPECT_THAT(none.hear(500), HasSubstr("image/jpeg"));
}

TEST_F(Live, WhoMayNotSeeACameraAnyMoreLosesIt) {
    viewer both("txmode=binary&seq=6");
    viewer one("cam=2");
    both.cameras(1000);
    // From cameras 1 to 3 down to 1 and 3. The viewer of camera 2 alone has nothing left and is
    // finished, while the other goes on with camera 3.
    in_task([] { vidfncs_set_live_cameras(5); });
    one.hear(2000);
    both.cameras(500);
    EXPECT_TRUE(one.is_served());
    const auto left = both.cameras(1000);
    EXPECT_EQ(std::ranges::count(left, 2), 0);
    EXPECT_GE(std::ranges::count(left, 3), 3);
    in_task([] { vidfncs_set_live_cameras(7); });
    both.cameras(2000);
    EXPECT_GE(std::ranges::count(both.cameras(1000), 2), 3);

    const auto change = [](auto what) {
        const accounts held;
        what(user_realm_find(held, "Web", true)->users);
    };
    change([](auto &users) {
        users = {{"ann", "old", "", "1-3", ""}, {"bob", "old", "", "1", ""}};
    });
    viewer ann("cam=1", "display_pic.cgi", "ann");
    viewer bob("cam=1", "display_pic.cgi", "bob");
    ann.hear(2000);
    EXPECT_FALSE(ann.is_served() || bob.is_served());
    // Camera 1 leaves the first user's list, which ends that stream; the second user's goes on.
    change([](auto &users) { users[0].live_cameras = "2,3"; });
    ann.hear(2000);
    EXPECT_TRUE(ann.is_served());
    EXPECT_FALSE(bob.is_served());
    // The cameras stay the same here: a changed password hash is enough to end the stream.
    change([](auto &users) { users[1].hash = "new"; });
    bob.hear(2000);
    EXPECT_TRUE(bob.is_served());

    viewer clear("cam=1");
    clear.hear(2000);
    EXPECT_FALSE(clear.is_served());
    // A stream that began in clear must end when a cipher is set, not go on unenciphered.
    set_sysvar("enc_cipher", "93");
    clear.hear(2000);
    EXPECT_TRUE(clear.is_served()) << "from now on only in cipher";
    set_sysvar("enc_cipher", "0");
}

} // namespace
