// 10,000 rows inserted into a database of the unit, against the bare library on a file of the host.
#include "alarms/sql/sql.h"

#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/imagedisk/imagedisk.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "tests/support/bench.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include <sqlite3.h>

namespace {

namespace fs = std::filesystem;

// The table is dropped first so that each turn does the same work. One transaction holds all
// inserts; without it each row would be committed by itself, and the commits would outweigh the
// inserts.
std::string rows() {
    std::string text = "drop table if exists t; create table t(id integer, name); begin;";
    for (int i = 0; i < 10'000; ++i)
        text += "insert into t values (" + std::to_string(i) + ", 'a line of some till');";
    return text + "commit;";
}

void expect(bool done) {
    if (!done) std::abort();
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    // Log lines are thrown away, so that printing them doesn't count in the measured time.
    log_set_direct_output([](const char *, std::size_t) {});
    std::string folder = "/tmp/karto-bench-XXXXXX";
    // mkdtemp() writes the final name over the X's in place, so the string itself serves as its
    // buffer and then holds the folder.
    expect(mkdtemp(folder.data()) != nullptr);
    const std::string query = rows();
    constexpr int turns = 10;

    const double bare = bench::best_seconds(turns, [&] {
        sqlite3 *database = nullptr;
        expect(sqlite3_open((folder + "/bare.db").c_str(), &database) == SQLITE_OK);
        expect(sqlite3_exec(database, query.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK);
        sqlite3_close(database);
    });
    sqlite3_shutdown(); // the unit sets it up anew

    const std::string image = folder + "/disk.img";
    // The file has to exist before it can be resized; it then grows to 64 MiB, 67,108,864 bytes,
    // to be formatted as a disk.
    std::ofstream(image).put(0);
    fs::resize_file(image, 64 << 20);
    fs_init();
    fat_filesys_register();
    expect(image_disk_install("DI0", image) >= 0 && fs_format("DI0", "FAT", "BENCH") >= 0 &&
           fs_mount("DI0", "/HDD0", "FAT") >= 0);
    std::strcpy(eeprom_boot.appdrive, "hdd0");
    sqlite_query_init();
    const double own = bench::best_seconds(
        turns, [&] { expect(sqlite_local_query("own.db", query, nullptr, nullptr) == 0); });

    std::printf("10,000 rows in %.1f against %.1f ms\n", own * 1e3, bare * 1e3);
    // The quotient doesn't depend much on the speed of the host: 30 ms against 10 ms gives 3, as
    // do 60 against 20.
    bench::at_most("sql_insert_share", own / bare, 3);
    fs::remove_all(folder);
    // _Exit() neither flushes streams nor runs destructors, so the result has to be written out
    // before it.
    std::fflush(nullptr);
    std::_Exit(0);
}
