/*
 * Takes one simulated writer through the life of a disc: empty, blank, burnt, mounted and
 * unmounted. The image is made from a file on a FAT disk, which has to be mounted first, and every
 * step relies on what the one before left in the drive.
 */
#include "fs/cdrw/cdrw.h"

#include "fs/api/api.h"
#include "fs/iso9660/iso9660.h"
#include "fs/isoimage/isoimage.h"
#include "fs/testing/disc_drive.h"
#include "fs/testing/fat_disk.h"

#include <gtest/gtest.h>

namespace {

TEST(Cdrw, FromABlankDiscToOneThatIsRead) {
    testing_fat::register_fat();
    iso9660_register();
    testing_fat::disk hdd(32 << 20);
    ASSERT_TRUE(hdd.format() == 0 && hdd.mount() == 0);
    testing_disc::drive writer;
    EXPECT_EQ(cdrw_drives(), std::vector<std::string>{"CD0:"});
    EXPECT_EQ(cdrw_open("DI0:"), nullptr); // no writer
    EXPECT_FALSE(cdrw_check_media("CD0:"));

    writer.insert_blank(700 << 20, 16);
    EXPECT_FALSE(cdrw_check_media("CD0:"));
    EXPECT_EQ(iso_mount("CD0:"), -1);
    // Stays open across the burning and mounting below, so those have to work beside an open
    // writer.
    dte *const opened = cdrw_open("CD0:");
    ASSERT_NE(opened, nullptr);
    cd_media_info media;
    ASSERT_EQ(cdrw_get_media_info(opened, &media), CD_OK);
    EXPECT_TRUE(media.loaded && media.blank && media.writable && !media.is_dvd);
    // 700 MiB in blocks of 2048 bytes: 700 * 2^20 / 2^11 is 700 * 2^9.
    EXPECT_EQ(media.blocks, 700U << 9);

    testing_fat::write_file("/hdd0/a", "hello");
    iso_image *const image = iso_image_start("x", 2000, "/hdd0");
    ASSERT_EQ(iso_image_add_file(image, "/hdd0/a", "a", ISO_KEEP), ISO_OK);
    ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    iso_image_end(image);
    EXPECT_TRUE(cdrw_check_media("CD0:"));
    EXPECT_EQ(iso_mount("/CD0:"), 0);
    // The second mount of the same disc gives 1, with or without the leading slash.
    EXPECT_EQ(iso_mount("CD0:"), 1);
    EXPECT_EQ(testing_fat::read_file("/cd0/a"), "hello");
    EXPECT_EQ(iso_umount("CD0:"), 0);
    EXPECT_EQ(cdrw_close(opened), CD_OK);
    EXPECT_STREQ(cdrw_strerror(CD_GETTING_READY), "disk spin up (drive becoming ready)");
    // Lies past the end of the table of texts.
    EXPECT_STREQ(cdrw_strerror(-25), "unknown error");
}

} // namespace
