#include "fs/fatformat/fatformat.h"

#include "runtime/logger/logger.h"

#include <gtest/gtest.h>

namespace {

using namespace fat;

// Every size and alignment gives a volume whose type its number of clusters tells, that fits the
// medium and whose table has room for every cluster.
TEST(Format, PlansVolumesOfAnySize) {
    log_set_direct_output([](const char *, std::size_t) {});
    int planned = 0;
    for (const std::uint32_t alignment : {0U, 512U, 4096U, 24576U, 65536U, 4U << 20, 64U << 20}) {
        // One by one where the type changes.
        const auto next = [](std::uint64_t sectors) {
            const bool changes =
                (sectors > 4080 && sectors < 4200) || (sectors > 65500 && sectors < 67200);
            return sectors + (changes ? 1 : sectors / 97 + 1);
        };
        for (std::uint64_t sectors = 64; sectors <= 0xFFFEFFFF; sectors = next(sectors)) {
            const auto boot = plan_volume({"", sectors, alignment, 2});
            if (!boot) {
                ASSERT_LT(sectors, alignment / 512 * 2 + 1000) << alignment;
                continue;
            }
            ++planned;
            SCOPED_TRACE(std::to_string(sectors) + " aligned " + std::to_string(alignment));
            const auto where = lay_out(*boot, sectors);
            ASSERT_TRUE(where);
            const std::uint64_t clusters =
                (boot->total() - where->data_start) / where->sectors_per_cluster;
            ASSERT_EQ(where->highest, clusters + 1); // not cut by the table or the medium
            ASSERT_EQ(where->type, clusters < 4085    ? kind::fat12
                                   : clusters < 65525 ? kind::fat16
                                                      : kind::fat32);
            const std::uint64_t fats_end =
                boot->reserved + std::uint64_t{boot->fats} * boot->fat_sectors();
            const std::uint64_t border = std::min(std::max(alignment / 512, 1U), 32768U);
            ASSERT_EQ(fats_end % border, 0U);
        }
    }
    EXPECT_GT(planned, 5000);
}

} // namespace
