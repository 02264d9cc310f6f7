// A disc that is burnt and verified, against its bytes written into a plain file and read again.
#include "drives/scsi/scsi.h"
#include "fs/cdrw/cdrw.h"
#include "fs/devices/devices.h"
#include "fs/iso9660/iso9660.h"
#include "fs/isoimage/isoimage.h"
#include "fs/testing/fat_disk.h"
#include "runtime/timers/timers.h"
#include "tests/support/bench.h"
#include "tests/support/home.h"
#include "usb/storage/storage.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace {

// 104,857,600 bytes, which are exactly 1,600 parts of 64 KiB.
constexpr std::size_t size = 100 << 20;
constexpr std::size_t part_size = 64 * 1024;

void write_and_read(const std::string &path) {
    std::vector<char> part(part_size, 'x');
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
    for (std::size_t done = 0; done < size; done += part_size)
        if (::write(file, part.data(), part_size) < 0) std::abort();
    // Without the sync the time would leave out bytes that still wait in memory, while a burn has
    // to bring them to the disc. The seek is needed because the writing left the offset at the
    // end.
    fdatasync(file);
    lseek(file, 0, SEEK_SET);
    while (::read(file, part.data(), part_size) > 0) {
    }
    ::close(file);
}

// Unlike assert this stays in each kind of build, so work may be done in its argument.
void check(bool is_good) {
    if (!is_good) std::abort();
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    timer_init();
    const test_home home("[drives]\ncd0 = 700M\n");
    testing_fat::register_fat();
    iso9660_register();
    testing_fat::disk hdd(256 << 20);
    check(hdd.format() == 0 && hdd.mount() == 0);
    testing_fat::write_file("/hdd0/video", testing_fat::pattern(size, 1));
    usb_storage_start();
    dte *writer = nullptr;
    // The drive turns up some time after the USB start, so it is asked for until it opens. There
    // is no limit to the wait.
    for (; writer == nullptr; kernel::thread_sleep(50)) writer = cdrw_open("CD0:");

    double burnt = 1e9, plain = 1e9;
    // The best of five runs counts for both sides, which keeps a single slow run out of the
    // result.
    for (int run = 0; run < 5; ++run) { // by turns, since the machine has other work, too
        iso_image *const image = iso_image_start("BENCH", 200'000, "/hdd0");
        check(iso_image_add_file(image, "/hdd0/video", "video", ISO_KEEP) == ISO_OK);
        burnt = std::min(burnt, bench::seconds([&] {
                             check(iso_image_burn(image, "CD0:") == ISO_OK);
                             check(iso_image_verify(image, "CD0:") == ISO_OK);
                         }));
        iso_image_end(image);
        // A burn needs a blank disc, so it is erased for the next run, outside the measured time.
        check(cdrw_erase(writer) == CD_OK);
        plain = std::min(plain, bench::seconds([&] { write_and_read(home.path() + "/plain"); }));
    }
    std::printf("100 MiB burnt and verified in %.3f s, a plain file in %.3f s\n", burnt, plain);
    // A ratio depends less on the machine than seconds do: 0.6 s against 0.5 s gives 1.2.
    bench::at_most("disc_burnt_and_verified", burnt / plain, 1.5);
    cdrw_close(writer);
    // _Exit neither flushes streams nor runs destructors, so the output and the home folder are
    // seen to by hand.
    std::fflush(nullptr);
    std::filesystem::remove_all(home.path());
    std::_Exit(0);
}
