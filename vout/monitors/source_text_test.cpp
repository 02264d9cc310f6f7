/*
 * Runs tables of texts through dissect_connection, take_login and vout_source_type and compares
 * the results row by row. The rows hold the accepted spellings along with near misses that must be
 * refused or left alone.
 */
#include "vout/monitors/source_text.h"

#include <gtest/gtest.h>

// The command "pic.cgi?" may turn up only in the slaveip= rows. Rows that expect an empty URL
// leave the camera at 1, the default of source_text.
TEST(SourceText, SaysTheUrlAndTheCamera) {
    struct {
        const char *text;
        const char *url; // null: not understood
        int camera = 1;
    } const cases[] = {
        {"", ""},
        {",cam=3", ""},
        {"slaveip=10.0.0.7,cam=3", "10.0.0.7/pic.cgi?", 3},
        {"slaveip=10.0.0.7,seq=c", "10.0.0.7/pic.cgi?", 3},
        {"slaveip=10.0.0.7,seq=0x4", "10.0.0.7/pic.cgi?", 3},
        {"slaveip=Unit,res=HI&cam=3&format=mp4", "unit/pic.cgi?res=hi&format=mp4", 3},
        {"slaveip=10.0.0.7,seq=f&dwell=5;rest", "10.0.0.7/pic.cgi?seq=f&dwell=5", 0},
        {"slaveip=10.0.0.7", nullptr},
        {"10.0.0.7/a.cgi?cam=4", "10.0.0.7/a.cgi?", 4},
        {"10.0.0.7/a.cgi?cam=4&res=hi", "10.0.0.7/a.cgi?res=hi", 4},
        {"10.0.0.7/a.cgi?res=hi&seq=10", "10.0.0.7/a.cgi?res=hi", 5},
        {"http://10.0.0.7:81/a.cgi?cam=4", "10.0.0.7:81/a.cgi?", 4},
        {"cam=4", nullptr},
        {"10.0.0.7/a.cgi?webcam=4", nullptr},
        {"10.0.0.7/a.cgi?cam=-4", nullptr},
        {"10.0.0.7/a.cgi?seq=0", nullptr},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.text);
        const auto source = dissect_connection(each.text, "pic.cgi?", 0, 0);
        // An ASSERT leaves the whole test, so the rows after a mismatch don't run. It has to,
        // because the comparisons below need both a result and a URL that isn't null.
        ASSERT_EQ(source.has_value(), each.url != nullptr);
        if (!source) continue;
        EXPECT_EQ(source->url, each.url);
        EXPECT_EQ(source->camera, each.camera);
    }
}

// A row without a password may still expect a shorter text: an unfinished login is removed but not
// returned.
TEST(SourceText, NoLoginStaysInIt) {
    struct {
        const char *text;
        const char *rest;
        const char *password = nullptr; // null: no login
    } const cases[] = {
        {"slaveip=10.0.0.7;guard;secret,cam=2", "slaveip=10.0.0.7,cam=2", "secret"},
        {"slaveip=10.0.0.7;guard;a;b,cam=2", "slaveip=10.0.0.7,cam=2", "a;b"},
        {"slaveip=10.0.0.7;guard;secret", "slaveip=10.0.0.7"},
        {"slaveip=10.0.0.7;guard,cam=2", "slaveip=10.0.0.7,cam=2"},
        {"slaveip=guard:secret@10.0.0.7,cam=2", "slaveip=10.0.0.7,cam=2", "secret"},
        {"slaveip=10.0.0.7,dwell=5;cam=2", "slaveip=10.0.0.7,dwell=5;cam=2"},
        {"slaveip=10.0.0.7", "slaveip=10.0.0.7"},
        {"http://guard:a:b@10.0.0.7/a.cgi?cam=1", "http://10.0.0.7/a.cgi?cam=1", "a:b"},
        {"guard@10.0.0.7/a.cgi?cam=1", "10.0.0.7/a.cgi?cam=1", ""},
        {"10.0.0.7/a.cgi?mail=a@b/", "10.0.0.7/a.cgi?mail=a@b/"},
        {"", ""},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.text);
        std::string text = each.text;
        const auto login = take_login(text);
        // Checked before the ASSERT, so that a wrong rest is reported even when the test ends
        // there.
        EXPECT_EQ(text, each.rest);
        ASSERT_EQ(login.has_value(), each.password != nullptr);
        if (!login) continue;
        // Host and user are the same in each row that yields a login, so the table doesn't list
        // them.
        EXPECT_EQ(login->host, "10.0.0.7");
        EXPECT_EQ(login->user, "guard");
        EXPECT_EQ(login->password, each.password);
    }
}

// The useradmin.cgi rows hide a picture function in the query, before "..", behind an encoded "?"
// or behind a space; none may count. The row with port 9999 needs a port offset other than 9919,
// and the last one needs localhost to be found as a loopback address.
TEST(SourceText, TellsWhoBringsThePictures) {
    struct {
        const char *url;
        int type;
    } const cases[] = {
        {"", VOUT2_NONE},
        {"localhost/zr_imgtext.cgi?", VOUT2_LOCAL_LIVE},
        {"127.0.0.1/display_pic.cgi?", VOUT2_REMOTE_LIVE},
        {"127.0.0.1/useradmin.cgi?user=x&/display_pic.cgi?cam=1", VOUT2_NONE},
        {"127.0.0.1/display_pic.cgi/../useradmin.cgi?user=x", VOUT2_NONE},
        {"127.0.0.1/useradmin.cgi%3Fuser=x&/display_pic.cgi?cam=1", VOUT2_NONE},
        {"127.0.0.1/useradmin.cgi /display_pic.cgi?cam=1", VOUT2_NONE},
        {"127.0.0.1/replay_pic.cgi?", VOUT2_LOCAL_REPLAY},
        {"127.0.0.1:9999/replay_pic.cgi?", VOUT2_REMOTE_REPLAY},
        {"10.0.0.7/zr_replay_pic.cgi?", VOUT2_REMOTE_REPLAY},
        {"localhost/replay_pic.cgi?", VOUT2_LOCAL_REPLAY},
    };
    for (const auto &each : cases) EXPECT_EQ(vout_source_type(each.url), each.type) << each.url;
}
