// What players get of a camera, and what they hear when it ends.
#include "cameras/camfail/camfail.h"
#include "runtime/bytes/bytes.h"
#include "store/profiles/profiles.h"
#include "streams/rtp/rtp.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/film.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include <netinet/in.h>
#include <sys/socket.h>

namespace {

using datagram = std::vector<std::uint8_t>;

// At a pair of ports of this machine.
struct player : rtp_viewer {
    // The base class gets only the number of the first port; the pair itself stays with the
    // caller.
    player(int number, const rtp_ports &own)
        : rtp_viewer(number, {127, 0, 0, 1}, own.first), ears(own) {}
    // This is how the test ends a viewer: once stays is false, the next time it is asked it tells
    // the stream to stop.
    bool goes_on() override { return stays; }
    bool is_silent() const override { return false; }
    void is_alive() override {}

    // Takes out all that waits at the socket. The loop ends at the first recv that returns nothing
    // or fails, so the socket must not block. A datagram of more than 2000 bytes would be cut.
    static std::vector<datagram> read(int socket) {
        std::vector<datagram> all;
        datagram packet(2000);
        for (ssize_t size = 0; (size = recv(socket, packet.data(), packet.size(), 0)) > 0;)
            all.emplace_back(packet.begin(), packet.begin() + size);
        return all;
    }
    // Reading empties the socket, so each call returns only what has come since the one before.
    std::vector<datagram> pictures() const { return read(ears.data); }
    std::vector<datagram> reports() const { return read(ears.control); }

    // A reference: the ports must outlive the viewer. The test below declares them first for that.
    const rtp_ports &ears;
    std::atomic<bool> stays = true;
};

class RtpViewers : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static const test_home home;
        start_cameras();
        in_task([] {
            camfail_init();
            vidfncs_set_live_cameras(15);
            rec_profile_init();
        });
    }
};

TEST_F(RtpViewers, SeeNoCameraThatIsSwitchedOffAndHearWhenItIsOver) {
    const rtp_ports ports;
    const auto viewer = std::make_shared<player>(1, ports);
    ASSERT_TRUE(rtp_start(viewer));
    kernel::advance(2000);
    const auto first = viewer->pictures();
    ASSERT_FALSE(first.empty());
    set_sysvar("cam_mode[0]", "0");
    kernel::advance(500);
    // Drops what was still sent while the camera was being switched off, so that the next 3000
    // ticks have to be wholly silent.
    viewer->pictures();
    kernel::advance(3000);
    EXPECT_TRUE(viewer->pictures().empty());
    set_sysvar("cam_mode[0]", "2");
    kernel::advance(3000);
    const auto again = viewer->pictures();
    ASSERT_FALSE(again.empty());
    // Byte 12 is the first behind the fixed RTP header, and its low five bits are the type of an
    // H.264 unit. 7 is a sequence parameter set, which a key picture has in front.
    EXPECT_EQ(again[0][12] & 0x1F, 7) << "it begins with a key picture";

    // Empties the control socket, so that said holds only reports from here on.
    viewer->reports();
    set_sysvar("mpeg_tx_prof_hi_comp[0]", "1");
    kernel::advance(2000); // its pictures have another source by now
    viewer->stays = false;
    kernel::advance(2000);
    const auto said = viewer->reports();
    ASSERT_FALSE(said.empty());
    // Two RTCP parts of 8 bytes each: the second begins at byte 8, has its type in byte 9 and the
    // source that leaves in bytes 12 to 15.
    ASSERT_EQ(said.back().size(), 16U);
    EXPECT_EQ(said.back()[9], 203) << "a goodbye";
    // The goodbye must name the source that stood in bytes 8 to 11 of the very first picture
    // packet, though the pictures changed their origin in between.
    EXPECT_EQ(bytes::load_be32(&said.back()[12]), bytes::load_be32(&first[0][8]));
    set_sysvar("mpeg_tx_prof_hi_comp[0]", "4");
}

// Whatever this unit's own cameras are set to.
TEST_F(RtpViewers, AreToldWhatANetworkCameraSends) {
    // The setting counts cameras from 0, the calls below from 1, so index 1 is camera 2.
    set_sysvar("cam_mode[1]", "3");
    kernel::advance(1100);
    const ip_address here{127, 0, 0, 1};
    // Asks for a new description each time, so it shows what the camera sends at that moment.
    const auto told = [&here](const char *what) {
        return rtp_describe_viewer(2, here).find(what) != std::string::npos;
    };
    EXPECT_TRUE(told("RTP/AVP 97")) << "before its first picture, as the profile says";
    const struct {
        codec kind;
        int width, height;
        const char *described;
    } cases[] = {{codec::mpeg4, 640, 480, "MP4V-ES"},
                 {codec::h264, 640, 360, "H264"},
                 {codec::jpeg, 640, 480, "H264"}}; // made here
    for (const auto &each : cases) {
        film camera(2, {each.kind, each.width, each.height});
        camera.play(1);
        EXPECT_TRUE(told(each.described)) << each.described;
        EXPECT_NE(rtp_describe_group(2, here).find("\r\ni="), std::string::npos) << "its title";
    }
    film camera(2, {codec::mpeg4, 640, 480});
    camera.play(1);
    const std::string large = rtp_describe_viewer(2, here);
    film other(2, {codec::mpeg4, 320, 240});
    other.play(1);
    // Compares from "config=" to the end. Without that word substr would throw and the test would
    // fail, so two descriptions that both lack it can't pass.
    const auto shape = [](const std::string &text) { return text.substr(text.find("config=")); };
    EXPECT_NE(shape(rtp_describe_viewer(2, here)), shape(large));
}

} // namespace
