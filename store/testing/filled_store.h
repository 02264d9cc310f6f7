// For benchmarks: a store that has recorded for a while, on a disk in memory.
#pragma once

#include "fs/testing/cut_disk.h"
#include "runtime/bytes/bytes.h"
#include "store/testing/recording.h"

#include <cstdlib>

namespace testing_store {

// A store of so many partitions, each with as many pictures as it holds or fewer, one a second.
class filled_store {
  public:
    filled_store(int count, std::uint32_t pictures, std::size_t size) {
        set_clock(start);
        if (fs_format("DC0", "FAT", "") < 0 || fs_mount("DC0", "/HDD1", "FAT") < 0) std::abort();
        fs_contig_request others{(disk_size - 40 - static_cast<std::uint64_t>(count)) * mb, 0, 0};
        fs_control("/hdd1/others", FS_VOL_CREATE_CONTIG, &others);
        fs_umount("/HDD1");
        if (fs_mount("DC0", "/HDD0", "FAT") < 0) std::abort();
        if (!fs_is_initialised() && !configure_store(0, mb)) std::abort();
        while (fs_domain_partitions(REC_DOMAIN_PRIMARY) == 0) kernel::thread_sleep(1);
        record picture = make_picture(0, start, 1, size);
        fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        std::uint32_t time = start;
        for (int partition = 0; partition < count; ++partition) {
            for (std::uint32_t i = 0; i < pictures; ++i, ++time) {
                bytes::store_le32(&picture[offsetof(pic_struct, time)], time);
                if (fs_write_pic(wc, picture) != FS_WRITTEN) std::abort();
            }
            fs_move_to_next_write_partition(wc);
        }
        fs_close_write(wc);
        last_ = time;
    }
    ~filled_store() { fs_umount("/HDD0"); }

    // In the middle of the recording.
    std::uint32_t some_time() const { return start + (last_ - start) / 3 + 7; }

  private:
    static constexpr std::uint32_t mb = 1 << 20;
    // Of one size, since files in larger clusters are opened more quickly.
    static constexpr std::uint64_t disk_size = 2620;

    testing_fat::cut_disk disk_{disk_size * mb};
    std::uint32_t last_ = 0;
};

} // namespace testing_store
