// Discs that other systems made, in a drive that is an image file.
#include "fs/iso9660/iso9660.h"

#include "fs/api/api.h"
#include "fs/testing/disc_drive.h"
#include "fs/testing/fat_disk.h"

#include <algorithm>
#include <fstream>

#include <gtest/gtest.h>

namespace {

using testing_fat::pattern;
using testing_fat::read_file;

// Ends in the middle of its fifth sector, so reads meet whole sectors and a part at the end.
const std::string long_text = pattern(9000, 1);

class Iso9660 : public testing::Test {
  protected:
    // The file system is registered once for the process, through the static, while each test gets
    // a fresh drive with the disc "FIRST" in it.
    void SetUp() override {
        static const bool registered = (fs_init(), iso9660_register(), true);
        ASSERT_TRUE(registered);
        make_disc("FIRST", {{"README.TXT", "hello"}, {"a/deep/folder/LONG.DAT", long_text}});
    }
    void TearDown() override { fs_umount("/CD0"); }

    // Writes the files below a folder named after the volume, has genisoimage make an image of it
    // and puts that into the drive. The host needs that program. Different volume names keep the
    // files of two discs apart.
    void make_disc(const std::string &volume,
                   const std::vector<std::pair<std::string, std::string>> &files) {
        const std::filesystem::path folder = drive.folder() + "/" + volume;
        for (const auto &[name, text] : files) {
            std::filesystem::create_directories((folder / name).parent_path());
            std::ofstream(folder / name) << text;
        }
        const std::string made = "genisoimage -quiet -V " + volume + " -o " + drive.folder() +
                                 "/new.iso " + folder.string();
        ASSERT_EQ(std::system(made.c_str()), 0);
        drive.insert(drive.folder() + "/new.iso");
    }
    std::string list(const std::string &path) {
        fs_dir *const directory = fs_opendir(path.c_str());
        std::string names;
        while (const fs_dir_entry *entry = fs_readdir(directory))
            names += std::string(entry->name) + " ";
        fs_closedir(directory);
        return names;
    }

    testing_disc::drive drive;
};

TEST_F(Iso9660, ReadsWhatOthersWrote) {
    ASSERT_EQ(fs_mount("CD0", "/CD0", "ISO9660"), 0);
    EXPECT_EQ(list("/cd0"), ". .. A README.TXT;1 ");
    EXPECT_EQ(read_file("/cd0/readme.txt"), "hello");
    EXPECT_EQ(read_file("/cd0/README.TXT;1"), "hello");
    EXPECT_EQ(read_file("/cd0/a/deep/folder/long.dat"), long_text);
    EXPECT_EQ(fs_real_path("/cd0/a/../readme.txt;1"), "/CD0/README.TXT");

    const int file = fs_open("/cd0/a/deep/folder/long.dat", posix::RDONLY, 0);
    std::string part(5000, ' '); // the end of a sector, a whole one, the beginning of the third
    EXPECT_EQ(fs_lseek(file, 100, 0), 100);
    EXPECT_EQ(fs_read(file, part.data(), part.size()), 5000);
    EXPECT_EQ(part, long_text.substr(100, 5000));
    // Behind the end of the 9000 bytes: the seek succeeds and the read gives 0, not an error.
    EXPECT_EQ(fs_lseek(file, 10'000, 0), 10'000);
    EXPECT_EQ(fs_read(file, part.data(), part.size()), 0);
    fs_close(file);

    EXPECT_EQ(fs_open("/cd0/readme.txt", posix::RDWR, 0), -OS_EACCES);
    EXPECT_EQ(fs_unlink("/cd0/readme.txt"), -OS_EACCES);
    // A file in the middle of a path isn't a folder to search, so the name below it counts as
    // missing.
    EXPECT_EQ(fs_open("/cd0/readme.txt/x", posix::RDONLY, 0), -OS_ENOENT);
    EXPECT_EQ(fs_open("/cd0/a", posix::RDONLY, 0), -OS_EACCES);
}

TEST_F(Iso9660, AFileOfAnotherDiscIsGone) {
    ASSERT_EQ(fs_mount("CD0", "/CD0", "ISO9660"), 0);
    const int file = fs_open("/cd0/readme.txt", posix::RDONLY, 0);
    std::array<char, 4> part{};
    // The counter alone makes the volume read the descriptor again. It is the same, so the disc
    // keeps its number and the open file goes on.
    ++drive.changes; // out and in again
    EXPECT_EQ(fs_read(file, part.data(), part.size()), 4);

    // The other volume name makes a different descriptor, hence a new disc number. The old handle
    // is refused, while a path finds the new file without mounting again.
    make_disc("SECOND", {{"README.TXT", "other words"}});
    EXPECT_EQ(fs_read(file, part.data(), part.size()), -OS_EACCES);
    EXPECT_EQ(read_file("/cd0/readme.txt"), "other words");
    // Closing doesn't look at the disc.
    EXPECT_EQ(fs_close(file), 0);

    drive.eject();
    posix::stat_record found;
    EXPECT_EQ(fs_stat("/cd0/readme.txt", &found), -OS_ENOMEDIUM);
}

TEST_F(Iso9660, DamagedDiscsAreRefused) {
    const std::string root_name = "README.TXT;1";
    // The name begins 33 bytes into its record, so `name - 33` is the record's length byte.
    const auto name = std::ranges::search(drive.bytes, root_name).begin();
    // 1 and 33 leave no room for a name. With 44 the name of 12 bytes would need 45.
    for (const int length : {1, 33, 44}) {
        *(name - 33) = static_cast<char>(length);
        ASSERT_EQ(fs_mount("CD0", "/CD0", "ISO9660"), 0);
        EXPECT_EQ(read_file("/cd0/readme.txt"), "error 5") << length;
        // Each length gets a new mount, so that no sector kept from the round before hides the
        // change.
        fs_umount("/CD0");
    }
    // The third byte of the volume's size, lowest byte first.
    drive.bytes[16 * 2048 + 82] = 1; // 65,536 sectors more than there are
    EXPECT_EQ(fs_mount("CD0", "/CD0", "ISO9660"), -OS_EBADFORMAT);
}

// A name may be anything on a disc, but nothing that leads elsewhere when it is copied.
TEST_F(Iso9660, NamesStayInTheirFolder) {
    ASSERT_EQ(fs_mount("CD0", "/CD0", "ISO9660"), 0);
    const auto name = std::ranges::search(drive.bytes, std::string("README.TXT;1")).begin();
    // Each is 12 bytes long like the name it replaces, so the record's lengths stay right and only
    // the name is at fault.
    for (const std::string bad :
         {"../../X.TXT1", "..;123456789", "..          ", "a\\b\\c\\d\\ef12"}) {
        std::ranges::copy(bad, name);
        // Makes the volume drop its kept sectors; otherwise it could list the name from before.
        ++drive.changes;
        EXPECT_EQ(list("/cd0"), ". .. A ") << bad;
    }
}

} // namespace
