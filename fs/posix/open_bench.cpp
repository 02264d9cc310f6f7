// Opening a file four directories deep, against the C library on the host's own file system.
#include "fs/posix/posix.h"

#include "fs/testing/fat_disk.h"
#include "runtime/logger/logger.h"
#include "tests/support/bench.h"

#include <filesystem>
#include <fstream>
#include <string>

#include <fcntl.h>

namespace {

constexpr int opens = 2'000;

template <typename open_type, typename close_type>
double microseconds(open_type open_file, close_type close_file) {
    const double all = bench::best_seconds(100, [&] {
        for (int i = 0; i < opens; ++i) close_file(open_file());
    });
    // 0.004 seconds for 2,000 opens give 2 microseconds each.
    return all / opens * 1e6;
}

double of_unit() {
    return microseconds([] { return posix::open("/hdd0/one/two/three/file.txt", posix::RDONLY); },
                        [](int file) { posix::close(file); });
}

double measure_c_library() {
    const auto folder = std::filesystem::temp_directory_path() / "karto-bench";
    std::filesystem::create_directories(folder / "one/two/three");
    const std::string name = folder / "one/two/three/file.txt";
    // The temporary stream closes at the end of this statement, so the text is in the file before
    // the timing starts.
    std::ofstream(name) << "text";
    const double time = microseconds([&] { return ::open(name.c_str(), O_RDONLY); },
                                     [](int file) { ::close(file); });
    std::filesystem::remove_all(folder);
    return time;
}

void compare(double c_library) {
    testing_fat::disk disk(std::uint64_t{1} << 30);
    disk.format();
    disk.mount();
    const auto create = [](const std::string &name) {
        posix::close(posix::open(name.c_str(), posix::RDWR | posix::CREAT));
    };
    create("/hdd0/one/two/three/file.txt");
    const double few = of_unit();
    // 100 folders get 100 files each. The timed path stays the same, so the second measurement
    // shows what a fuller disk costs it.
    for (int i = 0; i < 10'000; ++i)
        create("/hdd0/many/" + std::to_string(i / 100) + "/file " + std::to_string(i));
    const double many = of_unit();
    std::printf("C library %.2f us, unit %.2f us, with 10,000 files %.2f us\n", c_library, few,
                many);
    // Both limits are ratios, so the speed of the host largely cancels out: with 1 us for the C
    // library, the unit may take 8.
    bench::at_most("open_and_close_against_c_library", few / c_library, 8);
    bench::at_most("open_and_close_with_10000_files", many / few, 1.1);
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    // The argument is worked out first, so the C library is timed before the test disk exists.
    compare(measure_c_library());
    // _Exit need not flush streams and runs no destructors of static objects, so the printed line
    // has to be written out first.
    std::fflush(nullptr);
    std::_Exit(0);
}
