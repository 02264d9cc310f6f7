// Many threads on one drive. Run with the thread sanitizer.
#include "fs/posix/posix.h"

#include "fs/ramdisk/ramdisk.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/fat_reader.h"
#include "runtime/threads/threads.h"

#include <atomic>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr int threads = 8;
constexpr int rounds = 150;
// Counted up by the workers and read by the test's thread, hence atomic.
std::atomic<int> finished{0};
std::atomic<int> faults{0};

// Workers just count what fails; the test checks the sum once they are done.
void expect(bool holds) {
    if (!holds) ++faults;
}

// Gives at most 2000 bytes. A failed open or read comes out as an empty string, which the callers'
// comparisons then count as a fault.
std::string read_all(const std::string &name) {
    const int file = posix::open(name.c_str(), posix::RDONLY);
    std::string text(2000, '\0');
    text.resize(static_cast<std::size_t>(std::max(posix::read(file, text.data(), text.size()), 0)));
    posix::close(file);
    return text;
}

// Each thread has files of its own in a folder for all, and reads one that all share.
void work(std::intptr_t number, void *) {
    const std::string own = "/rdd0/folder/file " + std::to_string(number) + "-";
    for (int round = 0; round < rounds; ++round) {
        const std::string name = own + std::to_string(round);
        // Length and letter tell the files apart: thread 2 writes 'c', and round 3 has 139 bytes.
        // The last round has 2037, more than read_all() returns, so the comparison below cuts the
        // text to 2000.
        const std::string text(static_cast<std::size_t>(100 + 13 * round), 'a' + number);
        const int file = posix::open(name.c_str(), posix::RDWR | posix::CREAT);
        expect(posix::write(file, text.data(), text.size()) == static_cast<int>(text.size()));
        expect(posix::close(file) == 0);
        expect(read_all("/rdd0/shared") == "shared");
        expect(read_all(name) == text.substr(0, 2000));
        if (round % 16 == 0) {
            // Walks the folder while other threads add and delete names in it. The number of
            // entries is open; the walk just has to end and close.
            posix::dir *listing = posix::opendir("/rdd0/folder");
            while (posix::readdir(listing) != nullptr) {
            }
            expect(posix::closedir(listing) == 0);
        }
        // Every third round keeps its file, 50 per thread, so the drive ends up with files among
        // freed space.
        if (round % 3 != 0) expect(posix::unlink(name.c_str()) == 0);
    }
    // Must come last: the test stops waiting when all threads have counted themselves.
    ++finished;
}

// Reads the whole disk past the file system, so it belongs after the unmount.
std::vector<std::uint8_t> disk_contents() {
    dte *disk = fs_device_open("DR0");
    fs_media_info media;
    fs_device_ioctl(disk, FS_DEV_MEDIA, &media);
    std::vector<std::uint8_t> contents(media.capacity);
    fs_device_read(disk, 0, contents.size(), contents.data());
    fs_device_close(disk);
    return contents;
}

TEST(ManyThreads, ShareADrive) {
    testing_fat::register_fat();
    ASSERT_EQ(ram_disk_install(0), 0);
    dte *disk = fs_device_open("DR0");
    ram_disk_size size{64, 256 * 1024};
    ASSERT_EQ(fs_device_ioctl(disk, FS_RAM_RESIZE, &size), 0);
    fs_device_close(disk);
    ASSERT_EQ(fs_format("DR0", "FAT", ""), 0);
    ASSERT_EQ(fs_mount("DR0", "/RDD0", "FAT"), 0);
    ASSERT_EQ(testing_fat::write_file("/rdd0/shared", "shared"), 0);

    for (int i = 0; i < threads; ++i) create_task("worker", work, i, nullptr, 0, 10);
    while (finished < threads) kernel::thread_yield();
    EXPECT_EQ(faults, 0);
    // Round 3 is one of those kept: 100 + 13 * 3 = 139 letters.
    for (int i = 0; i < threads; ++i)
        EXPECT_EQ(read_all("/rdd0/folder/file " + std::to_string(i) + "-3"),
                  std::string(139, 'a' + i));

    ASSERT_EQ(fs_umount("/rdd0"), 0);
    const std::vector<std::uint8_t> left = disk_contents();
    // Hands out sectors of 512 bytes straight from the copy, sector 3 from byte 1536; left must
    // outlive the reader.
    testing_fat::fat_reader reader([&left](std::uint64_t sector) { return &left[sector * 512]; });
    EXPECT_EQ(reader.find_fault(), "");
}

} // namespace
