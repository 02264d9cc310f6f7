// A file on the card, through all layers, against the same bytes written straight into its image.
#include "board/sdhost/sdhost.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/posix/posix.h"
#include "runtime/timers/timers.h"
#include "tests/support/bench.h"
#include "tests/support/home.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace {

// One run moves 256 calls of 1 MiB, so calls divided by seconds is MiB/s.
constexpr std::size_t call_size = 1 << 20;
constexpr int calls = 256;
// Source of the writes and target of the reads, for both ways.
std::vector<char> data(call_size, 'x');

struct times {
    // Larger than a run should take, so the first one replaces it.
    double moving = 1e9;  // the calls
    double storing = 1e9; // until the data is on the disk, too
};

// Keeps the best time of the runs so far. The time to store is added to the moving of the same
// run, but each minimum is kept for itself. A call that moves less than it should ends the
// program, since its time would mean nothing.
template <typename Move, typename Store> void measure(times &best, Move move, Store store) {
    const double moving = bench::seconds([&] {
        for (int i = 0; i < calls; ++i)
            if (move(i) != static_cast<std::int64_t>(call_size)) std::abort();
    });
    best.moving = std::min(best.moving, moving);
    best.storing = std::min(best.storing, moving + bench::seconds(store));
}

void run_bare(times &best, const std::string &image, bool is_write) {
    const int file = ::open(image.c_str(), O_RDWR);
    const auto move = [&](int i) {
        // Starts 512 MiB into the image and ends at 768 MiB, inside the card of 1 GiB.
        const off_t place = (512 + i) * static_cast<off_t>(call_size);
        return is_write ? pwrite(file, data.data(), call_size, place)
                        : pread(file, data.data(), call_size, place);
    };
    measure(best, move, [&] { fdatasync(file); });
    ::close(file);
}

// The read needs the file that a write left, so the writing run has to come first.
void run_unit(times &best, bool is_write) {
    constexpr int writing = posix::WRONLY | posix::CREAT | posix::TRUNC;
    const int file = posix::open("/mdd0/video", is_write ? writing : posix::RDONLY);
    const auto move = [&](int) {
        return is_write ? posix::write(file, data.data(), call_size)
                        : posix::read(file, data.data(), call_size);
    };
    // The close counts as storing here, where run_bare has fdatasync.
    measure(best, move, [&] { posix::close(file); });
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    timer_init();
    const test_home home("[drives]\nsd0 = 1G\n");
    fs_init();
    fat_filesys_register();
    sd_host_init();
    // The card isn't there as soon as the host is started, so this tries until the device can be
    // opened, with a sleep after each try.
    for (dte *card = nullptr; card == nullptr; kernel::thread_sleep(50))
        if ((card = fs_device_open("DM0")) != nullptr) fs_device_close(card);
    if (fs_format("DM0", "FAT", "BENCH") != 0 || fs_mount("DM0", "/mdd0", "FAT") != 0) std::abort();

    times unit_write, bare_write, unit_read, bare_read;
    for (int run = 0; run < 8; ++run) { // by turns, since the machine has other work, too
        run_unit(unit_write, true);
        run_bare(bare_write, home.path() + "/sd0.img", true);
        run_unit(unit_read, false);
        run_bare(bare_read, home.path() + "/sd0.img", false);
    }
    std::printf("writing %.0f MiB/s, with the flush at the end %.0f; reading %.0f\n",
                calls / unit_write.moving, calls / unit_write.storing, calls / unit_read.moving);
    // Bare time over unit time: 0.4 s against 0.5 s is 0.8, so the layers may take a quarter
    // longer.
    bench::at_least("card_write_and_flush_share", bare_write.storing / unit_write.storing, 0.8);
    // Reads leave nothing to store, so the time of the calls alone is compared.
    bench::at_least("card_read_share", bare_read.moving / unit_read.moving, 0.7);
    fs_umount("/mdd0");
    std::fflush(nullptr);
    std::filesystem::remove_all(home.path());
    // Ends without running destructors, which is why the output is flushed and the directory
    // removed by hand just before.
    std::_Exit(0);
}
