#include "vout/connections/connections.h"

#include "cameras/camfail/camfail.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"
#include "vout/connections/internal.h"
#include "vout/connections/testing/monitors.h"
#include "vout/decoder/testing/decoder_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

const char *vo_decode_status_text(int) {
    return "";
}

// ---------------------------------------------------------------- the fixture

constexpr int second_monitor = most_vout_segments; // its first segment

void Monitors::SetUpTestSuite() {
    if (vout_monitor_count() > 0) return; // another suite was here before
    static test_home home;
    timer_init();
    timer_set_wall_seconds(1'000'000);
    hw_config.cameras = 4;
    core_variables_init();
    vidfncs_init();
    capability_str_init();
    camfail_init();
    vidfncs_set_live_cameras(7);
    init_voutput(2);
    ASSERT_EQ(create_pic_buffer_queue(), 0);
    vout_connections_init();
    kernel::advance(1000);
    EXPECT_THAT(decoder_log::only().take(), IsEmpty()) << "the temporary picture is disturbed";
}

void Monitors::TearDown() {
    for (const int segment : {0, 1, 2, 3, second_monitor}) connect(segment, "");
    set_sysvar("layouts", "0");
    camfail_set_state(0, false, "test");
    changes(2500);
}

void Monitors::connect(int segment, const std::string &source) {
    const std::string name = "connections[" + std::to_string(segment) + "]";
    ASSERT_EQ(set_sysvar(name.c_str(), source.c_str()), 0);
}

std::vector<std::string> Monitors::changes(int milliseconds) {
    kernel::advance(milliseconds);
    return decoder_log::only().take();
}

namespace {

constexpr const char *full = "0";
constexpr const char *quad = "1";

TEST_F(Monitors, ShowTheUnitsOwnCamerasInTheirLayout) {
    set_sysvar("layouts", quad);
    connect(0, "127.0.0.1/imgtext.cgi?cam=1");
    connect(1, "127.0.0.1/imgtext.cgi?cam=2");
    connect(2, "");
    connect(3, "127.0.0.1/imgtext.cgi?cam=4"); // is switched off
    EXPECT_THAT(changes(), ElementsAre("layout 1", "live 0: camera 1", "live 1: camera 2",
                                       "file 3: camera 4"));
    EXPECT_THAT(changes(1000), ElementsAre("file 2: camera 1"));

    // Two cameras change places: neither is halted once it has its new one.
    connect(0, "127.0.0.1/imgtext.cgi?cam=2");
    connect(1, "127.0.0.1/imgtext.cgi?cam=1");
    EXPECT_THAT(changes(),
                ElementsAre("clear 0", "clear 1", "live 0: camera 2", "live 1: camera 1"));

    // A camera that is wanted twice is where it was put last.
    connect(2, "127.0.0.1/imgtext.cgi?cam=1");
    EXPECT_THAT(changes(), ElementsAre("clear 1", "clear 2", "live 2: camera 1"));
    connect(2, "127.0.0.1/imgtext.cgi?cam=3");
    EXPECT_THAT(changes(),
                ElementsAre("clear 1", "clear 2", "live 1: camera 1", "live 2: camera 3"));

    set_sysvar("layouts", full);
    EXPECT_THAT(changes(), ElementsAre("layout 0", "live 0: camera 2"));
}

TEST_F(Monitors, LendAPlaceAndGetItBack) {
    const std::string first = "127.0.0.1/imgtext.cgi?cam=1";
    set_sysvar("layouts", quad);
    connect(0, first);
    connect(1, "127.0.0.1/imgtext.cgi?cam=3");
    changes(2000);
    const vout_segment_state before = vout_wanted(0, 0);
    setup_segment(0, 0, {.url = before.url, .local_camera = 3, .server_camera = 3});
    EXPECT_THAT(changes(), ElementsAre("clear 0", "clear 1", "live 0: camera 3"));
    connect(0, first); // as a form does that is loaded
    EXPECT_THAT(changes(), IsEmpty());
    setup_segment(0, 0, before);
    EXPECT_THAT(changes(),
                ElementsAre("clear 0", "clear 1", "live 0: camera 1", "live 1: camera 3"));

    setup_segment(0, 0, {});
    EXPECT_THAT(changes(), ElementsAre("clear 0"));
    connect(0, first);
    EXPECT_THAT(changes(), ElementsAre("clear 0", "live 0: camera 1")) << "nobody is there";

    // One viewer leaves, and at once another one comes.
    connect(0, "");
    changes(2000);
    vout_follow_setting(0, 0);
    setup_segment(0, 0, before);
    EXPECT_THAT(changes(), ElementsAre("clear 0", "live 0: camera 1"));

    // A viewer has all of the monitor, and leaves the others theirs.
    const std::string quad_again = "layout " + std::string(quad);
    vout_segment_state viewer = before;
    viewer.is_transient = true;
    vout_show_alone(0);
    setup_segment(0, 0, viewer);
    EXPECT_THAT(changes(), ElementsAre("layout 0", "live 0: camera 1"));
    setup_segment(0, 0, {});
    EXPECT_THAT(changes(), ElementsAre(quad_again, "live 1: camera 3"));
    vout_show_alone(0);
    setup_segment(0, 0, viewer);
    changes();
    set_sysvar("layouts", quad);
    EXPECT_THAT(changes(), ElementsAre(quad_again, "live 0: camera 1", "live 1: camera 3"));
}

TEST_F(Monitors, ShowTheFirstCameraAgainWhereNothingIsChosen) {
    static std::vector<int> heard;
    vout_sound_calls.show_live = [](int monitor, std::span<const int> cameras) {
        if (monitor == 0) heard.assign(cameras.begin(), cameras.end());
    };
    const std::string own = "127.0.0.1/imgtext.cgi";
    setup_segment(0, 0, {.url = own, .local_camera = 3, .server_camera = 3});
    EXPECT_THAT(changes(), ElementsAre("clear 0", "live 0: camera 3"));
    EXPECT_THAT(heard, ElementsAre(3));
    set_sysvar("connections[0]", "none"); // which is no source
    EXPECT_THAT(changes(), IsEmpty());
    setup_segment(0, 0, {});
    vout_follow_setting(0, 0);
    EXPECT_THAT(changes(), ElementsAre("clear 0", "live 0: camera 1"));
    EXPECT_THAT(heard, IsEmpty()) << "nobody has asked for it";
    connect(0, own + "?cam=1");
    EXPECT_THAT(changes(), IsEmpty());
    EXPECT_THAT(heard, ElementsAre(1));
    vout_sound_calls.show_live = nullptr;
}

TEST_F(Monitors, TellThatACameraHasFailedOrIsOff) {
    set_sysvar("layouts", quad);
    connect(0, "127.0.0.1/imgtext.cgi?cam=1");
    connect(1, "127.0.0.1/imgtext.cgi?cam=2");
    changes(2000);
    decoder_log::only().camfail(0, 1, 2);
    EXPECT_THAT(changes(), ElementsAre("file 1: camera 2"));

    vidfncs_set_live_cameras(6);
    EXPECT_THAT(changes(2000), ElementsAre("clear 0", "file 0: camera 1"));
    camfail_set_state(0, true, "test");
    vidfncs_set_live_cameras(7);
    EXPECT_THAT(changes(2000), ElementsAre("clear 0", "live 0: camera 1", "file 0: camera 1"));
}

TEST_F(Monitors, StraightenCamerasWhoseLensBendsLines) {
    set_sysvar("layouts", quad);
    connect(0, "127.0.0.1/imgtext.cgi?cam=1");
    connect(1, "127.0.0.1/imgtext.cgi?cam=2");
    changes(2000);
    set_sysvar("camera_lens_type[1]", "1");
    EXPECT_THAT(changes(), ElementsAre("segment 1, lens 1"));
    connect(1, "127.0.0.1/imgtext.cgi?cam=3");
    EXPECT_THAT(changes(), ElementsAre("clear 1", "segment 1, lens 0", "live 1: camera 3"));
    set_sysvar("camera_lens_type[1]", "0");
}

TEST_F(Monitors, ShareAConnectionToTheSameSource) {
    set_sysvar("layouts", quad);
    for (int segment = 0; segment < 3; ++segment)
        connect(segment, "slaveip=127.0.0.1:1,cam=" + std::to_string(segment + 1));
    connect(3, "slaveip=127.0.0.1:2,cam=1");
    connect(second_monitor, "slaveip=127.0.0.1:1,cam=2");
    changes();
    ASSERT_EQ(vout_connection_count(), 2);
    const auto first = vout_connections.lock()->front();
    EXPECT_EQ(first->url, "127.0.0.1:1/zr_display_pic.cgi?");
    EXPECT_EQ(first->cameras, 7U);
    EXPECT_THAT(connection_routes(*first, 2),
                ElementsAre(vout_route{0, 1, 2}, vout_route{1, 0, 2}));

    // Its cameras change places, and it goes on; without one of them it has to ask anew.
    connect(0, "slaveip=127.0.0.1:1,cam=2");
    connect(1, "slaveip=127.0.0.1:1,cam=1");
    changes();
    EXPECT_THAT(connection_routes(*first, 2),
                ElementsAre(vout_route{0, 0, 2}, vout_route{1, 0, 2}));
    EXPECT_FALSE(first->is_stopped);
    connect(2, "");
    changes();
    EXPECT_TRUE(first->is_stopped);
    EXPECT_THAT(connection_routes(*first), IsEmpty());
    EXPECT_EQ(vout_connection_count(), 2);

    // New places would be black until the next key picture of a stream that has others.
    {
        const auto held = vout_connections.lock();
        for (const auto &each : *held) each->has_predicted = true;
    }
    const auto before = *vout_connections.lock();
    connect(0, "slaveip=127.0.0.1:1,cam=1");
    connect(1, "slaveip=127.0.0.1:1,cam=2");
    changes();
    EXPECT_NE(before[0]->is_stopped, before[1]->is_stopped) << "only the one that has moved";
}

TEST_F(Monitors, AskForASinglePictureAgainWhenTheirLayoutChanges) {
    connect(0, "slaveip=127.0.0.1:1,cam=1&fields=1");
    set_sysvar("layouts", full);
    changes();
    const auto first = vout_connections.lock()->front();
    set_sysvar("layouts", quad);
    changes();
    EXPECT_TRUE(first->is_stopped);
    EXPECT_EQ(vout_connection_count(), 1);
    connect(1, "slaveip=127.0.0.1:1,cam=2&fields=1");
    changes();
    EXPECT_EQ(vout_connection_count(), 2) << "the source sends one picture, of one camera";
}

TEST_F(Monitors, NeverShowTheLoginsOfTheirConnections) {
    const auto read = [](const char *name) {
        std::array<char, 100> text;
        find_sysvar_value(name, text.data(), text.size(), true);
        return std::string(text.data());
    };
    const auto login = [](const char *name = "connection_logins[0]") {
        std::array<char, 100> text;
        sv_sysvar_value(name, text.data(), text.size());
        return std::string(text.data());
    };
    connect(1, "slaveip=127.0.0.1;guard;older,cam=1");
    connect(0, "slaveip=127.0.0.1;guard;secret,cam=1");
    EXPECT_EQ(login("connection_logins[1]"), "127.0.0.1;guard;secret"); // the unit has one for all
    EXPECT_EQ(read("connections[0]"), "slaveip=127.0.0.1,cam=1");
    EXPECT_EQ(read("connection_logins[0]"), "********");
    connect(0, "slaveip=127.0.0.1,cam=2"); // as a page sends back what it was shown
    EXPECT_EQ(login(), "127.0.0.1;guard;secret");
    connect(0, "slaveip=127.0.0.2,cam=2"); // which must not get it
    EXPECT_EQ(login(), "");
}

// ---------------------------------------------------------------- pictures of connections

class Routing : public Monitors {
  protected:
    static pic_buffer *picture(int camera) {
        pic_buffer *const buffer = get_pic_buffer(1000, nullptr, nullptr);
        pic_struct header;
        header.camera = camera;
        header.size = 100;
        std::memcpy(buffer->memory, &header, sizeof header);
        return buffer;
    }
    int deliver(int camera) {
        buffer_ = picture(camera);
        const int result = connection_deliver(*connection_, buffer_, 0, "site");
        kernel::settle();
        return result;
    }

    std::shared_ptr<vout_connection> connection_ = [] {
        auto made = std::make_shared<vout_connection>();
        made->type = VOUT2_LOCAL_REPLAY;
        made->routes = {{0, 0, 1}, {0, 1, 2}, {0, 2, 1}};
        return made;
    }();
    pic_buffer *buffer_ = nullptr;
};

TEST_F(Routing, PicturesReachEverySegmentOfTheirCamera) {
    decoder_log &decoder = decoder_log::only();
    decoder.keeps_them = true;
    EXPECT_EQ(deliver(1), 0);
    EXPECT_THAT(decoder.take(), ElementsAre("picture 0: camera 1", "picture 2: camera 1"));
    EXPECT_EQ(buffer_->links, 2) << "the decoder still reads it";
    EXPECT_EQ(connection_->queued, 2);
    decoder.finish();
    EXPECT_EQ(buffer_->links, 0);
    connection_wait_decoded(*connection_);

    EXPECT_EQ(deliver(3), 0);
    EXPECT_THAT(decoder.take(), IsEmpty());
    EXPECT_EQ(buffer_->links, 0);
}

TEST_F(Routing, ACameraThatCantBeDecodedWaitsForItsNextKeyPicture) {
    for (const int status : {-3, -4}) {
        connection_->got_iframe_mask = 3;
        decoder_log::only().status = status;
        deliver(2);
        decoder_log::only().status = 0;
        EXPECT_EQ(connection_->got_iframe_mask, 1U);
    }
    connection_->routes.clear(); // as long as the monitors change
    deliver(1);
    EXPECT_EQ(connection_->got_iframe_mask, 0U);
}

TEST_F(Routing, PicturesOfPeersStayWithinTheirBuffer) {
    for (const int length : {-1, 1 << 20, 0x7fffffff}) {
        pic_buffer *const buffer = picture(1);
        reinterpret_cast<pic_struct *>(buffer->memory)->comment_length = length;
        EXPECT_EQ(connection_deliver(*connection_, buffer, 0, ""), -1);
        EXPECT_EQ(buffer->links, 0);
    }
    EXPECT_THAT(changes(), IsEmpty());
}

TEST_F(Routing, StatusPicturesGiveWayToPictures) {
    connection_show_status(*connection_, "connecting.jpg");
    deliver(1);
    decoder_log::only().take();
    EXPECT_THAT(changes(2500), ElementsAre("file 1: camera 2"));
}

} // namespace
