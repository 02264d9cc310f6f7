#include "streams/rtspcams/rtspcams.h"

#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "cameras/camfail/camfail.h"
#include "cameras/vidfncs/vidfncs.h"
#include "fs/api/api.h"
#include "fs/testing/memfs.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"
#include "streams/rtspcams/internal.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/web_peer.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>

namespace {

using namespace rtspcams;

std::string shown(const char *name) {
    std::array<char, 600> text{};
    find_sysvar_value(name, text.data(), text.size(), true);
    return text.data();
}

class RtspCameras : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        hw_config.cameras = 8;
        timer_init();
        ASSERT_EQ(fs_init(), 0);
        memfs::mount("/appdrive");
        streams_init();
        ipcam_init();
        rtsp_cameras_init();
        rtsp_cameras_start();
    }
};

TEST_F(RtspCameras, NamesOfStreamsNameCameras) {
    EXPECT_EQ(parse_name("7")->camera, 7);
    EXPECT_EQ(parse_name("32/2nd")->choice, stream_choice::second);
    EXPECT_EQ(parse_name("v7://10.0.0.9/live")->url, "rtsp://10.0.0.9/live");
    for (const char *wrong : {"0", "33", "x", "", "v7", "777777777777"}) {
        EXPECT_FALSE(parse_name(wrong)) << wrong;
        EXPECT_EQ(posix::open((std::string("/stream/rtsp/") + wrong).c_str(), posix::RDONLY), -1);
    }
}

TEST_F(RtspCameras, LoginsAreTakenOutOfAddresses) {
    const struct {
        std::string url, rest, user, password;
    } cases[] = {
        {"rtsp://u:p@h/x", "rtsp://h/x", "u", "p"},
        {"rtsp://u@h:554/x", "rtsp://h:554/x", "u", ""},
        {"rtsp://u:p@q:r@h", "rtsp://h", "u", "p@q:r"},
        {"rtsp://u:p/w@h:554/x@y", "rtsp://h:554/x@y", "u", "p/w"},
        {"u:p@h/x", "h/x", "u", "p"},
    };
    for (const auto &each : cases) {
        std::string url = each.url;
        const auto login = take_login(url);
        ASSERT_TRUE(login) << each.url;
        EXPECT_EQ(url + " " + login->user + " " + login->password,
                  each.rest + " " + each.user + " " + each.password);
    }
    for (const std::string none :
         {"rtsp://h:554/x@y", "rtsp://h/", "rtsp://h", "", "@", "rtsp://a:b"}) {
        std::string url = none;
        take_login(url);
        EXPECT_EQ(url, none == "@" ? "" : none);
    }
}

TEST_F(RtspCameras, LoginsStayHiddenAndWithTheirHost) {
    set_sysvar("rtsp_uri_override[1]", "rtsp://joe:a%40b+c@10.0.0.7/live");
    EXPECT_EQ(shown("rtsp_uri_override[1]"), "rtsp://10.0.0.7/live");
    EXPECT_EQ(shown("rtsp_uri_login[1]"), "********");
    EXPECT_EQ(wish_of({.camera = 2})->password, "a@b+c");
    set_sysvar("rtsp_uri_override[1]", "rtsp://10.0.0.7/other");
    EXPECT_EQ(wish_of({.camera = 2})->user, "joe");
    EXPECT_EQ(wish_of({.camera = 2})->url, "rtsp://10.0.0.7/other");
    set_sysvar("rtsp_uri_override[1]", "rtsp://10.0.0.8/other");
    EXPECT_EQ(wish_of({.camera = 2})->user, "");
    const auto direct = wish_of({2, stream_choice::direct, "rtsp://ann:b%40c@10.0.0.8/live"});
    EXPECT_EQ(direct->url + " " + direct->password, "rtsp://10.0.0.8/live b@c");
    set_sysvar("rtsp_uri_override[1]", "");
    EXPECT_FALSE(wish_of({.camera = 2}));
}

// It answers at once, so only the clock holds the unit back.
TEST_F(RtspCameras, ACameraThatRefusesIsAskedEveryFiveSeconds) {
    std::atomic<int> asked{0};
    const web_peer camera([&asked](const std::string &) {
        ++asked;
        return "RTSP/1.0 401 Unauthorized\r\nCSeq: 1\r\n\r\n";
    });
    const auto soon = [](const auto &is_so) {
        for (int n = 0; n < 5000 && !is_so(); ++n)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return is_so();
    };
    safe_config.live_cameras.set(8);
    safe_config.camera_types[3] = CAMERA_STREAM;
    set_sysvar("rtsp_uri_override[3]", ("rtsp://" + camera.host + "/").c_str());
    set_system_up_state(SYSTEM_UP);
    const int reader = posix::open("/stream/rtsp/4", posix::RDONLY);
    ASSERT_GE(reader, 0);
    const int second = posix::open("/stream/rtsp/4", posix::RDONLY);
    EXPECT_TRUE(soon([] { return camfail_get_mask() == 8; })) << "it is told as failed";
    kernel::advance(4500);
    EXPECT_EQ(asked, 1) << "by one task alone";
    kernel::advance(1000);
    EXPECT_TRUE(soon([&] { return asked == 2; }));
    posix::close(second);
    posix::close(reader);
    kernel::advance(5500);
    EXPECT_TRUE(soon([&] { return asked == 3; })) << "who else would find out that it is well?";
    safe_config.camera_types[3] = CAMERA_OFF;
    safe_config.live_cameras.set(0);
    kernel::advance(10'000);
    EXPECT_EQ(asked, 3) << "it is none any more";
    EXPECT_EQ(safe_config.live_cameras.get(), 0U) << "it stays off";
}

} // namespace
