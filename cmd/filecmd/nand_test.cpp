#include "cmd/filecmd/filecmd.h"

#include "drives/diskmon/diskmon.h"
#include "fs/api/api.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/memory_nand.h"
#include "tests/support/converse.h"

#include <string>

#include <gtest/gtest.h>

namespace {

// What the commands say to an operator who types this after them.
std::string run(const char *command, std::string typed = " ") {
    return converse(std::move(typed), [&] { EXPECT_EQ(file_cmd_dispatch(command), 0); });
}

bool has(const std::string &text, const char *part) {
    return text.find(part) != std::string::npos;
}

TEST(NandCommands, MakeADriveThatStays) {
    testing_fat::register_fat();
    disk_mon_init();
    EXPECT_TRUE(has(run("nfdisk"), "No devices available"));
    EXPECT_TRUE(has(run("nflush"), "No NAND RAM drives"));

    testing_nand::memory_nand nand(512);
    kernel::settle(); // without a table nothing is mounted
    const std::string said = run("nfdisk", "nand0\ry\rc\r9\r1\ry\rc\r");
    EXPECT_TRUE(has(said, "after data mirroring) is 4 MB")) << said;
    EXPECT_TRUE(has(said, "RAMDISK will be 1 MB, ROMDISK will be 3 MB")) << said;
    EXPECT_TRUE(has(said, "Format nandRAM0 succeeded")) << said;
    const std::string text = testing_fat::pattern(300'000, 1);
    EXPECT_EQ(testing_fat::write_file("/nramd0/kept.txt", text), 0);
    EXPECT_TRUE(has(run("nflush"), "Data flushed successfully for device nandRAM0"));
    EXPECT_TRUE(has(run("fs_diag nandRAM0 1"), "first LBA = 1"));

    // What the mount monitor does when the device goes and comes back.
    fs_device_uninstall("nand0");
    kernel::settle();
    EXPECT_FALSE(fs_is_covered("/nramd0/kept.txt"));
    nand.install();
    kernel::settle();
    EXPECT_TRUE(testing_fat::read_file("/nramd0/kept.txt") == text);
}

} // namespace
