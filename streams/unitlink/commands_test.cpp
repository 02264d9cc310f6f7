#include "streams/unitlink/internal.h"

#include "analytics/vmd/vmd.h"
#include "analytics/vmdserv/vmdserv.h"
#include "board/eeprom/eeprom.h"
#include "board/systemstate/systemstate.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "cmd/daemons/daemons.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"
#include "streams/localstreams/localstreams.h"
#include "streams/unitlink/peer.h"
#include "streams/unitlink/unitlink.h"
#include "streams/unitlink/wire.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/home.h"
#include "tests/support/tcp_pair.h"
#include "web/realms/realms.h"

#include <gtest/gtest.h>

using namespace unitlink;

namespace {

constexpr mac_address friendly = {2, 0x4B, 1, 2, 3, 4}, stranger = {2, 0x4B, 9, 9, 9, 9};

class Commands : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static const test_home home;
        const int offset = 11'000 + getpid() % 4000; // ports that nobody else has
        ASSERT_TRUE(machine::open({home.path(), "", offset}));
        hw_config.cameras = 4;
        timer_init();
        ASSERT_EQ(fs_init(), 0);
        core_variables_init();
        compress_res_init();
        vidfncs_init();
        capability_str_init();
        streams_init();
        ipcam_init();
        vmd_settings_init();
        img_streams_init();
        unitlink_init();
        set_system_up_state(SYSTEM_UP);
        kernel::settle(); // the cameras' texts are made meanwhile
    }

    static std::string ask(std::span<const std::uint8_t> message) {
        const tcp_pair line;
        EXPECT_EQ(send(line.client, message.data(), message.size(), 0), std::ssize(message));
        shutdown(line.client, SHUT_WR);
        serve_command(line.server, daemon_entry{});
        return line.heard();
    }

    // This unit is the other one, too: its first camera is its second.
    static void show_itself() {
        eeprom_cal.eth0_mac = friendly;
        daemon_entry service;
        service.name = "streamcmd";
        service.port = command_port;
        service.handler = serve_command;
        static const int started = daemon_start(service);
        EXPECT_EQ(started, 0);
        set_sysvar("ip_cam_url[1]", "127.0.0.1");
        set_sysvar("cam_mode[1]", "4");
    }
    // Sockets take real time.
    template <typename Check> static bool soon(Check is_so) {
        for (int n = 0; n < 5000 && !is_so(); ++n) {
            kernel::advance(1);
            usleep(1000);
        }
        return is_so();
    }

    // A stream of one of this unit's cameras.
    static std::string want(const stream_request &request, const mac_address &who = friendly) {
        std::array<std::uint8_t, stream_request_size> body{};
        stream_request_store(request, body);
        return ask(make_command(CMD_STREAM_REQUEST, body, who));
    }
};

TEST_F(Commands, OfUnitsThatAreWrongAreRefused) {
    const std::string nothing(512, '\0');
    const std::array<std::uint8_t, 2000> zeroes{};
    const auto made = [&](std::size_t size, command type = CMD_STREAM_REQUEST) {
        return make_command(type, std::span(zeroes).first(size - identity_size), friendly);
    };
    auto unmarked = made(84), cut = made(84);
    unmarked[8] = 0;
    cut.resize(50);
    const struct {
        std::vector<std::uint8_t> message;
        std::string answer;
    } cases[] = {
        {made(83), nothing},
        {made(1025), ""},
        {made(1024), nothing},
        {unmarked, ""},
        {cut, ""},
        {made(84, command(3)), ""},
        {{1, 2, 3}, ""},
        {made(12, CMD_CAPABILITY), nothing},
        {made(8, CMD_KEEP_ALIVE), std::string(1, '\0')},
        {made(24, CMD_TEXT_IN_IMAGE), ""},
    };
    for (const auto &[message, answer] : cases) EXPECT_EQ(ask(message), answer) << message.size();

    const stream_request wrong[] = {
        {.stream = 6, .camera = 2, .source_camera = 5},
        {.stream = 6, .camera = 2, .source_camera = 0},
        {.stream = 6, .camera = 33, .source_camera = 1},
        {.stream = 10, .camera = 2, .source_camera = 1},
        {.stream = 24, .camera = 2, .source_camera = 1},
        {.stream = -1, .camera = 2, .source_camera = 1},
    };
    for (const stream_request &each : wrong) EXPECT_EQ(want(each), nothing);
    EXPECT_EQ(peer_camera(STREAM_TCP, 1), 0);
}

// Whoever refreshes all his streams has named what he wants: whatever else goes to him ends.
TEST_F(Commands, TheLiveStreamOfACameraIsServedAndEndsWithTheOthers) {
    const stream_request live{.stream = 29, .camera = 2, .source_camera = 1};
    EXPECT_TRUE(want(live).starts_with("vid_std=0&hres=704"));
    EXPECT_EQ(local_streams_cameras(), 1U);
    stream_request other = live;
    other.source_camera = other.camera = 3;
    ASSERT_EQ(img_stream_request(other), 0);
    EXPECT_EQ(local_streams_cameras(), 5U);
    stream_request motion = live; // described only
    motion.stream = 28;
    motion.flags = STREAM_REQ_REFRESH_ALL_STREAMS;
    EXPECT_TRUE(want(motion).starts_with("vid_std=0&hres=704"));
    EXPECT_EQ(local_streams_cameras(), 1U);
    withdraw_requests(STREAM_TCP);
    EXPECT_EQ(local_streams_cameras(), 0U);
}

TEST_F(Commands, OldRequestsDoNotComeBack) {
    stream_request request{.stream = 6, .camera = 7, .source_camera = 2, .sequence = 10};
    EXPECT_TRUE(want(request).starts_with("vid_std=0&hres=704"));
    EXPECT_EQ(peer_camera(STREAM_TCP, 2), 7);
    request.sequence = 9;
    request.state = STREAM_CANCEL;
    EXPECT_TRUE(want(request).starts_with("vid_std=0"));
    EXPECT_EQ(peer_camera(STREAM_TCP, 2), 7);
    request.sequence = 11;
    want(request);
    EXPECT_EQ(peer_camera(STREAM_TCP, 2), 0);
    withdraw_requests(STREAM_TCP);
}

TEST_F(Commands, OnlyOneUnitIsServed) {
    const std::string nothing(512, '\0');
    const stream_request request{.stream = 6, .camera = 1, .source_camera = 1};
    const ip_address here = {127, 0, 0, 1};
    EXPECT_NE(want(request), nothing);
    EXPECT_EQ(want(request, stranger), nothing);
    EXPECT_TRUE(is_peer(here));
    EXPECT_FALSE(is_peer(stranger, here));
    { const peer_hold data_goes_there; }
    EXPECT_FALSE(is_peer(here)) << "it has left";
    EXPECT_NE(want(request, stranger), nothing);
    kernel::advance(59'000);
    EXPECT_EQ(want(request), nothing);
    kernel::advance(61'000);
    EXPECT_NE(want(request), nothing) << "the other one only asked";

    for (const char *none : {"02:4B:09:09:09", "2,75,9,9,9", "2,75,9,9,9,256"}) {
        set_sysvar("ip_stream_locked_mac", none);
        EXPECT_EQ(want(request, stranger), nothing) << none;
    }
    set_sysvar("ip_stream_locked_mac", "02:4b:09:09:09:09");
    EXPECT_FALSE(is_peer(here)) << "nobody else any more";
    EXPECT_EQ(want(request), nothing);
    kernel::advance(61'000);
    EXPECT_NE(want(request, stranger), nothing);
    for (const char *older : {"2,75,9,9,9,9", "0,0,0,0,0,0"}) {
        set_sysvar("ip_stream_locked_mac", older);
        EXPECT_NE(want(request, stranger), nothing) << older;
    }
    set_sysvar("ip_stream_locked_mac", "");
    { const peer_hold data_goes_there; }
}

TEST_F(Commands, ToWatchACameraFollowEachStart) {
    const auto soon_has = [](const char *name, const std::string &value) {
        return soon([&] {
            std::array<char, 600> text{};
            find_sysvar_value(name, text.data(), text.size(), false);
            return text.data() == value;
        });
    };
    const vmd_activity_config own_mask{};
    vmd_stream_calls.set_up_activity(2, &own_mask); // while it has a plug
    show_itself();
    vmd_stream_calls.want_results(2, true);
    const int reader = posix::open("/stream/ip/127.0.0.1", posix::RDONLY);
    stream_request request{.stream = 6, .camera = 2, .source_camera = 1};
    for (const char *const when : {"at first", "after a restart"}) {
        posix::ioctl(reader, STREAM_IOCTL_REQUEST, &request);
        EXPECT_TRUE(soon_has("ip_stream_vmd_enable[0]", "1")) << when;
        withdraw_requests(STREAM_TCP);
        EXPECT_TRUE(soon_has("ip_stream_vmd_enable[0]", "0"));
    }
    EXPECT_TRUE(soon_has("act_mask1[1]", "65535"));
    posix::close(reader);
}

TEST_F(Commands, ByUdpAreRefusedWhereItsPortIsClosed) {
    show_itself();
    set_sysvar("enable_udp_streams", "1");
    ASSERT_EQ(stream_get_name(2), "/stream/udp/127.0.0.1");
    const int reader = posix::open("/stream/udp/127.0.0.1", posix::RDONLY);
    stream_request request{.stream = 6, .camera = 2, .source_camera = 1};
    posix::ioctl(reader, STREAM_IOCTL_REQUEST, &request);
    EXPECT_TRUE(soon([] { return stream_get_name(2) == "/stream/ip/127.0.0.1"; }));
    EXPECT_EQ(peer_camera(STREAM_UDP, 1), 0);
    posix::close(reader);
    set_sysvar("enable_udp_streams", "0");
}

// The last test: the realm stays.
TEST_F(Commands, WhereViewersLogInOnlyTheUnitThatIsSetIsServed) {
    const std::string nothing(512, '\0');
    const stream_request request{.stream = 6, .camera = 1, .source_camera = 1};
    EXPECT_NE(want(request), nothing);
    parse_web_realm_access("Viewers", "object=display_pic.cgi");
    EXPECT_FALSE(is_peer({127, 0, 0, 1})) << "what it gets ends, too";
    EXPECT_EQ(want(request), nothing);
    set_sysvar("ip_stream_locked_mac", "024B01020304");
    EXPECT_NE(want(request), nothing);
}

} // namespace
