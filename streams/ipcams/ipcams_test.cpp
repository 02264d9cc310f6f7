/*
 * Drives the camera functions against real sockets on this machine: small web servers that note
 * the request they got, and listening ports that never answer. Waiting is done on the simulated
 * clock of the kernel, with a little real time where a socket needs it. The tests share the global
 * settings and build on each other: the types are loaded by the one call of ipcam_init() in the
 * second test, and later ones pick types such as "JPEG" and "Karto" from them.
 */
#include "streams/ipcams/internal.h"

#include "cameras/camfail/camfail.h"
#include "cameras/vidfncs/vidfncs.h"
#include "fs/testing/memfs.h"
#include "fs/update/update.h"
#include "platform/kernel/kernel.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/services/services.h"
#include "tests/support/tcp_pair.h"
#include "tests/support/web_peer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <future>
#include <string>
#include <thread>

namespace {

TEST(IpCameras, TypesComeFromTheFile) {
    // The brackets in the comment line must not open a section, so two types come out of this.
    const auto types = ipcams::parse_types("# a comment [x]\r\n"
                                           "[Corner Shop 3]\r\n"
                                           "jpeg_image_url=video.cgi?user=low&size=<res>\r\n"
                                           "high = 4CIF \r\n"
                                           "pass=[slow1]med\r\n"
                                           "karto=comp\r\n"
                                           "[b]\r\n"
                                           "mpeg_image_url=m\r\n"
                                           "image_url=j\r\n"
                                           "multiple=TRUE\r\n");
    ASSERT_EQ(types.size(), 2U);
    // Blanks in a section's name become underscores, and this is the name that a type has from
    // then on.
    EXPECT_EQ(types[0].name, "Corner_Shop_3");
    EXPECT_EQ(types[0].jpeg_url, "video.cgi?user=low&size=<res>");
    // The first section has no address for MPEG, so the one for JPEG serves for both.
    EXPECT_EQ(types[0].mpeg_url, types[0].jpeg_url);
    EXPECT_EQ(types[0].password, "[slow1]med") << "words behind the \"=\" are no keys";
    EXPECT_EQ(types[0].res_low, "");
    EXPECT_EQ(types[0].family, IPCAM_COMPATIBLE);
    // The "image_url" that comes later in the section leaves this one as it was.
    EXPECT_EQ(types[1].mpeg_url, "m");
    EXPECT_TRUE(types[1].multiple);
}

TEST(IpCameras, RequestsGoToTheCamerasOwnServer) {
    memfs::mount("/appdrive");
    // Both have to be in place before ipcam_init(), which looks for the file of types on the
    // drive.
    ASSERT_EQ(update_fs_register() + fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
    ipcam_init();
    ASSERT_FALSE(ipcam_types().empty()) << "a new drive has some";
    telemetry_ip_camera found;
    EXPECT_FALSE(telemetry_calls.ip_camera(2, &found)) << "it is plugged in here";

    std::string asked;
    const web_peer camera([&asked](const std::string &head) {
        asked = head;
        return "HTTP/1.0 200 OK\r\nContent-type: text/plain\r\n\r\npan=3\r\n";
    });
    const std::string port = camera.host.substr(camera.host.find(':') + 1);
    // Settings count from 0 and cameras from 1, so index 1 here is camera 2 in the calls below.
    safe_config.camera_types[1] = CAMERA_IP;
    set_sysvar("ip_cam_type[1]", "JPEG");
    set_sysvar("ip_cam_url[1]", "joe:secret@127.0.0.1"); // which nobody may read there
    set_sysvar("ip_cam_port[1]", port.c_str());
    set_sysvar("ip_cam_number[1]", "4");
    ASSERT_TRUE(telemetry_calls.ip_camera(2, &found));
    EXPECT_EQ(found.host, camera.host);
    EXPECT_EQ(found.channel, 4);

    std::string answer;
    // The header isn't counted: "pan=3" and its line end make 7 bytes.
    EXPECT_EQ(ipcam_tcp_out_response(2, "/axis-cgi/com/ptz.cgi?move=left", &answer), 7);
    EXPECT_EQ(answer, "pan=3\r\n");
    EXPECT_EQ(asked.substr(0, asked.find(" HTTP")), "GET /axis-cgi/com/ptz.cgi?move=left");
    // Camera 1 isn't one of the network here.
    EXPECT_EQ(ipcam_tcp_out_response(1, "x", &answer), -1);

    // Unlike the page above, the value comes without its line end, but still with the name in
    // front.
    EXPECT_EQ(ipcam_peripheral_get(2, "pan[1]", &answer), 0);
    EXPECT_EQ(answer, "pan=3");
    EXPECT_TRUE(asked.starts_with("GET /variable.cgi?variable=pan[1] HTTP")) << asked;
    // The first "=" separates name and value and stays; the "&" has to be escaped, or "b" would
    // arrive as a field of its own.
    EXPECT_EQ(ipcam_peripheral_set(2, "title=a&b"), 0);
    EXPECT_TRUE(asked.starts_with("GET /peripheral.frm?title=a%26b HTTP")) << asked;
}

TEST(IpCameras, AddressesAreFilledIn) {
    safe_config.camera_types[2] = CAMERA_IP;
    set_sysvar("ip_cam_type[2]", "Karto");
    set_sysvar("ip_cam_number[2]", "7");
    // At 12 pictures a second "<canonfps>" gives 12 * 1000 = 12000, and at 40 "<iqeyefps>" gives 1
    // / 40 = 0.025. A rate of 0 must not be divided by and yields 1. Markers that aren't known
    // vanish, and so does a "<" that nothing closes.
    const struct {
        const char *fps;
        const char *pattern;
        const char *url;
    } cases[] = {
        {"12", "a?c=<cam>&r=<res>&f=<fps>&i=<jvcfps>&k=<canonfps>",
         "a?c=7&r=med&f=12&i=66&k=12000"},
        {"40", "<ip>/<jvcfps>,<iqeyefps>", "10.0.0.7:81/1000,0.025"},
        {"0", "<iqeyefps><jvcvnet><other>x<", "1x"},
    };
    for (const auto &each : cases) {
        set_sysvar("ip_cam_fps[2]", each.fps);
        EXPECT_EQ(ipcam_build_url(3, each.pattern, "10.0.0.7:81", 1), each.url);
    }
    // Four spellings of one page. Where the address names no host, the second argument does, and
    // the path loses its leading slash.
    for (const char *url : {"x/y", "/x/y", "10.0.0.7:81/x/y", "http://10.0.0.7:81/x/y"}) {
        const ipcams::page page = ipcams::page_of(url, "10.0.0.7:81");
        EXPECT_EQ(page.host + " " + page.path, "10.0.0.7:81 x/y") << url;
    }
}

// Also where nobody wants its pictures.
TEST(IpCameras, OneWithoutPicturesIsToldAsFailed) {
    // Connections to this port come about, since the system accepts them into the queue, but no
    // answer follows.
    const auto [silent, port] = listen_locally();
    hw_config.cameras = 4;
    timer_init();
    // A mask with bit 3 for camera 4, like the 8 that camfail_get_mask() has to return.
    safe_config.live_cameras.set(8);
    safe_config.camera_types[3] = CAMERA_IP;
    set_sysvar("ip_cam_type[3]", "JPEG");
    set_sysvar("ip_cam_url[3]", "127.0.0.1");
    set_sysvar("ip_cam_port[3]", std::to_string(port).c_str());
    ipcam_start();
    kernel::advance(29'000);
    EXPECT_EQ(camfail_get_mask(), 8U);
    kernel::advance(200'000);
    // Atomic, as the server counts in another thread than the one that waits below.
    std::atomic<int> asked{0};
    const web_peer refusing([&asked](const std::string &) {
        ++asked;
        return "HTTP/1.0 404 Not Found\r\n\r\n";
    });
    set_sysvar("ip_cam_port[3]", refusing.host.substr(refusing.host.find(':') + 1).c_str());
    // Both clocks have to move: the simulated one for the pause before the next attempt, the real
    // one for the socket. It gives up after 50 simulated seconds.
    for (int n = 0; n < 5000 && asked == 0; ++n) {
        kernel::advance(10);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // The simulated clock stands still here, so a second request in this time would have come
    // without a pause.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(asked, 1) << "again after a pause";
    // The camera is switched off and gets a second to notice, before the sockets go away.
    safe_config.camera_types[3] = CAMERA_OFF;
    kernel::advance(1000);
    close(silent);
}

// However they speak. Those with other modes aren't meant.
TEST(IpCameras, AreRecordedAsTheirMaskSays) {
    imgrequest_init();
    rec_profile_init();
    imgrequest_assign_codecs(1, 4, 1);
    safe_config.live_cameras.set(7);
    // With an empty mask the two CAMERA_IP cameras aren't recorded, whichever way their type
    // speaks. The third has another mode and stays, which leaves bit 2, that is 4.
    const struct {
        int mode;
        const char *type;
    } cases[] = {{CAMERA_IP, "JPEG"}, {CAMERA_IP, "RTSP"}, {CAMERA_STREAM, "RTSP"}};
    for (int n = 0; n < 3; ++n) {
        safe_config.camera_types[n] = cases[n].mode;
        set_sysvar(str_printf("ip_cam_type[%d]", n).c_str(), cases[n].type);
    }
    set_sysvar("ipc_unset_rec_mask[0]", "0");
    kernel::advance(2000);
    EXPECT_EQ(profile_recorded_cameras(), 4U);
    // Put back for the tests that follow.
    set_sysvar("ipc_unset_rec_mask[0]", "7");
    safe_config.live_cameras.set(0);
    kernel::advance(2000);
}

// Its stop can't wait until another one has been given up.
TEST(IpCameras, OneThatDoesntAnswerHoldsUpNobody) {
    const auto [silent, silent_port] = listen_locally();
    // A promise takes one value, so this server must be asked once and no more.
    std::promise<std::string> asked;
    const web_peer camera([&asked](const std::string &head) {
        asked.set_value(head);
        return "HTTP/1.0 200 OK\r\n\r\n";
    });
    const std::string ports[] = {std::to_string(silent_port),
                                 camera.host.substr(camera.host.find(':') + 1)};
    for (const int n : {0, 1}) {
        safe_config.camera_types[n] = CAMERA_IP;
        set_sysvar(str_printf("ip_cam_url[%d]", n).c_str(), "127.0.0.1");
        set_sysvar(str_printf("ip_cam_port[%d]", n).c_str(), ports[n].c_str());
    }
    // Camera 1 is the silent one and is asked first; the request to camera 2 has to get through
    // while that one still waits.
    EXPECT_EQ(ipcam_tcp_out_post(1, "move=left"), 0);
    EXPECT_EQ(ipcam_tcp_out_post(2, "move=stop"), 0);
    kernel::settle();
    auto page = asked.get_future();
    ASSERT_EQ(page.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    EXPECT_TRUE(page.get().starts_with("GET /move=stop"));

    // Many speeds leave its own stop its place.
    for (int n = 0; n < 100; ++n) EXPECT_EQ(ipcam_tcp_out_post(1, "turn", "turn"), 0);
    // Without a state nothing gives way, so these pile up until there is no room.
    int taken = 0;
    while (taken < 100 && ipcam_tcp_out_post(1, "preset") == 0) ++taken;
    // The 100 turns before replaced each other; had each kept a place, fewer than 18 would be
    // left.
    EXPECT_GE(taken, 18);
    EXPECT_LT(taken, 100);
    // There is no room now, yet this one gets in, because it shares the state "turn" with the one
    // that waits.
    EXPECT_EQ(ipcam_tcp_out_post(1, "stop", "turn"), 0);
    close(silent);
}

} // namespace
