// Random bytes in the store's files: the unit starts, plays what is left and records on.
#include "store/realms/realms.h"

#include "fs/testing/cut_disk.h"
#include "runtime/logger/logger.h"
#include "store/testing/recording.h"

#include <random>

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

#if defined(__SANITIZE_THREAD__)
constexpr int rounds = 15; // each takes a second
#else
constexpr int rounds = 300;
#endif

// The sectors of the control file and of the partitions' headers, data headers and indexes, where
// damage hurts most, and some of their records.
std::vector<std::uint64_t> sectors_of_store() {
    std::vector<std::uint64_t> found;
    const auto add = [&](const std::string &path, std::uint64_t skipped, std::uint64_t count) {
        const int file = fs_open(path.c_str(), posix::RDONLY, 0);
        fs_file_location place;
        fs_fcntl(file, FS_FILE_LOCATION, reinterpret_cast<std::intptr_t>(&place));
        fs_close(file);
        for (std::uint64_t i = 0; i < count; ++i)
            found.push_back(place.address / 512 + skipped + i);
    };
    add("/hdd0/video/vidctrl.dat", 0, 1);
    for (const fs_partition_record &each : fs_list_partitions(1, ~0U, partitions)) {
        const std::string path = fs_partition_path(each.id);
        add(path, 0, 4);
        add(path, 2048 - 8, 8);
    }
    return found;
}

TEST(Damage, NeverStopsTheUnit) {
    log_set_direct_output([](const char *, std::size_t) {});
    testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(start_new_store());
    fs_write_control *wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    for (std::uint32_t number = 0; number < 150; ++number)
        ASSERT_EQ(fs_write_pic(wc, make_picture(number, start + number)), FS_WRITTEN);
    fs_close_write(wc);
    const std::vector<std::uint64_t> sectors = sectors_of_store();
    fs_umount("/HDD0");

    std::mt19937 random(1);
    int survived = 0;
    for (int round = 0; round < rounds; ++round) {
        SCOPED_TRACE("round " + std::to_string(round));
        disk.attempt([&] {
            for (unsigned damage = random() % 4 + 1; damage > 0; --damage)
                disk.damage(sectors[random() % sectors.size()])[random() % 512] =
                    static_cast<std::uint8_t>(random());
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            kernel::settle();
            survived += static_cast<int>(read_all().size());
            wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
            EXPECT_EQ(fs_write_pic(wc, make_picture(999, start + 999)), FS_WRITTEN);
            fs_close_write(wc);
            EXPECT_EQ(read_all().back(), 999);
            fs_umount("/HDD0");
        });
        if (HasFailure()) return;
    }
    EXPECT_GT(survived, rounds * 120); // most of it is still there
}

} // namespace
