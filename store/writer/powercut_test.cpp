// Cuts the power at many of the writes of a recording that goes round, with what wasn't flushed
// stored in part and in any order, and looks at what the store has when the unit starts again.
#include "store/writer/writer.h"

#include "fs/testing/cut_disk.h"
#include "runtime/logger/logger.h"
#include "store/testing/recording.h"

#include <algorithm>
#include <cstring>

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

// What was true when so much was written.
struct moment {
    std::size_t written;
    int pictures;
    int oldest; // picture in the store
};

class PowerCut : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        log_set_direct_output([](const char *, std::size_t) {});
    }

    // A picture every 100 ms, of different sizes, and an orderly restart now and then.
    void record_pictures(int count) {
        fs_write_control *wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        ASSERT_NE(wc, nullptr);
        for (int number = 0; number < count; ++number) {
            const std::uint32_t tenths = static_cast<std::uint32_t>(number);
            pictures_.push_back(make_picture(tenths, start + tenths / 10, 1 + number % 4,
                                             10'000 + tenths * 7919 % 50'000, tenths % 10 * 100));
            ASSERT_EQ(fs_write_pic(wc, pictures_.back()), FS_WRITTEN);
            kernel::advance(100);
            if (number % 35 == 34) {
                fs_close_write(wc);
                wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
            }
            const auto held = fs_list_partitions(1, ~0U, 1);
            const int oldest = static_cast<int>((held.at(0).entry.start_time - start) * 10);
            moments_.push_back({disk_.written(), number + 1, oldest});
        }
        fs_close_write(wc);
    }

    // Also checks every byte.
    std::vector<int> read_pictures() {
        std::vector<int> found;
        fs_read_control *const ctl = fs_open_read();
        record buffer(64 * 1024);
        const auto held = fs_list_partitions(1, ~0U, 1);
        if (!held.empty()) fs_set_read_pos(ctl, held[0].id.realm, held[0].id.file, 0);
        int status = held.empty() ? FS_READ_END : FS_READ_OK;
        while ((status = status == FS_READ_END ? status : fs_read_pic(ctl, buffer, 0, 1)) !=
               FS_READ_END) {
            if (status == FS_READ_LIMIT) continue;
            EXPECT_EQ(status, FS_READ_OK);
            const auto number = static_cast<std::size_t>(
                pic_header_load(std::span<const std::uint8_t>(buffer).first<pic_header_size>())
                    .request_tag);
            if (status != FS_READ_OK || number >= pictures_.size()) return {-1};
            const record &made = pictures_[number];
            EXPECT_EQ(std::memcmp(made.data(), buffer.data(), made.size()), 0) << number;
            found.push_back(static_cast<int>(number));
        }
        fs_close_read(ctl);
        return found;
    }

    void look(std::size_t written) {
        const auto after = std::ranges::upper_bound(moments_, written, {}, &moment::written);
        if (after == moments_.end()) return;
        // Who looks at the card in another place may have protected it.
        disk_.write_protected = ++looks_ % 4 == 0;
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        kernel::settle();
        EXPECT_EQ(fs_domain_partitions(REC_DOMAIN_PRIMARY),
                  disk_.write_protected ? 0U : unsigned{partitions});
        const std::vector<int> found = read_pictures();
        const int first = found.empty() ? 0 : found.front();
        EXPECT_EQ(found, numbers(first, first + static_cast<int>(found.size()) - 1));
        // A second before the cut is ten pictures.
        EXPECT_GE(first + static_cast<int>(found.size()), after->pictures - 10);
        EXPECT_LE(first / 10 * 10, after->oldest);
        fs_umount("/HDD0");
        disk_.write_protected = false;
    }

    testing_fat::cut_disk disk_{8 << 20};
    std::vector<record> pictures_;
    std::vector<moment> moments_;
    int looks_ = 0;
};

TEST_F(PowerCut, LosesLessThanASecond) {
    ASSERT_TRUE(start_new_store());
    disk_.record();
    record_pictures(250);
    fs_umount("/HDD0");
    disk_.rewind();
    std::size_t states = 0;
    for (std::size_t written = 0; written < disk_.written() && !HasFailure(); ++written) {
        SCOPED_TRACE("write " + std::to_string(written));
        disk_.cut_behind_next([&] {
            if (++states % 97 == 0 && !HasFailure()) look(written);
        });
    }
    std::printf("%d power cuts\n", looks_);
}

} // namespace
