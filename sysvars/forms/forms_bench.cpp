// Writing and reloading the form of three thousand variables, and how long others wait meanwhile.
#include "fs/testing/fat_disk.h"
#include "fs/tree/tree.h"
#include "fs/update/update.h"
#include "platform/kernel/kernel.h"
#include "sysvars/forms/files.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <string>

namespace {

// At 32 variables under one hold of the lock, this takes build_master at least 94 holds, between
// which the reader can get in.
constexpr int variables = 3000;
constexpr char path[] = "/SAFE_UPD/HDD0/frm_data/bench.sfm";

// Registers 1000 strings and 2000 pairs of integers. Number 0 is a string, which is the one that
// the reader asks for.
void create_variables() {
    static std::int32_t masks[variables][2];
    for (int i = 0; i < variables; ++i) {
        const std::string name = "bench_setting_" + std::to_string(i);
        if (i % 3 == 0)
            std::snprintf(sv_create_string(SV_SYSTEM, name.c_str(), 32, 0), 32, "text %d", i);
        else
            sv_create_sysvar(name.c_str(), SV_SIGNED | SV_INDEXED, masks[i], 4, 2, nullptr,
                             nullptr);
    }
}

// Shared by the measuring thread and the reader. The first ends the reader's loop; the other two
// are set back before each round.
std::atomic<bool> running{true};
std::atomic<double> longest_wait{0};
std::atomic<int> reads{0};

void read_all_the_time(void *) {
    char text[40];
    while (running) {
        const double wait =
            bench::seconds([&] { sv_sysvar_value("bench_setting_0", text, sizeof text); });
        longest_wait = std::max<double>(longest_wait, wait);
        ++reads;
    }
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    testing_fat::disk drive(64 << 20);
    if (drive.format() < 0 || drive.mount() < 0 || update_fs_register() < 0 ||
        fs_mount("", "/SAFE_UPD", "UPDATE_FS") < 0)
        return 1;
    create_variables();
    kernel::thread *reader = kernel::thread_create("reader", read_all_the_time, nullptr, 0, 20);

    std::vector<forms::kept_line> kept;
    // They start at one second, far above the limits. If the reader never gets past 1000 reads in
    // a round, `wait` stays at 1000 ms and misses its limit of 1 ms.
    double write = 1, reload = 1, wait = 1;
    for (int round = 0; round < 50; ++round) {
        longest_wait = 0;
        reads = 0;
        write = std::min(
            write, bench::seconds([&] { forms::write_file(path, forms::build_master(1, kept)); }));
        // Reads back what the write just before has left there, so the two can't change places.
        reload = std::min(
            reload, bench::seconds([&] { forms::apply(*fs_read_text(path), path, {}, nullptr); }));
        // The machine's other work takes processors away at times: the best round counts, if the
        // reader ran in it.
        if (reads > 1000) wait = std::min<double>(wait, longest_wait);
    }
    running = false;
    kernel::thread_join(reader);
    bench::at_most("form_write_ms", write * 1000, 20);
    bench::at_most("form_reload_ms", reload * 1000, 20);
    bench::at_most("form_longest_wait_of_a_read_ms", wait * 1000, 1);
    // _Exit flushes no streams and runs no destructors, so the results are flushed and the disk's
    // file is removed by hand.
    std::fflush(nullptr);
    drive.unmount();
    std::filesystem::remove(drive.path());
    std::_Exit(0);
}
