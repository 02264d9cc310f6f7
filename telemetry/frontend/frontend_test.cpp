#include "telemetry/frontend/frontend.h"

#include "alarms/services/services.h"
#include "cmd/mci/mci.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "net/udp/udp.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/manager/manager.h"
#include "telemetry/services/services.h"
#include "tests/support/converse.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"

#include <atomic>
#include <string>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// Whoever else tests on this machine has others.
int find_free_port() {
    std::uint16_t port = 0;
    const int socket = udp_open("udp/0", 0);
    udp_ioctl(socket, UDP_GET_LOCAL_PORT, &port);
    udp_close(socket);
    return port;
}
int keys_port = 0;

// A unit with Pelco-D domes as cameras 1 to 3.
class Keys : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        log_init("/tool/nil");
        end = start_serial_ports()[2];
        fs_init();
        ser_init();
        add_telem_sysvars();
        add_telem_frontend_sysvars();
        set_sysvar("port_type[2]", "3");
        set_sysvar("telm_port_protocol[2]", "17");
        for (const char *camera : {"telm_cam_protocol[0]", "telm_cam_protocol[1]"})
            set_sysvar(camera, "17");
        keys_port = find_free_port();
        set_sysvar("telm_port", std::to_string(keys_port).c_str());
        telemetry_calls.is_proxy = [] { return is_proxy.load(); };
        telemetry_calls.proxy_camera = [](int camera, telemetry_proxy_camera *found) {
            *found = {"127.0.0.1", camera + 10, port_there};
            return camera < 5;
        };
        tlm_system_init();
        telem_frontend_start();
        hear(2000);
    }

    // The frames without sync, the first command byte and the sum.
    static std::string hear(int ms) {
        std::string heard;
        for (; ms > 0; ms -= 10) {
            kernel::advance(10);
            heard += end->take();
        }
        std::string frames;
        for (std::size_t at = 0; at + 7 <= heard.size(); at += 7) {
            const auto byte = [&](std::size_t n) {
                return static_cast<unsigned char>(heard[at + n]);
            };
            char text[20];
            std::snprintf(text, sizeof text, "%s%d:%02x%02x%02x", at != 0 ? " " : "", byte(1),
                          byte(3), byte(4), byte(5));
            frames += text;
        }
        return frames;
    }

    static inline far_end *end = nullptr;
    static inline std::atomic<bool> is_proxy{false};
    static inline std::atomic<int> port_there{0};
};

TEST_F(Keys, EveryKeyboardHasItsOwnCameraAndSpeed) {
    const int first = telem_new_keyboard();
    const int second = telem_new_keyboard();
    telem_keys_from(first, "*201");
    telem_keys_from(second, "*202z4");
    telem_keys_from(first, "6");
    EXPECT_EQ(hear(100), "2:043f00 1:022d00");
    EXPECT_EQ(alarm_calls.telemetry_keys("*202~*905~"), 0);
    telem_keys_from(first, "B");
    EXPECT_EQ(hear(200), "2:000000 1:000000 2:070005");

    telem_keys_from(first, "4");
    EXPECT_EQ(hear(100), "1:042d00");
    telem_keys_from(first, "\x04"); // a connection that broke
    EXPECT_EQ(hear(2000), "1:000000");
}

TEST_F(Keys, OfANewConsoleGoToTheSelectedCamera) {
    telem_local_chars_send("*202");
    const int console = telem_new_keyboard();
    telem_keys_from(console, "6");
    EXPECT_EQ(hear(100), "2:022d00");
    telem_keys_from(console, "\x04");
    hear(2000);
}

// A guard who keeps a key pressed doesn't get the first one back when another alarm comes.
TEST_F(Keys, OfAlarmsTakeSeveralCameras) {
    const int guard = telem_new_keyboard();
    telem_keys_from(guard, "*201z4");
    EXPECT_EQ(hear(100), "1:043f00");
    for (const char *keys : {"*201~*905~", "*202~*906~"}) alarm_calls.telemetry_keys(keys);
    telem_keys_from(guard, "4");
    std::string heard = hear(300);
    EXPECT_THAT(heard, testing::EndsWith("1:070005"));
    EXPECT_THAT(heard, testing::HasSubstr("2:070006"));
    hear(1000);
    telem_keys_from(guard, "4");
    EXPECT_EQ(hear(100), "1:043f00");
    telem_keys_from(guard, "\x04");
    hear(2000);
}

TEST_F(Keys, ComeByTheirNumbersFromMachineCommands) {
    const auto type = [](const std::string &key) {
        return converse("", [&] { process_mci_msg(("M\\SEND_KEY\\" + key).c_str()); });
    };
    telem_local_chars_send("*201");
    for (const char *key : {"0x36", "35"}) EXPECT_EQ(type(key), "\x1bP\\OK\r\n");
    EXPECT_EQ(hear(2000), "1:022d00 1:000000"); // then others may steer
    EXPECT_THAT(type("300"), testing::StartsWith("Error - key=300\r\n"));
    EXPECT_THAT(type("x"), testing::HasSubstr("BAD ARGUMENT\\1"));
}

TEST_F(Keys, ComeByTheNetworkToo) {
    ASSERT_EQ(udp_send_once("127.0.0.1", keys_port, "*201*709~2", 10), 10);
    tlm_camera_state camera;
    do { // the network has its own time
        std::this_thread::yield();
        kernel::settle();
        tlm_get_camera_state(0, &camera);
    } while (camera.motion == 0);
    EXPECT_EQ(hear(200), "1:030009 1:08002d");
    udp_send_once("127.0.0.1", keys_port, "#", 1);
}

// More than the unit can remember, as somebody may feign.
TEST_F(Keys, OfManyPeersStopWhatTheForgottenOnesMove) {
    const int pipe = posix::open("/tool/spipe/tlm", posix::WRONLY);
    const auto press = [pipe](int peer, char key, int port = 9) {
        const std::string line = str_printf("%d,1,%d,%d\n", key, peer, port);
        posix::write(pipe, line.data(), line.size());
        kernel::settle();
    };
    const int guard = telem_new_keyboard();
    telem_keys_from(guard, "*202");
    hear(2000);
    press(1, '6');
    EXPECT_EQ(hear(100), "1:022d00");
    for (int peer = 2; peer < 300; ++peer) press(peer, '~');
    EXPECT_EQ(hear(2000), "1:000000");
    telem_keys_from(guard, "6");
    EXPECT_EQ(hear(100), "2:022d00") << "the unit's own guards keep their cameras";
    telem_keys_from(guard, "\x04");
    hear(2000);

    // A program that sends each key from another port leaves the others their cameras.
    for (const char key : {'*', '2', '0', '2'}) press(500, key);
    for (int port = 1; port < 300; ++port) press(501, '~', port);
    press(500, '6');
    EXPECT_EQ(hear(100), "2:022d00");
    press(500, '#');
    hear(2000);
    posix::close(pipe);
}

// A camera's unit has numbers of its own, and is told when nobody steers that camera any more.
TEST_F(Keys, ArePassedOnToClosedNetworks) {
    const int there = udp_open("udp/0", 0);
    std::uint16_t port = 0;
    udp_ioctl(there, UDP_GET_LOCAL_PORT, &port);
    port_there = port;
    is_proxy = true;
    const auto heard = [there] {
        std::array<char, 100> text{};
        const kernel::outside_kernel outside;
        udp_read(there, text.data(), text.size());
        return std::string(text.data());
    };
    const auto send = [](const std::string &keys) {
        udp_send_once("127.0.0.1", keys_port, keys.data(), keys.size());
    };
    const int sender = udp_open(("udp/" + std::to_string(keys_port) + "/127.0.0.1").c_str(), 2);
    const auto say = [sender](std::string_view keys) {
        udp_write(sender, keys.data(), keys.size());
    };
    say("\x02*2034\x03");
    EXPECT_EQ(heard(), "*2134");
    say("\x02*905\x03");
    EXPECT_EQ(heard(), "*905");
    say("\x02*2006\x03");
    EXPECT_EQ(heard(), "6") << "there is no camera 0";
    kernel::advance(62'000);
    EXPECT_EQ(heard(), "#") << "nobody steers any more";
    say("\x02~4\x03");
    EXPECT_EQ(heard(), "*213~4") << "who comes again is new there";
    send("\x02*905\x03"); // of somebody who has no camera
    say("4\x02*80100046\x03");
    EXPECT_EQ(heard(), "#") << "the camera before stops";
    EXPECT_EQ(heard(), "*2146");
    udp_close(sender);
    udp_close(there);
    is_proxy = false;
}

} // namespace
