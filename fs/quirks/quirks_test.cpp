/*
 * Saves a model to a drive and compares the file's exact text, then loads files with other column
 * widths, damaged lines and no header at all. The update file system is mounted over a drive in
 * memory, since the quirks file is reached through it.
 */
#include "fs/quirks/quirks.h"

#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "runtime/threads/errors.h"

#include <gtest/gtest.h>

namespace {

constexpr char file[] = "/SAFE_UPD/hdd0/SYS_DATA/DEVQUIRKS.DAT";

TEST(Quirks, GoWithTheDrive) {
    ASSERT_EQ(memfs::mount("/hdd0"), 0);
    update_fs_register();
    ASSERT_EQ(fs_mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
    EXPECT_EQ(device_quirks_load("/hdd0"), -OS_ENOENT);
    // The blanks behind the vendor are there to be trimmed: the lookup below finds the model as
    // "MAKER".
    device_quirks_set({0x15040100, "MAKER   ", "STICK"}, 0x08);
    ASSERT_EQ(device_quirks_save("/hdd0"), 0);
    const std::string stored =
        "DEVICETYPE/VENDOR_ID           /PRODUCT_ID                              /QUIRKVALUE\n"
        "0x15040100/MAKER               /STICK                                   /0x00000008\n";
    EXPECT_EQ(fs_read_text(file), stored);

    // From a unit with narrower columns, and damaged further down.
    fs_store_text(file, "DEVICETYPE/VENDOR_ID/PRODUCT_ID/QUIRKVALUE\n"
                        "0x15040100/MAKER    /STICK     /0x0000000C\r\n"
                        "0x15040100/OTHER    /CARD      /0x00000010\n"
                        "0x15040100/OTHER    /CARD 2    /0x0000\xff\n"
                        "0x1504");
    EXPECT_EQ(device_quirks_load("/hdd0"), 0);
    // The file's 0x0c has replaced the 0x08 set above, and the carriage return behind it did no
    // harm.
    EXPECT_EQ(device_quirks_lookup({0x15040100, "MAKER", "STICK"}), 0x0c);
    EXPECT_EQ(device_quirks_lookup({0x15040100, "OTHER", "CARD"}), 0x10);
    // The stray byte spoils the number, so this line is dropped while the ones before it count.
    EXPECT_EQ(device_quirks_lookup({0x15040100, "OTHER", "CARD 2"}), std::nullopt);
    EXPECT_EQ(device_quirks_lookup({0x11090107, "OTHER", "CARD"}), std::nullopt);

    fs_store_text(file, "something else");
    EXPECT_EQ(device_quirks_load("/hdd0"), -OS_EBADFORMAT);
    fs_umount("/SAFE_UPD");
    fs_umount("/hdd0");
}

} // namespace
