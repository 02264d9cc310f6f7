// Events on a card's image: how long one takes to be stored, and the newest ones of a full
// database.
#include "alarms/events/database.h"

#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/imagedisk/imagedisk.h"
#include "fs/posix/descriptor.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "tests/support/bench.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

// A filled database has one event per second from here on, so the last of 800,000 lies at start +
// 799'999.
constexpr std::uint32_t start = 1'700'000'000;

void expect(bool done) {
    if (!done) std::abort();
}

// The lock is held from closing the former file to the last event, and the database stays open on
// `path` for whatever is measured next.
void fill(const char *path, std::uint32_t events) {
    const auto database = the_database().lock();
    database->close();
    database->use(path);
    event_ring *const ring = database->open();
    expect(ring != nullptr);
    db_event event;
    event.name = "Front door";
    event.camera = 1;
    event.type = EVENT_ZONE_ALARM;
    for (std::uint32_t i = 0; i < events; ++i) {
        // The last argument is true for every 256th event and for the final one: of 1000 events
        // for i = 255, 511, 767 and 999. A ring that is extending has to finish growing before the
        // next event is added.
        expect(ring->add(event, {start + i, 0}, i % 256 == 255 || i + 1 == events));
        while (ring->headers().is_extending) expect(ring->grow() != event_ring::progress::failed);
    }
}

// With reserving it and filling it in, as alarms do.
void storing() {
    constexpr int times = 200;
    const posix::descriptor file("/hdd0/plain", posix::RDWR | posix::CREAT);
    const std::array<char, 4096> data{};
    // The yardstick is two writes of 4096 bytes, 1 MiB apart and each flushed by itself, so that
    // the limit below is a ratio and not a time that depends on the machine.
    const double plain = bench::best_seconds(5, [&] {
        for (int i = 0; i < times; ++i)
            for (const int place : {0, 1 << 20}) {
                posix::lseek(file.fd(), place, 0);
                expect(posix::write(file.fd(), data.data(), data.size()) == 4096);
                expect(posix::fsync(file.fd()) == 0);
            }
    });
    db_event event;
    event.name = "Front door";
    event.type = EVENT_ZONE_ALARM;
    const double stored = bench::best_seconds(5, [&] {
        for (int i = 0; i < times; ++i) expect(dbase_update_event(dbase_new_event(), event) == 0);
    });
    std::printf("an event %.1f us, two flushed writes %.1f us\n", stored / times * 1e6,
                plain / times * 1e6);
    bench::at_most("event_stored", stored / plain, 3);
}

// Gives the seconds of 20 readings, which is why callers divide by 20. A reading that finds fewer
// than 100 events ends the program.
double newest() {
    return bench::best_seconds(20, [] {
        for (int i = 0; i < 20; ++i)
            expect(dbase_read_events({.from = start + 1, .newest_first = true}, 100).size() == 100);
    });
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    timer_init();
    std::string folder = "/tmp/karto-bench-XXXXXX";
    expect(mkdtemp(folder.data()) != nullptr);
    const std::string image = folder + "/disk.img";
    std::ofstream(image).put(0);
    std::filesystem::resize_file(image, 1 << 30);
    fs_init();
    fat_filesys_register();
    expect(image_disk_install("DI0", image) >= 0);
    expect(fs_format("DI0", "FAT", "BENCH") >= 0 && fs_mount("DI0", "/HDD0", "FAT") >= 0);

    fill("/hdd0/small.dbf", 1000);
    // Measured before storing() adds its events to the same small database.
    const double of_few = newest();
    storing();
    std::printf("800,000 events in %.1f s\n",
                bench::seconds([] { fill("/hdd0/full.dbf", 800'000); }));
    the_database().lock()->close();
    const double opening = bench::seconds([] { the_database().lock()->open(); });
    const double learning = bench::seconds([] { dbase_learn_times(); });
    std::printf("opened in %.1f ms, times learned in %.1f ms\n", opening * 1e3, learning * 1e3);
    const double of_many = newest();
    std::printf("the newest 100: %.1f us of 800,000, %.1f us of 1,000\n", of_many / 20 * 1e6,
                of_few / 20 * 1e6);
    std::printf("those that await an archive: %.2f s\n",
                bench::seconds([] { dbase_find_archive_events(start + 900'000); }));
    // With 800 times the events the newest may take 1.5 times as long, which a search through all
    // of them would exceed by far.
    bench::at_most("event_list_of_800000", of_many / of_few, 1.5);
    std::filesystem::remove_all(folder);
    // std::_Exit runs no destructors and needn't flush the streams, so the results are flushed
    // first.
    std::fflush(nullptr);
    std::_Exit(0);
}
