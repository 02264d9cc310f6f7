#include "store/writer/writer.h"

#include "store/testing/recording.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

constexpr std::uint32_t start = 1'700'000'000;

class Writer : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        set_clock(start);
        disk_ = new testing_fat::disk(64 << 20);
        ASSERT_EQ(disk_->format(), 0);
        ASSERT_EQ(disk_->mount(), 0);
        ASSERT_EQ(start_store(12), 1);
    }
    // So many pictures, one a second.
    void write_pictures(int count) {
        for (; count > 0; --count) {
            EXPECT_EQ(fs_write_pic(wc_, make_picture(next_, start + next_)), FS_WRITTEN);
            ++next_;
            kernel::advance(1000);
        }
    }
    static testing_fat::disk *disk_;
    fs_write_control *wc_ = fs_open_write(true, REC_DOMAIN_PRIMARY);
    std::uint32_t next_ = 0;
};
testing_fat::disk *Writer::disk_;

TEST_F(Writer, KeepsWhatItWroteAndGoesRound) {
    ASSERT_NE(wc_, nullptr);
    EXPECT_EQ(fs_domain_partitions(REC_DOMAIN_PRIMARY), 12U);
    write_pictures(20);
    EXPECT_EQ(read_all(), numbers(0, 19));
    write_pictures(280); // about 50 in a partition
    EXPECT_EQ(read_all(), numbers(0, 299));
}

} // namespace
