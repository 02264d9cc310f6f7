// Searching in small and large stores, and how much is written for what is recorded. On a disk in
// memory, where time goes into the store's own work.
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/partition/partition.h"
#include "store/testing/filled_store.h"
#include "tests/support/bench.h"

namespace {

using namespace testing_store;

constexpr std::uint32_t mb = 1 << 20;

// Seconds for the first picture at some time.
double search(const filled_store &store) {
    record buffer(mb);
    const std::uint32_t time = store.some_time();
    // The time is chosen outside the measured function, so each run looks for the same picture.
    return bench::best_seconds(200, [&] {
        fs_read_control *const ctl = fs_open_read();
        // Direction 0 reads the record on which the search placed the handle; mask 1 is the bit of
        // camera 1. A failure aborts, or it would pass for a fast search.
        if (fs_find_pic(ctl, time, 0, 1, nullptr) < 0 || fs_read_pic(ctl, buffer, 1, 0) < 0)
            std::abort();
        fs_close_read(ctl);
    });
}
// The same picture from its partition file.
double open_directly(const filled_store &store) {
    const auto held = fs_list_partitions(store.some_time(), ~0U, 1);
    record buffer(mb);
    const std::string path = fs_partition_path(held[0].id);
    return bench::best_seconds(200, [&] {
        int status = 0;
        const auto file = partition_file::open(path, posix::RDONLY, &status);
        partition_contents contents;
        if (!partition_read(*file, &contents)) std::abort();
        // The entry is copied, as the object that lock() returns is gone at the end of the
        // statement. The partition needs at least eight records.
        const idx_entry entry = contents.index->lock()->entries[7];
        // Offsets in the index count from the start of the data area, not of the file.
        file->read(par_data_offset + entry.offset, std::span(buffer).first(entry.length));
    });
}

// Seconds for the way through all partitions, for a camera that none of them has: up to a time, or
// to whatever was recorded last.
double walk(std::uint32_t end_time) {
    record buffer(mb);
    return bench::best_seconds(5, [&] {
        fs_read_control *const ctl = fs_open_read();
        // A failed search skips the loop and ends in the abort below.
        int status = fs_find_pic(ctl, start, 0, 1, nullptr) < 0 ? FS_READ_FAILED : FS_READ_LIMIT;
        // Bit 9 is camera 10, which has no pictures. Each FS_READ_LIMIT means that several
        // partitions went by without a match, so the walk asks again until FS_READ_END.
        while (status == FS_READ_LIMIT)
            status = fs_read_pic(ctl, buffer, mask64{1} << 9, 1, {.end_time = end_time});
        if (status != FS_READ_END) std::abort();
        fs_close_read(ctl);
    });
}
void set_clock_back() {
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    // The new picture lies 1000 seconds before the time at which the walks begin.
    set_clock(start - 1000);
    if (fs_write_pic(wc, make_picture(0, start - 1000, 1, 2000)) != FS_WRITTEN) std::abort();
    fs_close_write(wc);
}

void compare_written_bytes() {
    testing_fat::cut_disk disk(64 * mb);
    // Partitions may appear only some time after the mount, so recording waits for the first.
    if (fs_format("DC0", "FAT", "") < 0 || fs_mount("DC0", "/HDD0", "FAT") < 0) std::abort();
    while (fs_domain_partitions(REC_DOMAIN_PRIMARY) == 0) kernel::thread_sleep(1);
    disk.record();
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    std::size_t recorded = 0;
    for (std::uint32_t i = 0; i < 1000; ++i) { // at the pace of four cameras
        // A hundred pictures share a second: picture 250 gets start + 2, and all 1000 span ten
        // seconds.
        const record picture = make_picture(i, start + i / 100, 1, 20'000);
        if (fs_write_pic(wc, picture) != FS_WRITTEN) std::abort();
        recorded += picture.size();
        kernel::thread_sleep(2);
    }
    fs_close_write(wc);
    // With 1000 pictures of 20'000 bytes, about 20 MB, the limit leaves about 1 MB for everything
    // else that is written.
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
        bench::at_most("search_against_opening", search(store) / open_directly(store), 2);
    }
    {
        // Each store has its own block, so it is gone before the next one is built.
        const filled_store store(102, 40, 2000);
        few = search(store);
    }
    {
        const filled_store store(2554, 40, 2000);
        many = search(store);
        constexpr std::uint32_t later = start + 10'000'000;
        // Both walks are measured before the clock is set back, since that adds a picture to the
        // store for good.
        const double in_order = walk(later);
        const double to_last = walk(0);
        set_clock_back();
        bench::at_most("walk_after_clock_was_set_back", walk(later) / in_order, 5);
        bench::at_most("replay_after_clock_was_set_back", walk(0) / to_last, 2);
    }
    std::printf("a search takes %.0f us in 102 partitions, %.0f us in 2554\n", few * 1e6,
                many * 1e6);
    // The large store has 25 times the partitions, yet a search may take only a fifth longer: one
    // that looked at each partition in turn would exceed this.
    bench::at_most("search_in_many_partitions", many / few, 1.2);
    compare_written_bytes();
    std::fflush(nullptr);
    // This skips destructors and exit handlers, and needn't flush output, hence the fflush before
    // it.
    std::_Exit(0);
}
