// The disc writer of the machine, with its discs as files.
#include "drives/scsi/scsi.h"
#include "fs/cdrw/cdrw.h"
#include "fs/iso9660/iso9660.h"
#include "fs/isoimage/isoimage.h"
#include "fs/testing/fat_disk.h"
#include "tests/support/home.h"
#include "usb/storage/storage.h"

#include <chrono>

#include <gtest/gtest.h>

namespace {

namespace files = std::filesystem;
using testing_fat::pattern;

class DiscWriter : public testing::Test {
  protected:
    // Brings up a machine whose disc drive has the given capacity, waits until the drive can be
    // opened, and prepares an image with one file from the hard disk. Each test calls it first, as
    // the members are empty until then.
    void plug(const std::string &capacity) {
        home = std::make_unique<test_home>("[drives]\ncd0 = " + capacity + "\n");
        testing_fat::register_fat();
        // Static, so that the file system is registered once for the process and not again by each
        // test.
        static const bool registered = (iso9660_register(), true);
        ASSERT_TRUE(registered && hdd.format() == 0 && hdd.mount() == 0);
        usb_storage_start();
        while ((writer = cdrw_open("CD0:")) == nullptr) kernel::advance(500);
        testing_fat::write_file("/hdd0/a", text);
        image = iso_image_start("x", 50'000, "/hdd0");
        ASSERT_EQ(iso_image_add_file(image, "/hdd0/a", "a", ISO_KEEP), ISO_OK);
    }
    // The image and the handle are let go before the device that they use is taken away.
    void TearDown() override {
        iso_image_end(image);
        cdrw_close(writer);
        fs_device_uninstall("CD0");
    }
    std::string disc() const { return home->path() + "/cd0.iso"; }
    // Somebody puts a file there that he copied a while ago.
    void insert(const std::string &bytes) {
        // Written under another name and renamed when complete, so the drive never sees half a
        // disc. The time is set back because a file written just now is reported as
        // CD_GETTING_READY.
        std::ofstream(disc() + ".new", std::ios::binary) << bytes;
        files::last_write_time(disc() + ".new",
                               files::file_time_type::clock::now() - std::chrono::minutes(1));
        files::rename(disc() + ".new", disc());
    }
    cd_media_info media() {
        cd_media_info found;
        EXPECT_EQ(cdrw_get_media_info(writer, &found), CD_OK);
        return found;
    }

    void burn_and_compare() {
        EXPECT_TRUE(media().blank && media().writable);
        ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
        EXPECT_TRUE(media().loaded && !media().blank && !media().writable);
        EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_OK);
        // The disc is no longer blank, so a second burn has to be refused.
        EXPECT_EQ(iso_image_burn(image, "CD0:"), ISO_WRITE_PROTECTED);

        // The last byte of the file, which somebody changed.
        std::fstream file(disc(), std::ios::in | std::ios::out | std::ios::binary);
        const std::string burnt(std::istreambuf_iterator<char>(file), {});
        // The file's place in the image plus its 300000 bytes less 1 is its last byte. The seek
        // also lets the stream change from reading to writing, and the flush lets the check see
        // the new byte.
        file.seekp(static_cast<std::streamoff>(burnt.find(text) + text.size() - 1));
        file.put('!').flush();
        EXPECT_EQ(iso_image_verify(image, "CD0:"), ISO_BAD_FILE);
    }

    const std::string text = pattern(300'000, 1);
    std::unique_ptr<test_home> home;
    testing_fat::disk hdd{32 << 20};
    dte *writer = nullptr;
    iso_image *image = nullptr;
};

TEST_F(DiscWriter, BurnsCds) {
    plug("700M");
    // A megabyte has 512 blocks of 2048 bytes, so 700 of them make 358400 blocks.
    EXPECT_EQ(media().blocks, 700U << 9);
    EXPECT_FALSE(media().is_dvd);
    burn_and_compare();
}

TEST_F(DiscWriter, BurnsDvds) {
    // The capacity alone makes this disc a DVD.
    plug("4482M");
    EXPECT_EQ(media().blocks, 4482U << 9);
    EXPECT_TRUE(media().is_dvd);
    burn_and_compare();
}

TEST_F(DiscWriter, DiscsComeAndGo) {
    plug("700M");
    ASSERT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    ASSERT_EQ(iso_mount("CD0:"), 0);
    // Left open across the eject to show that reading from a disc that is gone gives an error.
    const int file = fs_open("/cd0/a", posix::RDONLY, 0);
    EXPECT_EQ(cdrw_lock(writer, true), CD_OK);
    // Succeeds in spite of the lock, because ejecting unlocks the door first.
    EXPECT_EQ(cdrw_eject(writer), CD_OK);
    EXPECT_TRUE(files::exists(home->path() + "/disc1.iso") && !files::exists(disc()));
    EXPECT_FALSE(media().loaded);
    char byte = 0;
    EXPECT_EQ(fs_read(file, &byte, 1), -OS_EACCES);
    fs_close(file);

    // An empty file is a blank disc. Ejected discs are kept under numbered names, so this one
    // becomes disc2.iso and the burnt one can be put back from disc1.iso.
    insert("");
    EXPECT_TRUE(media().blank);
    EXPECT_EQ(cdrw_eject(writer), CD_OK);
    EXPECT_TRUE(files::exists(home->path() + "/disc2.iso"));
    files::rename(home->path() + "/disc1.iso", disc());
    cd_media_info found; // written just now: it may still be copied
    EXPECT_EQ(cdrw_get_media_info(writer, &found), CD_GETTING_READY);
    files::last_write_time(disc(), files::file_time_type::clock::now() - std::chrono::minutes(1));
    EXPECT_EQ(testing_fat::read_file("/cd0/a"), text);

    EXPECT_EQ(cdrw_erase(writer), CD_OK);
    EXPECT_TRUE(media().blank);
    // The mount outlives the change of discs: the file is gone after the erase and readable again
    // after the next burn, without another iso_mount.
    EXPECT_EQ(testing_fat::read_file("/cd0/a"), "error 203");
    EXPECT_EQ(iso_image_burn(image, "CD0:"), ISO_OK);
    EXPECT_EQ(testing_fat::read_file("/cd0/a"), text);
    iso_umount("CD0:");
}

} // namespace
