// What programs do with files on a FAT volume, through the file layer.
#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "fs/testing/fat_reader.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "sysvars/core/core.h"
#include "tests/support/printed.h"

#include <array>
#include <atomic>
#include <map>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using namespace testing_fat;

constexpr int make = posix::RDWR | posix::CREAT;

class Files : public testing::Test {
  protected:
    void SetUp() override {
        register_fat();
        log_set_direct_output([](const char *, std::size_t) {});
    }
    // Also called by tests that go through several volumes, once for each. Unmounting comes first,
    // so that the reader sees on the raw sectors all that the driver had to write.
    void TearDown() override {
        fs_umount("/HDD0");
        if (disk) {
            fat_reader reader([&](std::uint64_t sector) { return disk->sector(sector); });
            EXPECT_EQ(reader.find_fault(), "");
        }
    }
    void start(std::uint64_t size) {
        // The old disk goes first, so that two of them never exist at once.
        disk.reset();
        disk = std::make_unique<cut_disk>(size);
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    }
    static std::uint64_t free_bytes() {
        std::uint64_t bytes = 0;
        EXPECT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &bytes), 0);
        return bytes;
    }
    // Makes the directory as large as the test ever needs it.
    static void fill(const std::string &directory) {
        // The first pass makes eight files, a to h, and the second deletes them. A name of 18
        // characters takes two long-name slots of 13 characters and a short one, so the directory
        // must hold 24 slots at once.
        for (const bool making : {true, false})
            for (char name = 'a'; name < 'i'; ++name) {
                const std::string path = directory + "/a longer name.tex" + name;
                EXPECT_EQ(making ? write_file(path, "") : fs_unlink(path.c_str()), 0);
            }
    }
    std::unique_ptr<cut_disk> disk;
};

// Thousands of random calls, each compared with what a map of strings would do. The volume is
// small, so that it is often full.
TEST_F(Files, DoWhatAMapWouldDo) {
    std::mt19937 random(7);
    // Gives 0 to below - 1; `below` must not be 0, which is why callers add 1 or test for empty
    // text.
    const auto pick = [&](unsigned below) { return random() % below; };
    for (const std::uint64_t size : {256ULL << 10, 3ULL << 20, 36ULL << 20}) {
        start(size);
        std::map<std::string, std::string> files;
        // There are 3 x 6 = 18 names, no two of which differ in case alone, and each directory is
        // spelled in one way. So the map, which tells case apart, agrees with the volume, which
        // doesn't.
        const auto any_name = [&] {
            constexpr const char *directories[]{"", "/SUB", "/Sub directory"};
            constexpr const char *names[]{"/A",     "/B.TXT", "/a longer name.text",
                                          "/C.D.E", "/x y",   "/A LONGER NAME.TEXU"};
            return std::string("/hdd0") + directories[pick(3)] + names[pick(6)];
        };
        ASSERT_EQ(fs_mkdir("/hdd0/sub", 0), 0);
        ASSERT_EQ(fs_mkdir("/hdd0/Sub directory", 0), 0);
        // Directories keep the clusters that they once needed.
        for (const char *directory : {"/hdd0", "/hdd0/sub", "/hdd0/sub directory"}) fill(directory);
        // Taken after the directories have grown, so that their growth doesn't look like a loss at
        // the end.
        const std::uint64_t empty = free_bytes();
        for (int call = 0; call < 4000 && !HasFailure(); ++call) {
            const std::string name = any_name();
            const auto known = files.find(name);
            const bool exists = known != files.end();
            SCOPED_TRACE(name + ", call " + std::to_string(call));
            switch (pick(7)) {
            case 0: ASSERT_EQ(read_file(name), exists ? known->second : "error 2"); break;
            case 1: {
                ASSERT_EQ(fs_unlink(name.c_str()), exists ? 0 : -OS_ENOENT);
                files.erase(name);
                break;
            }
            case 2: {
                const std::string to = any_name();
                // A name that is taken wins over a source that isn't there, as rtfs_rename looks
                // at the target first. Renaming an existing file to its own name is therefore
                // -OS_EEXIST too.
                const int wanted = files.contains(to) ? -OS_EEXIST : exists ? 0 : -OS_ENOENT;
                ASSERT_EQ(fs_rename(name.c_str(), to.c_str()), wanted) << to;
                if (wanted == 0) {
                    // Inserting into a std::map leaves `known` valid, so its text can still be
                    // read here.
                    files[to] = known->second;
                    files.erase(name);
                }
                break;
            }
            default: {
                const int file = fs_open(name.c_str(), make, 0);
                // With no room left for a new file, none is made, and the map must not learn its
                // name.
                if (file == -OS_ENOSPC) break;
                ASSERT_GE(file, 0);
                std::string &text = files[name];
                const std::string more = pattern(pick(20000), random());
                // From 0 to the size itself, so a write can begin at the end but not behind it,
                // where a seek wouldn't go.
                const std::size_t at = pick(static_cast<unsigned>(text.size()) + 1);
                ASSERT_EQ(fs_lseek(file, static_cast<std::int64_t>(at), 0),
                          static_cast<std::int64_t>(at));
                const std::int64_t written = fs_write(file, more.data(), more.size());
                // A write takes all or nothing. 5 bytes at 8 of a text of 10 make it 13 long; on
                // -OS_ENOSPC the text stays as it was.
                if (written >= 0) {
                    ASSERT_EQ(written, static_cast<std::int64_t>(more.size()));
                    if (text.size() < at + more.size()) text.resize(at + more.size());
                    text.replace(at, more.size(), more);
                } else {
                    ASSERT_EQ(written, -OS_ENOSPC);
                }
                if (!text.empty() && pick(3) == 0) {
                    // Always shorter than before, because pick stays below the present size;
                    // set_length would refuse to grow a file.
                    text.resize(pick(static_cast<unsigned>(text.size())));
                    ASSERT_EQ(fs_set_length(file, static_cast<std::int64_t>(text.size())), 0);
                }
                ASSERT_EQ(fs_close(file), 0);
            }
            }
        }
        // Mounted afresh, the volume has to answer from the disk and not from what the driver
        // remembered.
        ASSERT_EQ(fs_umount("/HDD0"), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        for (const auto &[name, text] : files) {
            ASSERT_EQ(read_file(name), text) << name;
            ASSERT_EQ(fs_unlink(name.c_str()), 0);
        }
        EXPECT_EQ(free_bytes(), empty) << "clusters are lost";
        // Checks this size's volume now, as the next start() replaces the disk.
        TearDown();
    }
}

// One call after the other on the same volume.
TEST_F(Files, AreRefusedWithAReason) {
    start(1 << 20);
    ASSERT_EQ(fs_mkdir("/hdd0/dir", 0), 0);
    ASSERT_EQ(write_file("/hdd0/dir/a", "text"), 0);
    ASSERT_EQ(write_file("/hdd0/fixed", "text"), 0);
    std::uint32_t read_only = posix::MODE_ALL & ~0x920000U;
    ASSERT_EQ(fs_control("/hdd0/fixed", FS_VOL_SET_MODE, &read_only), 0);
    const std::string too_long = "/hdd0/" + std::string(64, 'x');
    // Stays open during the calls below, so that they can meet a file in use.
    const int held = fs_open("/hdd0/held", make, 0);

    // The calls run while the table is being filled, and an initializer list is worked through in
    // order, so each row sees what the rows before it left behind. The results are compared
    // afterwards.
    struct {
        int expected;
        int result;
        const char *what;
    } const calls[]{
        {-OS_ENOENT, fs_open("/hdd0/none", posix::RDONLY, 0), "open what isn't there"},
        {-OS_ENOENT, fs_open("/hdd0/none/a", make, 0), "make in a missing directory"},
        {-OS_ENOTDIR, fs_open("/hdd0/fixed/a", make, 0), "make below a file"},
        {-OS_ENOENT, fs_open("/hdd0/a?", make, 0), "make with a bad name"},
        {-OS_ENOENT, fs_open("/hdd0/con", make, 0), "make a device"},
        {-OS_ENOENT, fs_open(too_long.c_str(), make, 0), "make with a long name"},
        {-OS_EACCES, fs_open("/hdd0/new", posix::RDONLY | posix::CREAT, 0), "make to read"},
        {-OS_EACCES, fs_open("/hdd0/dir", posix::RDONLY, 0), "open a directory"},
        {-OS_EACCES, fs_open("/hdd0/fixed", posix::RDWR, 0), "write to a read-only file"},
        {-OS_EEXIST, fs_open("/hdd0/dir/a", make | posix::EXCL, 0), "make again"},
        {-OS_ESHARING, fs_open("/hdd0/held", make | posix::TRUNC, 0), "empty an open file"},
        {-OS_EACCES, fs_unlink("/hdd0/held"), "delete an open file"},
        {-OS_EACCES, fs_unlink("/hdd0/fixed"), "delete a read-only file"},
        {-OS_EACCES, fs_unlink("/hdd0/dir"), "unlink a directory"},
        {-OS_ENOENT, fs_unlink("/hdd0/dir/b"), "delete what isn't there"},
        {-OS_EEXIST, fs_mkdir("/hdd0/dir", 0), "make a directory again"},
        {-OS_EEXIST, fs_mkdir("/hdd0", 0), "make the root"},
        {-OS_ENOTEMPTY, fs_rmdir("/hdd0/dir"), "remove a full directory"},
        {-OS_ENOTDIR, fs_rmdir("/hdd0/held"), "remove a file as a directory"},
        {-OS_EEXIST, fs_rename("/hdd0/dir/a", "/hdd0/fixed"), "rename onto a file"},
        {-OS_EINVAL, fs_rename("/hdd0/dir", "/hdd0/dir/inner"), "move a directory into itself"},
        {-OS_ENOTSUP, fs_control("/hdd0", FS_VOL_MARK_DIRTY, nullptr), "mark a FAT12 volume"},
        {-OS_EBUSY, fs_format("DC0", "FAT", ""), "format a mounted volume"},
        {-OS_EBUSY, fs_mount("DC0", "/HDD1", "FAT"), "mount it twice"},
    };
    for (const auto &call : calls) EXPECT_EQ(call.result, call.expected) << call.what;
    EXPECT_EQ(read_file("/hdd0/dir/a"), "text");
    EXPECT_EQ(fs_close(held), 0);
}

TEST_F(Files, AreSharedByEverybodyWhoHasThemOpen) {
    start(1 << 20);
    const int writer = fs_open("/hdd0/a", make, 0);
    const int reader = fs_open("/hdd0/a", posix::RDONLY, 0);
    ASSERT_EQ(fs_write(writer, "0123456789", 10), 10);
    EXPECT_EQ(fs_lseek(reader, 100, 0), 10); // nothing to seek to behind the end
    EXPECT_EQ(fs_lseek(reader, -11, 1), -OS_EINVAL);
    EXPECT_EQ(fs_lseek(reader, -3, 2), 7);
    char last[10] = {};
    EXPECT_EQ(fs_read(reader, last, sizeof last), 3);
    EXPECT_STREQ(last, "789");
    EXPECT_EQ(fs_write(reader, "x", 1), -OS_EACCES);
    EXPECT_EQ(fs_set_length(writer, 5), -OS_ESHARING);

    // It follows its new name, and its size is stored there.
    ASSERT_EQ(fs_rename("/hdd0/a", "/hdd0/A new and longer name"), 0);
    // The writer still stands at 10, so the file grows to 13 bytes under its new name.
    ASSERT_EQ(fs_write(writer, "abc", 3), 3);
    EXPECT_EQ(fs_close(reader), 0);
    EXPECT_EQ(fs_close(writer), 0);
    EXPECT_EQ(read_file("/hdd0/a new and longer name"), "0123456789abc");

    // With this flag other writers are kept out while readers may come in; it is refused itself as
    // long as another writer has the file open.
    constexpr int alone = static_cast<int>(0x80000000); // the only writer
    const int first = fs_open("/hdd0/b", make | alone, 0);
    EXPECT_EQ(fs_open("/hdd0/b", posix::RDWR, 0), -OS_ESHARING);
    const int second = fs_open("/hdd0/b", posix::RDONLY, 0);
    EXPECT_GE(second, 0);
    fs_close(first);
    const int third = fs_open("/hdd0/b", posix::RDWR, 0);
    EXPECT_GE(third, 0);
    EXPECT_EQ(fs_open("/hdd0/b", posix::RDWR | alone, 0), -OS_ESHARING);
    fs_close(second);
    fs_close(third);
}

// The image store's files lie in one piece where it wants them.
TEST_F(Files, GetRoomInOnePiece) {
    start(1 << 20);
    std::vector<fs_region> free(4);
    ASSERT_EQ(fs_get_free_list("/hdd0", free.data(), free.size(), 0), 1);
    const fs_region all = free[0];
    // 100 bytes behind a sector's start: the file is laid at the sector itself, 25600 bytes into
    // the free piece, and so splits it in two.
    fs_contig_request request{100000, all.address + 50 * 512 + 100, 0};
    ASSERT_EQ(fs_control("/hdd0/vid.par", FS_VOL_CREATE_CONTIG, &request), 0);
    EXPECT_EQ(request.address, all.address + 50 * 512);
    // There is room for one region only, yet the result counts both.
    EXPECT_EQ(fs_get_free_list("/hdd0", free.data(), 1, 0), 2);
    EXPECT_EQ(free[0].length, 50U * 512);
    // The piece of 25600 bytes in front is below the minimum of 26000 and isn't counted.
    EXPECT_EQ(fs_get_free_list("/hdd0", free.data(), free.size(), 26000), 1);

    // The length of the whole free piece, part of which is taken by now. The failure must leave no
    // file behind.
    fs_contig_request too_large{all.length, 0, 0};
    EXPECT_EQ(fs_control("/hdd0/none", FS_VOL_CREATE_CONTIG, &too_large), -OS_ENOSPC);
    EXPECT_EQ(fs_open("/hdd0/none", posix::RDONLY, 0), -OS_ENOENT);

    const int file = fs_open("/hdd0/vid.par", posix::RDWR, 0);
    fs_file_location place;
    ASSERT_EQ(fs_fcntl(file, FS_FILE_LOCATION, reinterpret_cast<std::intptr_t>(&place)), 0);
    EXPECT_EQ(place.address, request.address);
    ASSERT_EQ(fs_fcntl(file, FS_FILE_EXTEND, 30000), 0);
    fs_free_list pieces{free.data(), free.size()};
    EXPECT_EQ(fs_fcntl(file, FS_FILE_EXTENTS, reinterpret_cast<std::intptr_t>(&pieces)), 1);
    // 100000 + 30000 bytes in one region; it may be longer, as files take whole clusters.
    EXPECT_GE(free[0].length, 130000U);
    // No disk of 1 MiB has another 1 MiB to give: the call fails, but keeps the clusters that it
    // found.
    EXPECT_EQ(fs_preallocate(file, 1 << 20), -OS_ENOSPC);
    EXPECT_EQ(free_bytes(), 0U); // it took what there was
    fs_close(file);
}

TEST_F(Files, AreListedAsTheReaderMaySee) {
    start(3 << 20);
    ASSERT_EQ(write_file("/hdd0/readme.txt", "text"), 0);
    ASSERT_EQ(write_file("/hdd0/Long File Name.txt", "text"), 0);
    ASSERT_EQ(write_file("/hdd0/Long file name 2.txt", "text"), 0);
    ASSERT_EQ(write_file("/hdd0/secret", "text"), 0);
    std::uint32_t hidden = posix::MODE_ALL & ~0x1240000U;
    ASSERT_EQ(fs_control("/hdd0/secret", FS_VOL_SET_MODE, &hidden), 0);

    const auto list = [](const char *pattern) {
        fs_dir *const listing = fs_opendir("/hdd0");
        // Setting a pattern also rewinds the listing, so it comes before the first read.
        fs_dir_control(listing, FS_DIR_PATTERN, reinterpret_cast<std::intptr_t>(pattern));
        std::string names;
        while (const fs_dir_entry *entry = fs_readdir(listing))
            names += std::string(entry->name) + "(" + std::to_string(entry->size) + ") ";
        fs_closedir(listing);
        return names;
    };
    // A name that fits into a short entry comes back in capitals, a long one as it was written.
    // The hidden file is left out.
    EXPECT_EQ(list("*"), "README.TXT(4) Long File Name.txt(4) Long file name 2.txt(4) ");
    EXPECT_EQ(list("l*2.TXT"), "Long file name 2.txt(4) ");
    EXPECT_EQ(list("readme?txt"), "README.TXT(4) ");
    // Both long names shorten to LONGFI, so the second one made gets ~2.
    EXPECT_EQ(read_file("/hdd0/longfi~2.txt"), "text");
}

// The root of FAT12 and FAT16 can't grow.
TEST_F(Files, FillTheRootButNotMore) {
    start(1 << 20);
    int made = 0;
    while (write_file("/hdd0/" + std::to_string(made), "") == 0) ++made;
    // Names of digits take one slot each, and the label has one of the 112: that leaves 111 files,
    // 0 to 110.
    EXPECT_EQ(made, 112 - 1); // and the label
    EXPECT_EQ(write_file("/hdd0/x", ""), -OS_ENOSPC);
    ASSERT_EQ(fs_unlink("/hdd0/5"), 0);
    EXPECT_EQ(write_file("/hdd0/x", "text"), 0);
}

// A disk that fails for a while: the caller hears of it, nothing is thrown away, and a later flush
// makes up for it.
TEST_F(Files, OutliveAFailingDisk) {
    // `working` is the number of writes that still succeed: with 0 to 4 the flush of five writes
    // breaks off at a different one each time, with 5 to 7 it gets through.
    for (int working = 0; working < 8; ++working) {
        SCOPED_TRACE(working);
        start(4 << 20);
        const std::string text = pattern(5000, 1);
        const std::string more = pattern(3000, 2);
        ASSERT_EQ(write_file("/hdd0/a", text), 0);
        const int file = fs_open("/hdd0/a", posix::RDWR, 0);
        ASSERT_EQ(fs_lseek(file, 0, 2), 5000);
        ASSERT_EQ(fs_write(file, more.data(), more.size()), 3000);
        disk->writes_left = working;
        constexpr int needed = 5;
        EXPECT_EQ(fs_fsync(file), working < needed ? -OS_EIO : 0);
        disk->writes_left = -1;
        // Works only if the failed flush hasn't marked anything as stored that wasn't.
        EXPECT_EQ(fs_fsync(file), 0);
        EXPECT_EQ(fs_close(file), 0);
        EXPECT_EQ(read_file("/hdd0/a"), text + more);

        std::uint32_t read_only = fs_attrib_to_mode(1);
        disk->writes_left = 0;
        EXPECT_EQ(fs_control("/hdd0/a", FS_VOL_SET_MODE, &read_only), -OS_EIO);
        disk->writes_left = -1;
        // The refused change of mode must not linger in memory either, or this write would get
        // -OS_EACCES.
        EXPECT_EQ(write_file("/hdd0/a", text), 0); // it isn't read-only
        TearDown();
    }
}

// Each thread has files of its own in shared directories, and all of them one file that somebody
// closes and opens again under the others.
TEST_F(Files, ServeManyThreadsAtOnce) {
    start(36 << 20);
    struct worker {
        int number;
        kernel::thread *thread;
    };
    static std::atomic<int> shared;
    shared = fs_open("/hdd0/shared", make, 0);
    const auto work = [](void *argument) {
        const int number = static_cast<const worker *>(argument)->number;
        const std::string mine = "/hdd0/Files of worker " + std::to_string(number);
        for (int round = 0; round < 60; ++round) {
            const std::string text = pattern(static_cast<std::size_t>(round) * 101, round);
            const std::string name =
                "/hdd0/" + std::to_string(round % 7) + "-of-worker-" + std::to_string(number);
            EXPECT_EQ(write_file(name, text), 0);
            EXPECT_EQ(read_file(name), text);
            char part[100];
            // The results aren't checked, because another worker may close the file between any
            // two of these calls.
            fs_write(shared, "shared text", 11);
            fs_lseek(shared, 0, 0);
            fs_read(shared, part, sizeof part);
            // With numbers 0 to 5 each worker does this in 6 of its 60 rounds. The new file is
            // opened before the exchange, and the exchange hands each old one to a single worker
            // to close.
            if (round % 10 == number) fs_close(shared.exchange(fs_open("/hdd0/shared", make, 0)));
            EXPECT_EQ(fs_rename(name.c_str(), mine.c_str()), 0);
            EXPECT_EQ(fs_unlink(mine.c_str()), 0);
            if (round % 16 == 0) free_bytes();
            fs_dir *const listing = fs_opendir("/hdd0");
            while (fs_readdir(listing) != nullptr) {
            }
            fs_closedir(listing);
        }
    };
    std::array<worker, 6> workers{};
    for (worker &each : workers) {
        each.number = static_cast<int>(&each - workers.data());
        each.thread = kernel::thread_create("worker", work, &each, 0, 21);
    }
    for (const worker &each : workers) kernel::thread_join(each.thread);
    fs_close(shared);
    // Had a close racing with a read lost a record, it would still count as used here.
    EXPECT_NE(printed(fs_print_resources).find("\r\nPC_FILE TABLE (0 used 512 available):\r\n"),
              std::string::npos);
}

TEST_F(Files, CarryTheUnitsTime) {
    start(4 << 20);
    safe_config.utc_offset = -7200;
    // The second time lies above 2147483647, the largest signed 32-bit number. Both are even,
    // because FAT stores times in steps of two seconds.
    for (const std::uint32_t now : {1'500'000'000U, 2'300'000'000U}) {
        timer_set_wall_seconds(now);
        ASSERT_EQ(write_file("/hdd0/A", "a"), 0);
        posix::stat_record status;
        ASSERT_EQ(fs_stat("/hdd0/A", &status), 0);
        EXPECT_EQ(status.modify_time, now - 7200);
    }
    // The clock and the offset outlive this test, so both are set to 0 for the tests that follow.
    timer_set_wall_seconds(0);
    safe_config.utc_offset = 0;
}

} // namespace
