#include "streams/localstreams/localstreams.h"

#include "analytics/vmdserv/vmdserv.h"
#include "fs/api/api.h"
#include "store/profiles/profiles.h"
#include "streams/packets/packets.h"
#include "streams/streamfs/streamfs.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/home.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

struct received {
    std::uint32_t type;
    int camera;
    pic_struct picture;
    std::size_t masks;
};

class LocalStreams : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        start_cameras();
        in_task([] {
            fs_init();
            vidfncs_set_live_cameras(15);
            rec_profile_init();
            streams_init();
            vmd_serv_init(4, false);
            local_streams_init();
        });
        kernel::settle();
    }
    void SetUp() override {
        reader_ = posix::open("/stream/local/image", posix::RDONLY);
        ASSERT_GE(reader_, 0);
    }
    void TearDown() override { posix::close(reader_); }

    int ask(int source_camera, int camera, int state = STREAM_START,
            int stream = PROFILE_MPEG_LO) const {
        stream_request request{
            .stream = stream, .camera = camera, .source_camera = source_camera, .state = state};
        return posix::ioctl(reader_, STREAM_IOCTL_REQUEST, &request);
    }
    std::vector<received> read_all() const {
        std::vector<received> all;
        std::vector<std::uint8_t> record(1 << 20);
        for (int count = 0; (count = posix::read(reader_, record.data(), record.size())) > 0;) {
            const auto packet = stream_packet_parse(std::span(record).first(count));
            EXPECT_TRUE(packet);
            received &now = all.emplace_back(packet->type, packet->camera);
            if (packet->type != STREAM_PICTURE) continue;
            now.picture = pic_header_load(packet->payload.first<pic_header_size>());
            const auto parts =
                pic_find_parts(now.picture, packet->payload.subspan(pic_header_size));
            EXPECT_TRUE(parts);
            now.masks = parts->masks.size();
        }
        return all;
    }

    int reader_ = -1;
};

TEST_F(LocalStreams, BringWhatTheReaderAskedFor) {
    EXPECT_EQ(ask(5, 5), -1) << "there is no such camera";
    ASSERT_EQ(ask(2, 7), 0);
    kernel::advance(2000);
    const auto first = read_all();
    ASSERT_GT(first.size(), 5U);
    EXPECT_TRUE(is_key_picture(first[0].picture));
    for (const received &each : first) EXPECT_EQ(each.picture.camera, 7);

    ASSERT_EQ(ask(3, 7), 0);
    EXPECT_EQ(local_streams_cameras(), 4U) << "two cameras would come as one";

    read_all();
    const vmd_zone_configs zones{};
    vmd_serv_set_vmd(3, &zones);
    vmd_serv_zone_results_in(3, {.active = 1});
    const auto told = read_all();
    ASSERT_EQ(told.size(), 1U);
    EXPECT_EQ(told[0].type, STREAM_MOTION);
    EXPECT_EQ(told[0].camera, 7);

    vidfncs_set_live_cameras(11);
    kernel::advance(70'000);
    read_all();
    kernel::advance(1000);
    EXPECT_EQ(read_all().size(), 0U) << "it is switched off";
    vidfncs_set_live_cameras(15);
    kernel::advance(2000);
    EXPECT_GT(read_all().size(), 5U) << "it is on again";
    ask(3, 7, STREAM_CANCEL);
    EXPECT_EQ(local_streams_cameras(), 0U);
}

TEST_F(LocalStreams, ACameraThatTwoStreamsStandForComesOnce) {
    constexpr int high = PROFILE_MPEG_HI + 10, live = 29;
    ASSERT_EQ(ask(1, 7, STREAM_START, high), 0);
    ASSERT_EQ(ask(1, 7, STREAM_START, live), 0);
    kernel::advance(1500);
    std::vector<std::uint32_t> times;
    for (const received &each : read_all())
        times.push_back(each.picture.time * 1000 + each.picture.milliseconds);
    EXPECT_GT(times.size(), 5U);
    EXPECT_EQ(std::ranges::adjacent_find(times), times.end());
    ask(1, 7, STREAM_CANCEL, high);
    EXPECT_EQ(local_streams_cameras(), 1U) << "the other one needs it";
    ask(1, 7, STREAM_CANCEL, high);
    EXPECT_EQ(local_streams_cameras(), 1U) << "told once more";
    ask(1, 7, STREAM_CANCEL, live);
    EXPECT_EQ(local_streams_cameras(), 0U);
}

TEST_F(LocalStreams, ALateReaderGoesOnWithAKeyPicture) {
    stream_status size{.value = 4 << 20};
    posix::ioctl(reader_, STREAM_IOCTL_SET_SIZE, &size);
    ASSERT_EQ(ask(1, 1), 0);
    kernel::advance(10'000);
    const auto waiting = read_all();
    EXPECT_GT(waiting.size(), 1U);
    EXPECT_LT(waiting.size(), 30U) << "live pictures mustn't wait for long";
    kernel::advance(1500);
    const auto later = read_all();
    ASSERT_FALSE(later.empty());
    EXPECT_TRUE(is_key_picture(later[0].picture));
    kernel::advance(70'000);
    EXPECT_EQ(local_streams_cameras(), 0U) << "nobody reads";
}

// Areas that nobody is to see travel beside pictures that this unit can't change.
TEST_F(LocalStreams, MasksOfAnotherUnitsCameraStayWithIt) {
    set_sysvar("cam_mode[3]", "4");
    ASSERT_EQ(ask(4, 4), 0);
    const std::vector<std::uint8_t> behind = {'d', 'a', 't', 'a', 'm', 'a', 's', 'k'};
    const pic_struct picture{
        .camera = 4, .vid_format = PIC_MODE_H264_I, .size = 4, .flags = PIC_HAS_MASKS};
    in_task([&] { ip_distribute_images(4, &picture, behind, 0); });
    kernel::settle();
    const auto all = read_all();
    ASSERT_EQ(all.size(), 1U);
    EXPECT_EQ(all[0].masks, 4U);
    ask(4, 4, STREAM_CANCEL);
}

} // namespace
