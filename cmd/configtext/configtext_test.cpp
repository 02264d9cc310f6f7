/*
 * Runs the console command against a file system in memory and checks both its replies and the
 * report it stores. The steps build on each other: the first run has to come before the RAM disk
 * is mounted, and the report is read only after two good runs.
 */
#include "cmd/configtext/configtext.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/commands/commands.h"
#include "runtime/timers/timers.h"
#include "sysvars/clock/clock.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/converse.h"

#include <string>

#include <gtest/gtest.h>

namespace {

TEST(ConfigText, TellsWhatTheBoardIs) {
    timer_init();
    config_text_init();
    clock_zone_init();
    // 19,800 seconds are 5.5 hours, which the report must show as +0530.
    sys_set_zone(19800, "IST");
    const auto write = [] { return converse("", [] { tn_cmd_run_line("CONFIG_TEXT"); }); };
    EXPECT_EQ(write(), "Failed to create config data file /rdd0/K0_Karto.txt\r\r\n");
    // Mounted in capitals while the command writes to /rdd0, so the case of a drive's name mustn't
    // matter.
    ASSERT_EQ(memfs::mount("/RDD0"), 0);
    *sv_create_numeric(SV_SYSTEM, "vmd_channels", 1, 0) = 4; // its service has started
    // The second run finds the file already there and must succeed as well.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(write(), "Expanding config data into file /rdd0/K0_Karto.txt\r\n");
    const std::string text = fs_read_text("/rdd0/K0_Karto.txt").value();
    for (const char *part :
         {"Configuration data for Karto on platform K0\r\n\n",
          "Created @ /rdd0/K0_Karto.txt +0530\r\n", "\n==== Disks ===========================\r\n",
          "\r\nVMD enabled:\tTRUE\r\nNumber of VMD channels:\t4\r\n",
          "\r\nRTSP support available:\tFALSE\r\n", "\r\nLCD panel supported:\tFALSE\r\n",
          "\r\nLocal LCD type:(#5)\t0\r\n"})
        EXPECT_NE(text.find(part), std::string::npos) << part;
}

} // namespace
