/*
 * Runs the stream manager against a far unit that is played by a source for STREAM_TCP: it keeps
 * the stream that was opened and each request, and the tests write packets into that stream as the
 * unit would. Time moves by kernel::advance, which lets the waits of the reader be checked to the
 * second. The two tests with the fixture share one running reader, so each takes a camera of its
 * own, 7 and 6. Two plain tests check how requests travel and how signatures are judged.
 */
#include "streams/imgstreams/imgstreams.h"

#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "fs/api/api.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "streams/ipcams/ipcams.h"
#include "streams/packets/packets.h"
#include "streams/packets/signature.h"
#include "streams/streamfs/streamfs.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

namespace {

// Another unit, as the unit's links bring it: the stream's name and what was asked of it.
struct far_unit {
    // Outlives each test: asked grows until a test clears it, and stream is the one opened last.
    stream_ref stream;
    std::vector<stream_request> asked;
} far;

// Marked STREAM_FOR_US, since take_packet passes over other packets without a word. The size in
// the header has to be that of the data.
std::vector<std::uint8_t> picture(int camera, std::string_view text, std::uint32_t time = 0) {
    pic_struct header{.camera = camera, .vid_format = PIC_MODE_H264_I};
    header.size = static_cast<std::int32_t>(text.size());
    header.time = time;
    return stream_picture_packet(
        STREAM_FOR_US, header, "",
        {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()});
}

class ImageStreams : public testing::Test {
  protected:
    // Runs once for the suite, so settings, streams and the reader's thread stay from one test to
    // the next.
    static void SetUpTestSuite() {
        static const test_home home;
        hw_config.cameras = 8;
        timer_init();
        ASSERT_EQ(fs_init(), 0);
        core_variables_init();
        vidfncs_init();
        imgrequest_init();
        streams_init();
        ipcam_init();
        img_streams_init();
        // Set before the reader starts, so its first look already meets the far unit.
        stream_set_source(STREAM_TCP,
                          {.start =
                               [](const stream_ref &stream) {
                                   // The reference kept here lets a test ask whether the stream is
                                   // open after the reader has let go of it.
                                   far.stream = stream;
                                   stream_attach(stream, STREAM_HAS_WRITER);
                                   return 0;
                               },
                           .request =
                               [](const stream_ref &, void *record) {
                                   // Copied, because ask() passes a record that lives on its own
                                   // stack.
                                   far.asked.push_back(*static_cast<stream_request *>(record));
                                   return 0;
                               }});
        set_system_up_state(SYSTEM_UP);
        img_streams_start();
    }
};

int wants(collection_request *, int command, void *, int) {
    return command == IMGREQUEST_PICTURE_OFFERED ? 1 : -1;
}

// Follows camera 7 from the first viewer to the closed stream. The variables count from 0, so
// index 6 is camera 7, as is bit 6 of the requester's mask.
TEST_F(ImageStreams, AnotherUnitsCameraIsThereWhileSomebodyWantsIt) {
    set_sysvar("ip_cam_url[6]", "10.0.0.7");
    set_sysvar("ip_cam_number[6]", "2");
    set_sysvar("cam_mode[6]", "4");
    EXPECT_EQ(stream_get_name(7), "/stream/ip/10.0.0.7");
    EXPECT_EQ(stream_get_name(1), "");
    kernel::advance(3000);
    EXPECT_EQ(far.stream, nullptr) << "nobody wants it yet";

    const int requester = imgrequest_create_requester(wants, nullptr, 0, 1U << 6);
    const int queue = buffqueue_create(8);
    imgrequest_attachment *const viewer =
        imgrequest_attach_to_requester(requester, {.queue = queue});
    // One look joins the camera, opens the stream and asks for it, so a single request is there.
    kernel::settle();
    ASSERT_NE(far.stream, nullptr);
    ASSERT_EQ(far.asked.size(), 1U);
    EXPECT_EQ(far.asked[0].source_camera, 2);
    EXPECT_EQ(far.asked[0].camera, 7);

    const std::string rubbish = "no packet";
    // Only the last of the four gets through: the first is no packet, camera 3 doesn't come with
    // this stream, and 77 is above most_cameras. Writing succeeds for each, as the reader judges
    // them later.
    for (const auto &packet :
         {std::vector<std::uint8_t>(rubbish.begin(), rubbish.end()), picture(3, "not asked for"),
          picture(77, "no such camera"), picture(7, "good", 1000)})
        EXPECT_GT(stream_write(far.stream, packet), 0);
    // Claims a gigabyte and brings no data; the next one has data but an unknown format. Neither
    // may reach the queue or stop the reader.
    pic_struct longer{.camera = 7, .size = 1 << 30};
    stream_write(far.stream, stream_picture_packet(STREAM_FOR_US, longer, "", {}));
    const pic_struct unknown{.camera = 7, .vid_format = 1000, .size = 4};
    const std::array<std::uint8_t, 4> data{};
    stream_write(far.stream, stream_picture_packet(STREAM_FOR_US, unknown, "", data));
    kernel::settle();
    img_ref img;
    ASSERT_GT(buffqueue_read(queue, &img, nullptr), 0);
    EXPECT_EQ(std::string(img->data.begin(), img->data.end()), "good");
    // The picture said 1000, which is more than 5 seconds away from a clock that has just begun,
    // so correct_time put in this unit's time.
    const std::uint32_t shown_at = img->picture->time;
    EXPECT_LT(shown_at, 100U) << "the other unit's clock is wrong, ours begins";
    EXPECT_LT(buffqueue_read(queue, &img, nullptr), 1);

    // Static, since the service is a plain function pointer and its lambda can't capture anything.
    static std::uint32_t heard_at = 0;
    img_stream_calls.sound = [](int, const aud_header &sound, std::span<const std::uint8_t>) {
        heard_at = sound.seconds;
    };
    std::array<std::uint8_t, aud_header_size> sound;
    aud_header_store({.seconds = 1000}, sound.data());
    stream_write(far.stream,
                 stream_packet_make({.type = STREAM_SOUND, .camera = 7, .payload = sound}));
    kernel::settle();
    EXPECT_EQ(heard_at, shown_at) << "sound stays beside the pictures";

    imgrequest_detach_from_requester(requester, viewer);
    // The close timer starts at the next look, up to 1 second later, and has to pass 10 seconds;
    // the stream closes a second after its last camera has left. So it is still open after 8
    // seconds and closed after 13.
    kernel::advance(8000);
    EXPECT_TRUE(stream_is_open(*far.stream)) << "he may come back";
    kernel::advance(5000);
    EXPECT_FALSE(stream_is_open(*far.stream));
    EXPECT_EQ(far.asked.back().state, STREAM_CANCEL);
    imgrequest_destroy_requester(requester);
    buffqueue_delete(queue);
}

// Checks how often a unit is asked, with which state, and what happens when the camera gets
// another number there.
TEST_F(ImageStreams, AskForEachCameraOnceAtATime) {
    set_sysvar("ip_cam_url[5]", "Depot:8080");
    set_sysvar("ip_cam_number[5]", "1");
    set_sysvar("cam_mode[5]", "4");
    EXPECT_EQ(stream_get_name(6), "/stream/ip/depot") << "one stream for all of its cameras";
    const int requester = imgrequest_create_requester(wants, nullptr, 0, 1U << 5);
    const int queue = buffqueue_create(8);
    std::vector<imgrequest_attachment *> viewers;
    const auto come = [&] {
        viewers.push_back(imgrequest_attach_to_requester(requester, {.queue = queue}));
        kernel::settle();
    };
    come();
    far.asked.clear();
    // These come within a second of the first request, so keep_running just remembers that
    // somebody has to begin anew.
    for (int i = 0; i < 5; ++i) come();
    EXPECT_EQ(far.asked.size(), 0U) << "they share the first key picture";
    // Makes last_picture fresh. At the look a second later it is less than 2 seconds old, so the
    // one request for all five viewers is an update.
    stream_write(far.stream, picture(6, "x", timer_wall_seconds()));
    kernel::advance(2000);
    ASSERT_EQ(far.asked.size(), 1U) << "or the next one";
    EXPECT_EQ(far.asked[0].state, STREAM_UPDATE);
    // Now the last picture is about 4 seconds old, too old for a running stream, and the next
    // viewer causes a start.
    kernel::advance(2000);
    come();
    ASSERT_EQ(far.asked.size(), 2U);
    EXPECT_EQ(far.asked[1].state, STREAM_START) << "nothing comes: its unit may have restarted";

    // One look cancels under the old number, which the camera's entry still holds; the next joins
    // and starts with the new one. The stream stays open, because cameras are followed before
    // unused streams are closed.
    set_sysvar("ip_cam_number[5]", "2");
    kernel::advance(3000);
    ASSERT_EQ(far.asked.size(), 4U);
    EXPECT_EQ(far.asked[2].state, STREAM_CANCEL);
    EXPECT_EQ(far.asked[2].source_camera, 1);
    EXPECT_EQ(far.asked[3].state, STREAM_START);
    EXPECT_EQ(far.asked[3].source_camera, 2);

    // Its clock is hardly too far off: times don't go to and fro.
    for (; viewers.size() > 1; viewers.pop_back())
        imgrequest_detach_from_requester(requester, viewers.back());
    // Empties the queue, so what is read below comes from the loop alone. One viewer is left, and
    // each picture is queued once.
    for (img_ref img; buffqueue_read(queue, &img, nullptr) > 0;) img.reset();
    const std::uint32_t now = timer_wall_seconds();
    // 5 seconds are tolerated, so the first time stays. 6 are too many, and this unit's time goes
    // in; from then on 5 isn't enough to go back, as that takes 2 or less. Hence "5 0 0 0 0".
    for (const std::uint32_t ahead : {5, 6, 5, 6, 5}) {
        stream_write(far.stream, picture(6, "x", now + ahead));
        kernel::settle();
    }
    std::string times;
    for (img_ref img; buffqueue_read(queue, &img, nullptr) > 0;)
        times += std::to_string(img->picture->time - now) + " ";
    EXPECT_EQ(times, "5 0 0 0 0 ");
    imgrequest_detach_from_requester(requester, viewers[0]);
    imgrequest_destroy_requester(requester);
    buffqueue_delete(queue);
}

// The values sit at the edges: -1 has to keep its sign and 65535 fills the sequence. Byte 45 holds
// the 0x40 of STREAM_REQ_UDP, 0x4000, which pins the byte order for other units.
TEST(StreamRequests, TravelAsTheyAre) {
    const stream_request request{.stream = 13,
                                 .camera = 7,
                                 .source_camera = 2,
                                 .state = STREAM_UPDATE,
                                 .compression = COMPRESS_H264,
                                 .resolution = -1,
                                 .interval = 40,
                                 .target = 500'000,
                                 .flags = STREAM_REQ_UDP,
                                 .sequence = 65535};
    std::array<std::uint8_t, stream_request_size> wire;
    stream_request_store(request, wire);
    EXPECT_EQ(wire[4], 7);
    EXPECT_EQ(wire[45], 0x40);
    EXPECT_EQ(stream_request_load(wire), request);
}

// A signature holds for one key and one header, and counts only as the last line of the comment:
// put in front of the other lines, it leaves the picture unsigned.
TEST(Signatures, ShowWhoMadeAPictureAndThatNobodyChangedIt) {
    const std::vector<std::uint8_t> key(64, 7), other(64, 8), data(100, 1);
    const pic_struct header{.time = 5, .milliseconds = 6};
    const std::string text = "Site-Id: x\r\nFrameNum: 00000012\r\n";
    const std::string line = stream_signature(key, header, text, data);
    EXPECT_EQ(line.size(), 7U + 128 + 2);
    EXPECT_EQ(stream_check_signature(key, header, text + line, data), stream_trust::is_signed);
    EXPECT_EQ(stream_check_signature(other, header, text + line, data), stream_trust::is_untrusted);
    EXPECT_EQ(stream_check_signature(key, {.time = 6}, text + line, data),
              stream_trust::is_untrusted);
    EXPECT_EQ(stream_check_signature(key, header, text, data), stream_trust::is_unsigned);
    EXPECT_EQ(stream_check_signature(key, header, line + text, data), stream_trust::is_unsigned);
}

} // namespace
