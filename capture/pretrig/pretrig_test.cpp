#include "capture/pretrig/pretrig.h"

#include "board/hwconfig/hwconfig.h"
#include "capture/requests/imgrequest.h"
#include "pictures/buffqueue/buffqueue.h"
#include "platform/kernel/kernel.h"
#include "runtime/heap/heap.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::uint32_t free_picture_memory() { // KiB
    std::uint32_t size = 0;
    std::uint32_t available = 0;
    heap_img_usage(&size, &available);
    return available;
}

int keep(int camera, char name, std::size_t size = 100) {
    img_struct *const image = imgrequest_alloc_image_structure();
    img_make_room(image, "text", size)[0] = static_cast<std::uint8_t>(name);
    img_header(image)->camera = camera;
    img_header(image)->flags = 0x7e1;
    return pretrig_codec_data_write(img_ref(image));
}

class Pretrig : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        timer_init();
        hw_config.cameras = 4;
        hw_config.codecs = 2;
        ASSERT_EQ(imgrequest_init(), 0);
        pretrig_init();
        queue = buffqueue_create(20);
        pretrig_set_queue(1, queue);
        free_memory = free_picture_memory();
    }
    void SetUp() override {
        imgrequest_assign_codecs(2, 4, 3); // the second one has cameras 2 and 4
        set_sysvar("rec_prof_pretrig_pictures", "3,3,3,0");
    }
    void TearDown() override { EXPECT_EQ(free_picture_memory(), free_memory); }

    // Names and marks of what an event gets.
    static std::string archive(int camera) {
        EXPECT_EQ(pretrig_archive(camera), 0);
        kernel::advance(1000);
        std::string all;
        img_ref image;
        while (buffqueue_read(queue, &image, nullptr) >= 0) {
            all += static_cast<char>(image->data[0]);
            all += std::to_string(image->picture->flags & 0xfff) + " ";
        }
        return all;
    }

    static inline int queue;
    static inline std::uint32_t free_memory;
};

TEST_F(Pretrig, AnEventGetsTheLastPicturesOldestFirst) {
    for (const char name : {'a', 'b', 'c', 'd', 'e'}) EXPECT_EQ(keep(2, name), 0);
    EXPECT_EQ(pretrig_bytes_held(0b1111), 3U * 104);
    EXPECT_EQ(archive(2), "c321 d65 e577 ") << "marked as the first, one of them and the last";
    EXPECT_EQ(archive(2), "") << "they went with the first event";
    keep(2, 'f');
    EXPECT_EQ(archive(2), "f65 ");
}

TEST_F(Pretrig, LivePicturesKeepMemoryHoweverManyAreWanted) {
    set_sysvar("rec_prof_pretrig_pictures[1]", "1000000");
    const std::size_t size = free_memory * std::size_t{1024} / 8;
    for (int count = 0; count < 20; ++count) EXPECT_EQ(keep(2, 'a', size), 0);
    EXPECT_GT(pretrig_bytes_held(2), size * 2);
    EXPECT_LT(pretrig_bytes_held(2), size * 5);
    kernel::advance(1);
    for (int count = 0; count < 3; ++count) EXPECT_EQ(keep(1, 'a', size), 0);
    EXPECT_GT(pretrig_bytes_held(1), size * 2) << "the older ones of camera 2 make room";
    set_sysvar("rec_prof_pretrig_pictures[0]", "0");
    set_sysvar("rec_prof_pretrig_pictures[1]", "0");
}

TEST_F(Pretrig, EachCameraKeepsWhatItsAlarmsNeed) {
    EXPECT_EQ(keep(4, 'a'), -1) << "none are wanted";
    EXPECT_EQ(keep(0, 'a'), -1);
    EXPECT_EQ(pretrig_archive(33), -1);
    EXPECT_EQ(keep(1, 'a'), 0) << "whichever codec it has";
    EXPECT_EQ(archive(1), "a65 ");

    pretrig_keep_seconds(4, 2);
    for (const char name : {'a', 'b', 'c', 'd', 'e'}) {
        EXPECT_EQ(keep(4, name), 0);
        kernel::advance(600);
    }
    EXPECT_EQ(archive(4), "b321 c65 d65 e577 ") << "those of two seconds before the last one";
    keep(4, 'f');
    pretrig_keep_seconds(4, 0);
    EXPECT_EQ(pretrig_bytes_held(8), 0U);
}

// The way into the recording takes long for a camera with many pictures.
TEST_F(Pretrig, ACameraThatIsAskedForAgainAndAgainKeepsNobodyOut) {
    set_sysvar("rec_prof_pretrig_pictures[1]", "100");
    for (int count = 0; count < 100; ++count) keep(2, 'a');
    EXPECT_EQ(pretrig_archive(2), 0);
    kernel::settle();
    keep(1, 'b');
    for (int count = 0; count < 200; ++count) EXPECT_EQ(pretrig_archive(1), 0);
    pretrig_forget(1);
    keep(3, 'c');
    for (img_ref image; buffqueue_read(queue, &image, nullptr) >= 0;) image.reset();
    EXPECT_EQ(archive(3), "b65 c65 ") << "what is to be sent isn't forgotten";
    keep(3, 'd');
    pretrig_forget(3);
    EXPECT_EQ(archive(3), "");
}

TEST_F(Pretrig, ChangedSettingsForgetPictures) {
    for (const char name : {'a', 'b', 'c'}) keep(2, name);
    set_sysvar("rec_prof_pretrig_pictures[1]", "1");
    EXPECT_EQ(pretrig_bytes_held(2), 104U);
    EXPECT_EQ(archive(2), "c65 ");
    keep(2, 'd');
    set_sysvar("rec_prof_pretrig_pictures[1]", "0");
    EXPECT_EQ(pretrig_bytes_held(2), 0U);
}

} // namespace
