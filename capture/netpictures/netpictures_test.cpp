// What becomes of a network camera's pictures, for everybody who wants them.
#include "capture/netpictures/netpictures.h"
#include "capture/pretrig/pretrig.h"

#include "cameras/camfail/camfail.h"
#include "cameras/detect/cam_detect.h"
#include "capture/sequence/seqcam.h"
#include "store/profiles/profiles.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cameras.h"
#include "tests/support/film.h"
#include "tests/support/home.h"
#include "tests/support/player.h"

#include <deque>

#include <gmock/gmock.h>

namespace {

// Somebody who watches or records a camera.
class spectator {
  public:
    explicit spectator(int camera, int level) : queue_(buffqueue_create(100)) {
        session_ = profile_attach_live(
            {.cameras = mask64{1} << (camera - 1), .level = level, .queue = queue_});
        EXPECT_NE(session_, nullptr);
    }
    // The session goes first, as it still writes to the queue.
    ~spectator() {
        profile_detach_live(session_);
        buffqueue_delete(queue_);
    }
    spectator(const spectator &) = delete;
    spectator &operator=(const spectator &) = delete;

    std::vector<img_ref> read() {
        std::vector<img_ref> all;
        // Ends only at a negative result, so entries for which the call gives 0 are kept too.
        for (img_ref img; buffqueue_read(queue_, &img, nullptr) >= 0;) all.push_back(img);
        return all;
    }

  private:
    int queue_;
    profile_session *session_ = nullptr;
};

bool has_failed(int camera) {
    return mask64_test_bit(camfail_get_mask(), static_cast<unsigned>(camera - 1));
}

class NetPictures : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        static test_home home;
        start_cameras();
        in_task([] {
            camfail_init();
            vidfncs_set_live_cameras(15);
            rec_profile_init();
        });
        timer_set_wall_seconds(1'000'000);
        // These settings count cameras from 0: the first is for camera 2 and the second for camera
        // 3.
        set_sysvar("cam_mode[1]", "3");
        set_sysvar("cam_mode[2]", "5");
        // A little more than a second, so that what is done once a second has been done before the
        // first test.
        kernel::advance(1100);
    }
    // The free memory is as before when nobody watches any more.
    void TearDown() override {
        // One test changes this for all cameras, so it is put back here.
        netpictures_set_recoded(~mask64{0});
        // Longer than the 5 seconds for which a camera is still decoded after the last wish, and
        // the second that its task may wait. Only then has it given back its last picture.
        kernel::advance(7000);
        int segments = 0;
        dispbuff_get_stats(nullptr, &segments, nullptr);
        EXPECT_EQ(segments, 0);
        EXPECT_EQ(imgrequest_watched_cameras(), 0U);
    }
    // Luma of the wall, above the moving bar.
    static int wall_of(const img_ref &picture) {
        std::vector<std::uint8_t> file(picture->data.size() + picture->comment.size() +
                                       jfif_header_room);
        file.resize(static_cast<std::size_t>(
            jfif_make_image(*picture->picture, picture->comment, picture->data, file, false)));
        player screen(AV_CODEC_ID_MJPEG);
        screen.play(file);
        // The size that the picture claims has to be the one that is really coded in it.
        EXPECT_EQ(screen.width(), picture->picture->width);
        return screen.pixel(8, 8)[0];
    }
};

TEST_F(NetPictures, VideoLevelsAndRecordingsGetWhatTheCameraMade) {
    film camera(2, {.gov_length = 5});
    spectator early(2, PROFILE_MPEG_HI);
    const int queue = buffqueue_create(100);
    const int requester = profile_record_requester(2);
    // Pictures 0 and 1 go out before the recording begins. The early viewer has them, the
    // recording doesn't.
    camera.play(2);
    imgrequest_attachment *const recording =
        imgrequest_attach_to_requester(requester, {.queue = queue});
    std::vector<std::uint8_t> sent;
    for (int n = 0; n < 12; ++n) {
        const network_picture picture = camera.next();
        // With groups of 5 the next key picture is number 5. Two were played before, so the loop
        // reaches it at n = 3, and from there on the recording has to hold everything.
        if (n >= 3) sent.insert(sent.end(), picture.data.begin(), picture.data.end());
        hand_out_network_picture(picture);
        kernel::advance(40);
    }
    // The 2 pictures from before and the 12 of the loop.
    EXPECT_EQ(early.read().size(), 14U);
    std::vector<std::uint8_t> recorded;
    for (img_ref img; buffqueue_read(queue, &img, nullptr) > 0;)
        recorded.insert(recorded.end(), img->data.begin(), img->data.end());
    EXPECT_EQ(recorded, sent) << "from the first key picture on, byte for byte";
    imgrequest_detach_from_requester(requester, recording);
    buffqueue_delete(queue);
}

// Decoding a video all the time for pictures from before an event would cost more than all the
// rest.
TEST_F(NetPictures, ARecordedVideoHasItsPicturesFromBeforeEvents) {
    pretrig_keep_seconds(2, 5);
    const int queue = buffqueue_create(200);
    const int requester = profile_record_requester(2);
    imgrequest_attachment *const recording =
        imgrequest_attach_to_requester(requester, {.queue = queue});
    // Two pictures come first because the choice depends on what the camera sends. Then it is
    // made, and 50 more show whether anything is kept.
    const auto bytes_kept = [](film &camera) {
        camera.play(2); // until it is known what it sends
        profile_follow_pretrigger();
        camera.play(50);
        return pretrig_bytes_held(2);
    };
    film video(2, {.gov_length = 5});
    EXPECT_EQ(bytes_kept(video), 0U);
    film photos(2, {.kind = codec::jpeg});
    EXPECT_GT(bytes_kept(photos), 0U) << "they are recorded more slowly";
    pretrig_keep_seconds(2, 0);
    imgrequest_detach_from_requester(requester, recording);
    buffqueue_delete(queue);
    // Makes the changed settings take effect before the next test.
    profile_follow_pretrigger();
}

// The camera sends the next key picture when it likes. Each event is judged anew, also soon after
// another one, whose video it doesn't bring once more.
TEST_F(NetPictures, AnEventHasSinglePicturesUntilItsVideoBegins) {
    // An event ends at once when it is taken back, so that the three don't run into one another.
    // The usual value comes back at the end.
    set_sysvar("global_normal_unset_ms[1]", "0");
    pretrig_keep_seconds(2, 2);
    profile_follow_pretrigger();
    const int queue = buffqueue_create(200);
    const int requester = profile_record_requester(2);
    pretrig_set_queue(0, queue);
    // Key pictures are numbers 0, 75, 150, 225 and 300. After the first 80 the events cover 80 to
    // 179, 180 to 219 and 220 to 319, so the first meets the key picture 150, the second none, and
    // the third 225 and 300.
    film camera(2, {.gov_length = 75});
    camera.play(80);
    const struct {
        int pictures; // the second one ends before the next key picture
        const char *stored;
    } events[] = {{100, "s{20,}Kp?s?p+(Kp+)?"}, {40, "s{7,9}"}, {100, "s+Kp?s?p+(Kp+)?"}};
    for (const auto &each : events) {
        // The event is set first, then the pictures from before it are fetched, then the recording
        // joins: the queue gets them in the order of time.
        profile_set_event(2, true);
        pretrig_archive(2);
        imgrequest_attachment *const recording =
            imgrequest_attach_to_requester(requester, {.queue = queue});
        for (int n = 0; n < each.pictures; ++n) {
            // Judged anew before each picture, since the change from single pictures to video
            // depends on what has come so far.
            profile_follow_pretrigger();
            camera.play(1);
        }
        imgrequest_detach_from_requester(requester, recording);
        profile_set_event(2, false);
        profile_follow_pretrigger();
        // Lets everything that is under way arrive in the queue before it is read.
        kernel::settle();
        std::string kinds; // single, key, and those between
        for (img_ref img; buffqueue_read(queue, &img, nullptr) > 0;)
            kinds += pic_is_jpeg(*img->picture) ? 's' : is_key_picture(*img->picture) ? 'K' : 'p';
        EXPECT_THAT(kinds, testing::MatchesRegex(each.stored));
    }
    pretrig_set_queue(0, -1);
    pretrig_keep_seconds(2, 0);
    buffqueue_delete(queue);
    profile_follow_pretrigger();
    set_sysvar("global_normal_unset_ms[1]", "450");
}

TEST_F(NetPictures, EverybodyElseGetsThemInTheUnitsSizes) {
    // Small pictures aren't enlarged: 640x360 stays as it is. Large ones are brought down to 512
    // lines: 3840 * 512 / 2160 = 910, rounded to 912. At the video level the camera's own size
    // remains.
    const struct {
        codec kind;
        int width, height;
        int level, shown_width, shown_height;
    } cases[] = {{codec::h264, 640, 360, PROFILE_JPEG_HI, 640, 360},
                 {codec::mpeg4, 640, 480, PROFILE_JPEG_MED, 344, 256},
                 {codec::jpeg, 1920, 1080, PROFILE_JPEG_HI, 912, 512},
                 {codec::jpeg, 640, 480, PROFILE_MPEG_HI, 640, 480},
                 {codec::jpeg, 3840, 2160, PROFILE_JPEG_HI, 912, 512},
                 {codec::h264, 3840, 2160, PROFILE_JPEG_HI, 912, 512}};
    for (const auto &each : cases) {
        SCOPED_TRACE(each.width);
        film camera(3, {each.kind, each.width, each.height});
        spectator viewer(3, each.level);
        camera.play(each.level < PROFILE_MPEG_HI ? 12 : 40); // a second until it is known
        const auto pictures = viewer.read();
        ASSERT_GE(pictures.size(), 9U);
        EXPECT_EQ(pic_is_jpeg(*pictures.back()->picture), each.level < PROFILE_MPEG_HI);
        EXPECT_EQ(pictures.back()->picture->width, each.shown_width);
        EXPECT_EQ(pictures.back()->picture->height, each.shown_height);
        // What follows needs a JPEG to look into, and the video levels have none.
        if (each.level >= PROFILE_MPEG_HI) continue;
        const int before = wall_of(pictures.back());
        // The wall becomes brighter, and the newest picture has to show it. An old picture that is
        // given out again and again would fail here.
        camera.wall = 120;
        camera.play(5);
        EXPECT_GT(wall_of(viewer.read().back()), before + 40);
    }
}

// It is offered to everybody who takes pictures.
TEST_F(NetPictures, SoundHoldsUpNoPictures) {
    film camera(2, {.gov_length = 5});
    spectator viewer(2, PROFILE_JPEG_HI);
    camera.play(10);
    viewer.read();
    const img_ref sound(imgrequest_alloc_image_structure());
    // The reference only gives access for reading. Writing is in order here, as nobody else has
    // the picture yet.
    img_make_generic(const_cast<img_struct *>(sound.get()), 100, 0);
    for (int n = 0; n < 25; ++n) {
        camera.play(1);
        // Belongs to no camera, so the one who decodes has to refuse it. If he took it, it would
        // fill his queue between the pictures.
        imgrequest_distribute_img_struct(-1, -1, 1, sound.get());
    }
    // Counts only what came since the last read: 25 pictures were played together with the sound.
    EXPECT_GT(viewer.read().size(), 20U);
}

TEST_F(NetPictures, SinglePicturesAreShownAsTheyAreWhereThatIsWanted) {
    // No camera is coded again from here on.
    netpictures_set_recoded(0);
    film photos(2, {.kind = codec::jpeg});
    spectator viewer(2, PROFILE_JPEG_HI);
    const network_picture sent = photos.next();
    hand_out_network_picture(sent);
    const auto shown = viewer.read();
    ASSERT_EQ(shown.size(), 1U);
    // The very bytes of the camera, without being decoded and coded in between.
    EXPECT_TRUE(std::ranges::equal(shown[0]->data, sent.data));
    film video(2, {.kind = codec::h264});
    video.play(5);
    EXPECT_TRUE(viewer.read().empty()) << "no browser would show it";
}

TEST_F(NetPictures, ASilentCameraIsToldAsFailedUntilItComesBack) {
    film camera(2, {});
    spectator viewer(2, PROFILE_JPEG_HI);
    spectator other(1, PROFILE_JPEG_HI);
    camera.play(25);
    EXPECT_FALSE(has_failed(2));
    viewer.read();
    // Both queues are emptied, so that what is read later comes from the silent time alone.
    other.read();
    // A camera that sent steadily is given 5 seconds of silence, so 9 are enough for it to be told
    // as failed.
    kernel::advance(9000);
    EXPECT_TRUE(has_failed(2));
    const auto told = viewer.read();
    ASSERT_FALSE(told.empty());
    // The viewer learns it from the picture itself, whose size is the code of the failure.
    EXPECT_EQ(told.back()->picture->size, IMG_CAMERA_FAIL);
    EXPECT_GT(other.read().size(), 90U) << "the others lose nothing";
    // The first new pictures change the count, and the next look in the second's round takes the
    // failure back.
    camera.play(100);
    EXPECT_FALSE(has_failed(2));
    EXPECT_FALSE(viewer.read().back()->data.empty());
}

TEST_F(NetPictures, DamagedAndHugePicturesHarmNobody) {
    film good(3, {});
    film bad(2, {.gov_length = 5});
    spectator viewer(3, PROFILE_JPEG_HI);
    spectator other(2, PROFILE_JPEG_HI);
    av_log_set_callback([](void *, int, const char *, va_list) {}); // an earlier player's
    const std::vector<std::uint8_t> noise(5000, 0xa5);
    for (int n = 0; n < 20; ++n) {
        network_picture picture = bad.next();
        // Seven of the 20 pictures are noise, and three claim a size that they don't have; the
        // first is both.
        if (n % 3 == 0) picture.data = noise;
        if (n % 7 == 0) picture.width = picture.height = 60'000;
        hand_out_network_picture(picture);
        good.play(1);
    }
    // The good camera sent 20 pictures at the same time and may lose hardly any of them to its
    // neighbour.
    EXPECT_GE(viewer.read().size(), 17U);
    other.read();
    // The same camera goes on with another size, and its viewer has to get pictures again without
    // joining anew.
    film larger(2, {.width = 1280, .height = 720}); // in the middle of the stream
    larger.play(10);
    const auto shown = other.read();
    ASSERT_FALSE(shown.empty());
    EXPECT_FALSE(shown.back()->data.empty());
}

// Also one that has a plug isn't grabbed; back at its plug it is shown as before.
TEST_F(NetPictures, AModeIsChangedWhileSomebodyWatches) {
    film camera(4, {});
    spectator viewer(4, PROFILE_JPEG_HI);
    spectator video(4, PROFILE_MPEG_HI);
    kernel::advance(1000);
    EXPECT_EQ(viewer.read().back()->picture->width, 704);
    EXPECT_FALSE(video.read().empty());
    // The index 3 is camera 4, which gets the same mode as camera 2 in the setup.
    set_sysvar("cam_mode[3]", "3");
    kernel::advance(1000);
    viewer.read();
    video.read();
    kernel::advance(1000);
    // The film hasn't played yet, so any picture here would still come from the plug.
    EXPECT_TRUE(viewer.read().empty());
    EXPECT_TRUE(video.read().empty());
    camera.play(30);
    // The width tells the source: 704 is grabbed at the plug, 640 comes from the film.
    EXPECT_EQ(viewer.read().back()->picture->width, 640);
    EXPECT_EQ(video.read().size(), 30U);
    set_sysvar("cam_mode[3]", "2");
    kernel::advance(2000);
    EXPECT_EQ(viewer.read().back()->picture->width, 704);
    const auto own = video.read();
    ASSERT_FALSE(own.empty());
    // The viewer of the video stayed through both changes. His stream begins anew at the plug and
    // can only be decoded from a key picture on.
    EXPECT_TRUE(is_key_picture(*own[0]->picture));
}

} // namespace
