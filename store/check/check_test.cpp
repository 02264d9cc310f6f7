/*
 * Runs the console commands and the rebuild against a small store on a test disk. One test records
 * 120 pictures, finds the store in order, removes a partition file and follows it through check,
 * rebuild and reading back. The steps build on each other, so their order matters.
 */
#include "store/check/check.h"

#include "fs/testing/cut_disk.h"
#include "runtime/commands/commands.h"
#include "store/testing/recording.h"
#include "tests/support/converse.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

std::string run(const char *command) {
    return converse("", [&] { tn_cmd_run_line(command); });
}

TEST(Check, FindsAndMendsWhatIsMissing) {
    const testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(start_new_store());
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    for (std::uint32_t number = 0; number < 120; ++number)
        ASSERT_EQ(fs_write_pic(wc, make_picture(number, start + number)), FS_WRITTEN);
    fs_close_write(wc);

    EXPECT_NE(run("VPCHECK").find("/hdd0/video check complete, 0 errors found"), std::string::npos);
    EXPECT_NE(run("TLISTCHECK").find("Blank 2\r\n\tGood:3"), std::string::npos);

    ASSERT_EQ(fs_unlink("/hdd0/video/DIR00000/VID00001.PAR"), 0);
    EXPECT_NE(run("VPCHECK").find("1 errors found"), std::string::npos);
    const auto rebuild = [](const char *options) {
        int result = 0;
        converse("", [&] { result = do_rebuild("/hdd0", options); });
        return result;
    };
    EXPECT_EQ(rebuild("-t"), 1);
    // Still 1, as the result tells what was missing at the start; the next call shows that the
    // file is back.
    EXPECT_EQ(rebuild("-p"), 1);
    EXPECT_EQ(rebuild("-t"), 0);
    const std::vector<int> left = read_all();
    // The 51 pictures of the removed file are lost, which leaves 69. The first and the last lay in
    // other files.
    EXPECT_EQ(left.size(), 120U - 51U);
    EXPECT_EQ(left.front(), 0);
    EXPECT_EQ(left.back(), 119);
}

} // namespace
