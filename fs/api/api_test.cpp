/*
 * Exercises the file system calls from end to end against an in-memory driver. The fixture mounts
 * /hdd0 before a test, unmounts it afterwards and checks that the driver got its open files back.
 * The tests cover routing, the descriptor table, unmounting under open files, the resources dump
 * and mount monitors; the last one runs readers against a mount that keeps disappearing. The
 * tables outlive a test, so descriptors have to be closed again, or later tests would not get the
 * numbers they expect.
 */
#include "fs/api/api.h"

#include "fs/devices/devices.h"
#include "fs/testing/memfs.h"
#include "runtime/threads/threads.h"
#include "tests/support/in_task.h"
#include "tests/support/printed.h"

#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

constexpr int create = posix::RDWR | posix::CREAT;

class Mounted : public testing::Test {
  protected:
    void SetUp() override { ASSERT_EQ(memfs::mount("/hdd0"), 0); }
    void TearDown() override {
        // Mount points are compared in capitals, so this is the /hdd0 of SetUp. The result is
        // dropped, since a test may have unmounted it already.
        fs_umount("/HDD0");
        EXPECT_EQ(memfs::the_volume().open_files, 0);
    }
};

TEST_F(Mounted, RoutesToTheLongestMountPoint) {
    EXPECT_EQ(fs_mount("", "/HDD0", "MEM_FS"), -OS_EEXIST);
    EXPECT_EQ(fs_mount("", "hdd1", "MEM_FS"), -OS_EINVAL);
    EXPECT_EQ(fs_mount("", "/hdd1", "NO_FS"), -OS_ENOENT);
    EXPECT_EQ(fs_umount("/HDD0/x"), -OS_ENOENT);
    EXPECT_EQ(fs_open("/hdd1/a", create, 0), -OS_ENODEV);
    EXPECT_EQ(fs_open("/hdd0/a", 0, 0), -OS_EINVAL);

    // Both mounts lead to the same volume, so the name found there shows which one took the path:
    // /HDD0/INNER leaves /a as the rest, and after its unmount /HDD0 leaves /inner/a.
    ASSERT_EQ(fs_mount("", "/HDD0/INNER", "MEM_FS"), 0);
    fs_close(fs_open("hdd0:\\inner\\a", create, 0));
    EXPECT_NE(memfs::find("/a"), nullptr);
    EXPECT_EQ(fs_rename("/hdd0/inner/a", "/hdd0/b"), -OS_EXDEV);
    ASSERT_EQ(fs_umount("/hdd0/inner"), 0);
    fs_close(fs_open("/hdd0/inner/a", create, 0));
    EXPECT_NE(memfs::find("/inner/a"), nullptr);
}

TEST_F(Mounted, TheRootListsTheMountPoints) {
    posix::stat_record root;
    ASSERT_EQ(fs_stat("/", &root), 0);
    EXPECT_EQ(root.mode, posix::MODE_ALL | posix::MODE_DIR);
    fs_dir *listing = fs_opendir("/");
    ASSERT_NE(listing, nullptr);
    int status = 1;
    const fs_dir_entry *only = fs_readdir(listing, &status);
    ASSERT_NE(only, nullptr);
    EXPECT_STREQ(only->name, "/HDD0");
    EXPECT_EQ(fs_readdir(listing, &status), nullptr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(fs_closedir(listing), 0);
    EXPECT_EQ(fs_unlink("/"), -OS_EACCES);
}

TEST_F(Mounted, TheLowestDescriptorIsFreeAgainAfterItsClose) {
    // The loop ends at the first number that isn't the next in order, so it also checks that
    // descriptors are handed out lowest first.
    int opened = 0;
    while (fs_open("/hdd0/a", create, 0) == opened) ++opened;
    EXPECT_EQ(opened, 2048);
    EXPECT_EQ(fs_open("/hdd0/a", create, 0), -OS_EMFILE);
    EXPECT_EQ(fs_close(5), 0);
    EXPECT_EQ(fs_close(5), -OS_EBADF);
    EXPECT_EQ(fs_open("/hdd0/a", create, 0), 5);
    for (int file = 0; file < opened; ++file) EXPECT_EQ(fs_close(file), 0);
}

TEST_F(Mounted, AnUnmountClosesWhatIsOpen) {
    const int file = fs_open("/hdd0/a", create, 0);
    ASSERT_EQ(fs_write(file, "text", 4), 4);
    ASSERT_EQ(fs_umount("/hdd0"), 0);
    EXPECT_EQ(memfs::the_volume().open_files, 0);
    char buffer[4];
    // The driver closed the file at the unmount, but the descriptor stays taken until its owner
    // closes it, which works once.
    EXPECT_EQ(fs_read(file, buffer, sizeof buffer), -OS_EACCES);
    EXPECT_EQ(fs_close(file), 0);
    EXPECT_EQ(fs_close(file), -OS_EBADF);
}

TEST_F(Mounted, FlagsChangeExceptForHowTheFileWasOpened) {
    const int file = fs_open("/hdd0/a", create, 0);
    // WRONLY lies within the access bits, which F_SETFLAGS keeps as they were, so it has no effect
    // here.
    const int wanted = posix::NONBLOCK | posix::APPEND | posix::WRONLY;
    EXPECT_EQ(fs_fcntl(file, posix::F_SETFLAGS, wanted), create | posix::NONBLOCK | posix::APPEND);
    EXPECT_EQ(fs_fcntl(file, posix::F_GETFLAGS, 0), create | posix::NONBLOCK | posix::APPEND);
    fs_close(file);
}

TEST_F(Mounted, TheResourcesDumpNamesWhatIsInUse) {
    const int file = fs_open("/hdd0/a", create, 0);
    const std::string dump = printed(fs_print_resources);
    fs_close(file);
    for (const char *line :
         {"FILESYS RESOURCES =>\r\nDEVICE TABLE (0 used 1024 available):\r\n",
          "FILESYS TABLE (1 used 31 available):\r\n", "MOUNT TABLE (2 used 254 available):\r\n",
          "FILE TABLE (1 used 2047 available):\r\n", "0     /hdd0/a "})
        EXPECT_NE(dump.find(line), std::string::npos) << line << dump;
}

TEST_F(Mounted, TheResourcesDumpHoldsNobodyUpWhileItsReaderIsSlow) {
    static int blocked = 0;
    // Captures nothing, as it has to become a plain function pointer; hence the static `blocked`
    // and `done`.
    const auto write = [](void *, const char *, std::size_t size) {
        static bool done = false;
        done = false;
        // If the dump printed under a table's lock, these calls could not finish and `done` would
        // stay false.
        in_task([] {
            fs_get_device_list(FS_TYPE_DISK, true);
            done = fs_get_mount_list().size() == 2;
        });
        blocked += done ? 0 : 1;
        return static_cast<ssize_t>(size);
    };
    std::FILE *const console = fopencookie(nullptr, "w", {nullptr, write, nullptr, nullptr});
    // Unbuffered, so that the text reaches `write` during the dump; otherwise it could arrive as
    // late as fclose, when any lock would be free again.
    std::setvbuf(console, nullptr, _IONBF, 0);
    fs_print_resources(console);
    std::fclose(console);
    EXPECT_EQ(blocked, 0);
}

std::string events;
void note_mount(const fs_mount_record &mount, bool mounted) {
    events += (mounted ? "+" : "-") + mount.mount_point + " ";
}

TEST_F(Mounted, MonitorsHearOfMountsPastAndFuture) {
    // Adding replays the mounts that exist, hence the first +/HDD0. Patterns are kept in capitals,
    // so the removal below finds this one as /HDD*.
    ASSERT_EQ(fs_mount_monitor(note_mount, nullptr, "/hdd*", nullptr, true), 0);
    ASSERT_EQ(fs_mount("", "/hdd1", "MEM_FS"), 0);
    ASSERT_EQ(fs_mount("", "/udd0", "MEM_FS"), 0);
    fs_umount("/udd0");
    fs_umount("/hdd1");
    EXPECT_EQ(events, "+/HDD0 +/HDD1 -/HDD1 ");
    EXPECT_EQ(fs_mount_monitor(note_mount, nullptr, "/HDD*", nullptr, false), 0);
    EXPECT_EQ(fs_mount_monitor(note_mount, nullptr, "/HDD*", nullptr, false), -OS_ENOENT);
}

// Run with the thread sanitizer.
TEST_F(Mounted, ThreadsOpenReadAndCloseWhileTheDriveIsPulled) {
    static std::atomic<int> done{0};
    constexpr int threads = 8;
    for (int i = 0; i < threads; ++i) {
        create_task(
            "reader",
            [](std::intptr_t number, void *) {
                const std::string own = "/hdd0/" + std::to_string(number % 3);
                for (int round = 0; round < 2000; ++round) {
                    // Fails while nothing is mounted; the negative number then makes the calls
                    // below fail too, and the round goes on.
                    const int file = fs_open(own.c_str(), create, 0);
                    char buffer[8];
                    if (fs_write(file, "text", 4) == 4 && fs_lseek(file, 0, 0) == 0)
                        fs_read(file, buffer, sizeof buffer);
                    fs_close(file);
                }
                ++done;
            },
            i, nullptr, 0, 10);
    }
    while (done < threads) {
        // Each turn ends by mounting again, which leaves TearDown something to unmount.
        fs_umount("/hdd0");
        fs_mount("", "/hdd0", "MEM_FS");
        kernel::thread_yield();
    }
}

} // namespace
