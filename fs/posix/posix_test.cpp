/*
 * Runs the posix calls against a drive in memory at "/hdd0", the flash in a home made for the
 * tests, sockets and the "/tool" devices. The EveryDrive tests run once for each of the two drives
 * and must behave the same on both, though the calls take different ways underneath. The drives
 * and the current directory belong to the whole process, so those tests delete their folders and
 * go back to "/" at the end.
 */
#include "fs/posix/posix.h"

#include "board/tooldev/tooldev.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/threads/errors.h"
#include "tests/support/home.h"

#include <set>
#include <string>

#include <gtest/gtest.h>
#include <sys/socket.h>

namespace {

// TRUNC empties a file that an earlier test may have left under the same name.
constexpr int create = posix::RDWR | posix::CREAT | posix::TRUNC;

// SetUp runs before each test, but its statics are made once per process: the first test creates
// the home and mounts the drive, and later ones just check the stored result again.
class Files : public testing::Test {
  protected:
    void SetUp() override {
        static test_home home;
        static const int mounted = memfs::mount("/hdd0");
        ASSERT_EQ(mounted, 0);
    }
};

// The same calls reach a drive and the flash.
class EveryDrive : public Files, public testing::WithParamInterface<const char *> {
  protected:
    std::string in_drive(const char *name) { return std::string(GetParam()) + name; }
};
// One name has the slash form and the other the colon form, so "nvd0:/new/folder/a.txt" also tests
// how such names are understood.
INSTANTIATE_TEST_SUITE_P(Drives, EveryDrive, testing::Values("/hdd0", "nvd0:"));

TEST_P(EveryDrive, WriteReadRenameDelete) {
    const std::string name = in_drive("/new/folder/a.txt");
    const int file = posix::open(name.c_str(), create); // makes the folders
    ASSERT_GE(file, 0);
    const posix::io_vector parts[] = {{"one ", 4}, {"two ", 4}, {"three", 5}};
    EXPECT_EQ(posix::writev(file, parts, 3), 13);
    // More than 32 bits can hold (4,294,967,296), so a position cut on its way through the calls
    // would show.
    const std::int64_t far = 5'000'000'000;
    EXPECT_EQ(posix::lseek(file, far, 0), far);
    // Seeking far beyond the end hasn't lengthened the file: it still has 13 bytes, and 5 before
    // the end is 8, where "three" begins.
    EXPECT_EQ(posix::lseek(file, -5, 2), 8);
    char text[8] = {};
    // Asks for 7 bytes and gets the 5 that are left; the zeros in text end the string.
    EXPECT_EQ(posix::read(file, text, sizeof text - 1), 5);
    EXPECT_STREQ(text, "three");
    EXPECT_EQ(posix::ftruncate(file, 3), 0);
    // On "/hdd0" these 17 bytes are zeros written by grow(); on the flash, Linux extends the file.
    EXPECT_EQ(posix::ftruncate(file, 20), 0);
    posix::stat_record record;
    ASSERT_EQ(posix::fstat(file, &record), 0);
    EXPECT_EQ(record.size, 20U);
    // The low byte holds the type; the permissions start at bit 16.
    EXPECT_EQ(record.mode & 0xFF, posix::MODE_REG);
    EXPECT_EQ(posix::close(file), 0);
    // Nothing was opened in between, so the number can't belong to another file yet.
    EXPECT_EQ(posix::close(file), -1);
    EXPECT_EQ(os_error(), OS_EBADF);

    ASSERT_EQ(posix::rename(name.c_str(), in_drive("/new/b.txt").c_str()), 0);
    EXPECT_EQ(posix::access(name.c_str(), 0), -1);
    EXPECT_EQ(os_error(), OS_ENOENT);
    // The same missing file with the bit 0x08 set: the error changes, the result doesn't.
    EXPECT_EQ(posix::access(name.c_str(), 8), -1);
    EXPECT_EQ(os_error(), OS_EACCES);

    ASSERT_EQ(posix::chdir(in_drive("/new").c_str()), 0);
    EXPECT_EQ(posix::access("b.txt", 0), 0);
    EXPECT_EQ(posix::chdir("b.txt"), -1);
    EXPECT_EQ(os_error(), OS_ENOTDIR);
    // Leaves the folder before it is deleted, so later tests don't start in one that is gone.
    posix::chdir("/");

    EXPECT_EQ(fs_deltree(in_drive("/new").c_str()), 0);
    EXPECT_EQ(posix::stat(in_drive("/new").c_str(), &record), -1);
    EXPECT_EQ(os_error(), OS_ENOENT);
}

TEST_P(EveryDrive, SearchesByWildcard) {
    for (const char *name : {"/logs/a.txt", "/logs/b.TXT", "/logs/c.bin", "/logs/readme"})
        posix::close(posix::open(in_drive(name).c_str(), create));
    fs_find_record record;
    std::set<std::string> found;
    int status = fs_findfirst(&record, in_drive("/logs/*.txt").c_str());
    for (; status == 0; status = fs_findnext(&record)) found.insert(record.name);
    // The pattern ignores case, so "b.TXT" matches "*.txt". A set, because the order of the
    // results isn't part of the test.
    EXPECT_EQ(found, (std::set<std::string>{"a.txt", "b.TXT"}));
    // The search ends as a failure does, with this error as the sign that there are no more names.
    EXPECT_EQ(os_error(), OS_ENOENT);
    EXPECT_EQ(fs_findclose(&record), 0);
    EXPECT_EQ(fs_findfirst(&record, in_drive("/logs/*.doc").c_str()), -1);
    // A search that found nothing at the start has nothing to close.
    EXPECT_EQ(fs_findclose(&record), -1);
    EXPECT_EQ(fs_deltree(in_drive("/logs").c_str()), 0);
}

TEST_F(Files, NoPathLeadsOutOfTheFlash) {
    EXPECT_EQ(posix::open("/nvd0/../../machine.ini", posix::RDONLY), -1);
    EXPECT_EQ(posix::access("/nvd0/../machine.ini", 0), -1);
    // No test makes "/hdd0/a": the two file systems are refused before a missing source matters.
    EXPECT_EQ(posix::rename("/hdd0/a", "/nvd0/a"), -1);
    EXPECT_EQ(os_error(), OS_EXDEV);
    // The top folder of the flash itself can't be removed.
    EXPECT_EQ(posix::rmdir("/nvd0/"), -1);
    EXPECT_EQ(os_error(), OS_EACCES);
    EXPECT_EQ(posix::opendir("/nowhere"), nullptr);
    EXPECT_EQ(os_error(), OS_ENOENT);
    // Mount points are recognised in both forms and in any case, but a path below one isn't a
    // mount point.
    EXPECT_TRUE(fs_is_mount_point("NVD0:"));
    EXPECT_TRUE(fs_is_mount_point("/Hdd0"));
    EXPECT_FALSE(fs_is_mount_point("/hdd0/a"));
}

TEST_F(Files, SocketsReadWriteAndCloseLikeFiles) {
    // Linux hands out low numbers, far below first_fs_fd, so the posix calls pass them on to
    // Linux.
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    EXPECT_EQ(posix::write(ends[0], "hello", 5), 5);
    char text[8] = {};
    EXPECT_EQ(posix::read(ends[1], text, sizeof text), 5);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(posix::close(ends[0]), 0);
    EXPECT_EQ(posix::close(ends[1]), 0);
}

TEST_F(Files, AnOrdinaryStreamOverAnyFile) {
    for (const char *name : {"/hdd0/log", "/nvd0/log"}) {
        std::FILE *out = posix::fopen(name, "w");
        ASSERT_NE(out, nullptr);
        std::fprintf(out, "%d lines\n", 7);
        EXPECT_EQ(std::fclose(out), 0);
        // "a+" writes at the end and reads anywhere. After the rewind the file reads "7 lines",
        // then "more"; the scan skips "lines", so it counts 2 values.
        out = posix::fopen(name, "a+");
        std::fputs("more", out);
        std::rewind(out);
        int number = 0;
        char word[8];
        EXPECT_EQ(std::fscanf(out, "%d %*s %7s", &number, word), 2);
        EXPECT_EQ(number, 7);
        EXPECT_STREQ(word, "more");
        std::fclose(out);
    }
    EXPECT_EQ(posix::fopen("/hdd0/missing", "r"), nullptr);
}

TEST_F(Files, ToolDevices) {
    const int nil = posix::open("/tool/NIL", posix::RDWR);
    ASSERT_GE(nil, 0);
    char text[] = "kept";
    // The device reports all 4 bytes as read but leaves the buffer alone, so "kept" survives.
    EXPECT_EQ(posix::read(nil, text, 4), 4);
    EXPECT_STREQ(text, "kept");
    EXPECT_EQ(posix::write(nil, text, 4), 4);
    EXPECT_EQ(posix::lseek(nil, 0, 0), -1);
    EXPECT_EQ(os_error(), OS_EINVAL);
    EXPECT_EQ(posix::close(nil), 0);
    const int with_rest = posix::open("/tool/nil:9600", posix::RDWR);
    EXPECT_EQ(posix::close(with_rest), 0) << "what follows the name is the device's";

    // OS_EINVAL: no device has the name, as with "com12", which isn't "com1" with a rest, or the
    // name is longer than 16 characters, as the one with 18. OS_ENOENT: the device was found, but
    // its own open refused.
    const struct {
        const char *path;
        int error;
    } refused[] = {{"/tool/nothing", OS_EINVAL},
                   {"/tool/com12", OS_EINVAL},
                   {"/tool/a23456789012345678", OS_EINVAL},
                   {"/tool", OS_EINVAL},
                   {"/tool/replay_pic/1", OS_ENOENT},
                   {"/tool/pipe", OS_ENOENT}};
    for (const auto &each : refused) {
        EXPECT_EQ(posix::open(each.path, posix::RDWR), -1) << each.path;
        EXPECT_EQ(os_error(), each.error) << each.path;
    }
    EXPECT_EQ(posix::unlink("/tool/nil"), -1);
}

} // namespace
