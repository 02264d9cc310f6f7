// Searching in small and large stores, and how much is written for what is recorded. On a disk in
// memory, where time goes into the store's own work.
#include "fs/testing/cut_disk.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/partition/partition.h"
#include "store/testing/recording.h"
#include "tests/support/bench.h"

namespace {

using namespace testing_store;

constexpr std::uint32_t start = 1'700'000'000;
constexpr std::uint32_t mb = 1 << 20;

// On disks of one size, since files in larger clusters are opened more quickly.
constexpr std::uint64_t disk_size = 2620;

// A store of so many partitions, each with as many pictures as it holds or fewer, one a second.
class filled_store {
  public:
    filled_store(int count, std::uint32_t pictures, std::size_t size) : pictures_(pictures) {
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

    // Seconds for the first picture at some time.
    double search() const {
        record buffer(mb);
        const std::uint32_t time = start + (last_ - start) / 3 + 7;
        return bench::best_seconds(200, [&] {
            fs_read_control *const ctl = fs_open_read();
            if (fs_find_pic(ctl, time, 0, 1, nullptr) < 0 || fs_read_pic(ctl, buffer, 1, 0) < 0)
                std::abort();
            fs_close_read(ctl);
        });
    }
    // The same picture from its partition file.
    double open_directly() const {
        const auto held = fs_list_partitions(start + (last_ - start) / 3, ~0U, 1);
        record buffer(mb);
        const std::string path = fs_partition_path(held[0].id);
        return bench::best_seconds(200, [&] {
            int status = 0;
            const auto file = partition_file::open(path, posix::RDONLY, &status);
            partition_contents contents;
            if (!partition_read(*file, &contents)) std::abort();
            const idx_entry entry = contents.index->lock()->entries[7];
            file->read(par_data_offset + entry.offset, std::span(buffer).first(entry.length));
        });
    }

  private:
    testing_fat::cut_disk disk_{disk_size * mb};
    std::uint32_t pictures_;
    std::uint32_t last_ = 0;
};

void compare_written_bytes() {
    testing_fat::cut_disk disk(64 * mb);
    if (fs_format("DC0", "FAT", "") < 0 || fs_mount("DC0", "/HDD0", "FAT") < 0) std::abort();
    while (fs_domain_partitions(REC_DOMAIN_PRIMARY) == 0) kernel::thread_sleep(1);
    disk.record();
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    std::size_t recorded = 0;
    for (std::uint32_t i = 0; i < 1000; ++i) { // at the pace of four cameras
        const record picture = make_picture(i, start + i / 100, 1, 20'000);
        if (fs_write_pic(wc, picture) != FS_WRITTEN) std::abort();
        recorded += picture.size();
        kernel::thread_sleep(2);
    }
    fs_close_write(wc);
    bench::at_most("record_bytes_written",
                   static_cast<double>(disk.written()) * 512 / static_cast<double>(recorded), 1.05);
    fs_umount("/HDD0");
}

} // namespace

int main() {
    log_set_direct_output([](const char *, std::size_t) {});
    kernel::start();
    kernel::thread_adopt("bench", 21);
    timer_init();
    testing_fat::register_fat();
    double few = 0;
    double many = 0;
    {
        const filled_store store(811, 450, 2000);
        bench::at_most("search_against_opening", store.search() / store.open_directly(), 2);
    }
    {
        const filled_store store(102, 40, 2000);
        few = store.search();
    }
    {
        const filled_store store(2554, 40, 2000);
        many = store.search();
    }
    std::printf("a search takes %.0f us in 102 partitions, %.0f us in 2554\n", few * 1e6,
                many * 1e6);
    bench::at_most("search_in_many_partitions", many / few, 1.2);
    compare_written_bytes();
    std::fflush(nullptr);
    std::_Exit(0);
}
