// Recording against writing a file, beside readers, and after a cut, all on an image file.
#include "fs/testing/fat_disk.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/testing/recording.h"
#include "tests/support/bench.h"

#include <atomic>

namespace {

using namespace testing_store;

constexpr std::size_t picture_size = 20'000;
// More than nine partitions of 10 MiB, so that changing them is part of what is measured.
constexpr int count = 5'000; // 100 MB

// Serves the first start and those after an unmount: the store is configured once, and later calls
// only mount the disk and wait for its partitions.
void begin(testing_fat::disk &disk) {
    if (disk.mount() < 0) std::abort();
    if (!fs_is_initialised() && !configure_store(40, 10 << 20)) std::abort();
    while (fs_domain_partitions(REC_DOMAIN_PRIMARY) == 0) kernel::thread_sleep(1);
}

double record_all(const std::vector<record> &pictures) {
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    const double seconds = bench::seconds([&] {
        for (int i = 0; i < count; ++i)
            if (fs_write_pic(wc, pictures[static_cast<std::size_t>(i) % pictures.size()]) !=
                FS_WRITTEN)
                std::abort();
        // Inside the measured time, because a write returns when the record is copied; without it
        // the bytes still waiting would cost nothing. Closing is left out.
        fs_flush_write(wc);
    });
    fs_close_write(wc);
    return seconds;
}

// The same bytes in a file of the unit, flushed as often as recordings are: every 0.4 s, and three
// times for each partition.
double write_plain(const std::vector<record> &pictures) {
    constexpr const char *path = "/hdd0/plain";
    // Room for 101,000,000 bytes, with 200 to spare for what a record has besides its picture. It
    // is made before the clock runs, so that finding space isn't measured.
    fs_contig_request room{std::uint64_t{count} * (picture_size + 200), 0, 0};
    fs_control(path, FS_VOL_CREATE_CONTIG, &room);
    const int file = posix::open(path, posix::RDWR);
    const double seconds = bench::seconds([&] {
        constexpr std::size_t partition = 10 << 20;
        std::int64_t flushed = kernel::now_ms();
        std::size_t written = 0;
        for (int i = 0; i < count; ++i) {
            const record &each = pictures[static_cast<std::size_t>(i) % pictures.size()];
            if (posix::write(file, each.data(), each.size()) < 0) std::abort();
            written += each.size();
            // Goes on without a flush only while both limits hold. A third of 10 MiB is 3,495,253
            // bytes, reached after about 175 records; a slower disk comes to the 400 ms first.
            // Either flush starts both counts again.
            if (kernel::now_ms() - flushed < 400 && written < partition / 3) continue;
            written = 0;
            posix::fsync(file);
            flushed = kernel::now_ms();
        }
        posix::fsync(file);
    });
    posix::close(file);
    posix::unlink(path);
    return seconds;
}

// ---------------------------------------------------------------- beside readers

std::atomic<bool> is_reading{false};
// Counted up before a reader's task is created and down as its last step, so that record_live can
// wait for 0 and not mistake a task that hasn't begun for one that has ended.
std::atomic<int> readers{0};
std::atomic<int> pictures_read{0};

void read_on(std::intptr_t, void *) {
    fs_read_control *const ctl = fs_open_read();
    record buffer(64 * 1024);
    // Needs something recorded, as held[0] is used unasked; main runs record_all before.
    const auto held = fs_list_partitions(1, ~0U, 1);
    while (is_reading) {
        // Back to the beginning whenever the reading ends, so that the disk stays busy for as long
        // as is_reading is set.
        fs_set_read_pos(ctl, held[0].id.realm, held[0].id.file, 0);
        while (is_reading && fs_read_pic(ctl, buffer, 0, 1) == FS_READ_OK) ++pictures_read;
    }
    fs_close_read(ctl);
    --readers;
}

// Pictures that were recorded of those that cameras bring in two seconds, 200 a second. What isn't
// taken within the time of twenty pictures is lost.
int record_live(const std::vector<record> &pictures, bool beside_readers) {
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    is_reading = beside_readers;
    for (int reader = 0; beside_readers && reader < 4; ++reader) {
        ++readers;
        create_task("reader", read_on, 0, nullptr, 0, 10);
    }
    int recorded = 0;
    const std::int64_t begun = kernel::now_ms();
    for (int i = 0; i < 400; ++i) {
        // Reckoned from the beginning and not from the last picture, so that a delay isn't passed
        // on: picture 100 is due at 500 ms however long the 99th took.
        const std::int64_t due = begun + i * 5;
        const std::int64_t now = kernel::now_ms();
        if (now < due) kernel::thread_sleep(due - now);
        // That picture is dropped if its turn comes after 600 ms. The loop then catches up without
        // sleeping until it is in time again.
        if (now > due + 100) continue;
        recorded +=
            fs_write_pic(wc, pictures[static_cast<std::size_t>(i) % pictures.size()]) == FS_WRITTEN;
    }
    // The readers are told to stop and waited for before the control is closed, so that the next
    // measurement starts without them.
    is_reading = false;
    while (readers != 0) kernel::thread_sleep(1);
    fs_close_write(wc);
    return recorded;
}

// ---------------------------------------------------------------- starting again

double first_record(testing_fat::disk &disk, const record &picture) {
    fs_write_control *wc = nullptr;
    // Covers all that lies between an unmounted disk and a stored picture: mounting, waiting for
    // partitions, opening the writer, writing and flushing.
    const double seconds = bench::seconds([&] {
        begin(disk);
        wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
        if (fs_write_pic(wc, picture) != FS_WRITTEN || fs_flush_write(wc) != 0) std::abort();
    });
    fs_close_write(wc);
    return seconds;
}

void compare_starts(testing_fat::disk &disk, const std::vector<record> &pictures) {
    const std::string cut = disk.path() + ".cut";
    const std::string closed = disk.path() + ".closed";
    constexpr auto over = std::filesystem::copy_options::overwrite_existing;
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    for (int i = 0; i < 400; ++i) fs_write_pic(wc, pictures[static_cast<std::size_t>(i) % 100]);
    fs_flush_write(wc);
    // Copied after the flush but before the close: the image has the records, and its partition is
    // still open, as a power cut leaves it. The second copy follows the close and the unmount.
    std::filesystem::copy_file(disk.path(), cut, over);
    fs_close_write(wc);
    disk.unmount();
    std::filesystem::copy_file(disk.path(), closed, over);
    double after_cut = 1e9;
    double after_stop = 1e9;
    for (int run = 0; run < 5; ++run) {
        for (auto [image, best] : {std::pair(cut, &after_cut), std::pair(closed, &after_stop)}) {
            // Each run begins with a fresh copy, since the one before has recorded into the image
            // and closed its partition.
            std::filesystem::copy_file(image, disk.path(), over);
            *best = std::min(*best, first_record(disk, pictures[0]));
            disk.unmount();
        }
    }
    std::filesystem::remove(cut);
    std::filesystem::remove(closed);
    std::printf("first record %.0f ms after a cut, %.0f ms after a stop\n", after_cut * 1000,
                after_stop * 1000);
    // Only the difference is bounded: what mounting and opening cost in both cases cancels out.
    bench::at_most("record_start_after_cut_ms", (after_cut - after_stop) * 1000,
                   50); // nobody notices
}

} // namespace

int main() {
    log_set_direct_output([](const char *, std::size_t) {});
    kernel::start();
    kernel::thread_adopt("bench", 21);
    timer_init();
    // The pictures bear the times from start to start + 99; the clock is set to match, so that
    // they aren't taken for records from another time.
    set_clock(start);
    std::vector<record> pictures;
    for (std::uint32_t i = 0; i < 100; ++i)
        pictures.push_back(make_picture(i, start + i, 1 + static_cast<int>(i % 4), picture_size));

    testing_fat::disk disk(1 << 30);
    if (disk.format() < 0) std::abort();
    begin(disk);
    // Larger than any run, so that the first one replaces it. The best of five is kept, which
    // leaves out runs that something else disturbed.
    double stored = 1e9;
    double plain = 1e9;
    for (int run = 0; run < 5; ++run) {
        stored = std::min(stored, record_all(pictures));
        plain = std::min(plain, write_plain(pictures));
    }
    std::printf("recording %.0f MB/s, a file %.0f MB/s\n", count * 0.02 / stored,
                count * 0.02 / plain);
    bench::at_most("record_time", stored / plain, 1.1);

    const int alone = record_live(pictures, false);
    const int beside = record_live(pictures, true);
    std::printf("%d pictures recorded alone, %d beside readers of %d\n", alone, beside,
                pictures_read.load());
    // If all 400 are recorded alone, at least 396 must be beside the readers.
    bench::at_least("record_beside_readers", static_cast<double>(beside) / alone, 0.99);

    compare_starts(disk, pictures);
    // std::_Exit neither flushes the output nor runs destructors, so the text is written out and
    // the image removed by hand before.
    std::fflush(nullptr);
    std::filesystem::remove(disk.path());
    std::_Exit(0);
}
