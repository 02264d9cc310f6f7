// Files on a FAT volume against the same work without one, on an image of 1 GiB. The image lies in
// memory where the host has room for it, so that the figures show the unit and not the host's disk.
#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/imagedisk/imagedisk.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

constexpr std::size_t mebibyte = 1 << 20;
constexpr int file_size = 256; // MiB
constexpr int turns = 7;

// Both paths are set once by main() before any measurement.
std::string folder;
std::string image;

void format() {
    // The first call finds nothing mounted, so this result is ignored. Later calls throw away what
    // the previous measurement left.
    fs_umount("/HDD0");
    if (fs_format("DI0", "FAT", "BENCH") < 0 || fs_mount("DI0", "/HDD0", "FAT") < 0) std::abort();
}

// Stops the whole run, in every build, so that no figure can come from work that failed halfway.
void expect(bool done) {
    if (!done) std::abort();
}

// The best time of each. They take turns, so that all meet the same machine.
template <typename... work> std::array<double, sizeof...(work)> measure(work... works) {
    std::array<double, sizeof...(work)> best;
    // A start of 1e9 seconds is longer than any real run, so the first turn always replaces it.
    best.fill(1e9);
    // In each turn the works run from left to right, with `next` counting along to pick the place
    // of each. So a work may rely on what an earlier one left.
    for (int turn = 0; turn < turns; ++turn) {
        std::size_t next = 0;
        ((best[next] = std::min(best[next], bench::seconds(works)), ++next), ...);
    }
    return best;
}

// ---------------------------------------------------------------- large files

void large_files() {
    std::vector<char> data(mebibyte, 'x');
    const auto plain = [&](auto transfer) {
        const int file = open(image.c_str(), O_RDWR);
        // These transfers bypass the volume and use the image from 600 to 856 MiB. If `file_size`
        // grows, 600 plus its value must stay within the image's 1024 MiB, or the reads come up
        // short and end the run.
        for (int each = 0; each < file_size; ++each)
            expect(transfer(file, data.data(), mebibyte, (600 + each) * std::int64_t{mebibyte}) ==
                   static_cast<ssize_t>(mebibyte));
        fdatasync(file); // as closing a file of the unit's does
        close(file);
    };
    const auto through = [&](int flags, auto transfer) {
        const int file = posix::open("/hdd0/video.par", flags);
        for (int each = 0; each < file_size; ++each)
            expect(transfer(file, data.data(), mebibyte) == static_cast<int>(mebibyte));
        expect(posix::close(file) == 0);
    };
    // Writing through the volume stands before reading, because the first turn has to create the
    // file that is read.
    const auto [plain_write, write, plain_read, read] =
        measure([&] { plain(pwrite); },
                [&] { through(posix::RDWR | posix::CREAT | posix::TRUNC, posix::write); },
                [&] { plain(pread); }, [&] { through(posix::RDONLY, posix::read); });
    std::printf("write %.1f against %.1f ms, read %.1f against %.1f ms\n", write * 1e3,
                plain_write * 1e3, read * 1e3, plain_read * 1e3);
    // Shares of the plain speed: 100 ms plain against 125 ms here gives 0.8, which just passes.
    bench::at_least("fat_write_share", plain_write / write, 0.8);
    bench::at_least("fat_read_share", plain_read / read, 0.7);
}

// ---------------------------------------------------------------- small files

void small_files() {
    constexpr int count = 1000;
    const std::string sources = folder + "/files";
    fs::create_directory(sources);
    const std::string text(2000, 'z');
    std::vector<std::string> names;
    for (int each = 0; each < count; ++each) {
        // FILE1000.TXT to FILE1999.TXT are upper case and fit eight characters plus three, so they
        // need no long names in the directory.
        names.push_back("FILE" + std::to_string(1000 + each) + ".TXT");
        std::ofstream(sources + "/" + names.back()) << text;
    }
    // The commands are joined by a semicolon, so only the result of making the new directory
    // counts, not that of removing the old one.
    const std::string empty = "mdeltree -i " + image + " ::/dir ; mmd -i " + image + " ::/dir";
    const std::string copy = "mcopy -i " + image + " " + sources + "/* ::/dir/";

    double own = 1e9;
    double copied = 1e9;
    for (int turn = 0; turn < turns; ++turn) {
        // A fresh volume in each turn means that the files are created and never overwritten.
        format();
        posix::mkdir("/hdd0/dir");
        own = std::min(own, bench::seconds([&] {
                           for (const std::string &name : names) {
                               const int file = posix::open(("/hdd0/dir/" + name).c_str(),
                                                            posix::WRONLY | posix::CREAT);
                               posix::write(file, text.data(), text.size());
                               expect(posix::close(file) == 0);
                           }
                       }));
        // The tools write to the image directly, so the volume must not be mounted with its own
        // view of the table meanwhile.
        fs_umount("/HDD0");
        expect(std::system(empty.c_str()) == 0);
        // This time includes starting the shell and the tool, and reading the sources from the
        // host.
        copied = std::min(copied, bench::seconds([&] { expect(std::system(copy.c_str()) == 0); }));
    }
    std::printf("create %.1f against %.1f ms\n", own * 1e3, copied * 1e3);
    bench::at_most("fat_create_against_mcopy", own / copied, 1);
}

// ---------------------------------------------------------------- opening

void opening() {
    constexpr int times = 20000;
    const std::string plain_path = folder + "/one/two/few/file.txt";
    fs::create_directories(fs::path(plain_path).parent_path());
    std::ofstream(plain_path) << "text";

    format();
    // Nothing makes the directories beforehand, so opening with CREAT has to create those on the
    // path as well.
    const auto make = [](const std::string &path) {
        expect(posix::close(posix::open(path.c_str(), posix::WRONLY | posix::CREAT)) == 0);
    };
    make("/hdd0/one/two/few/file.txt");
    make("/hdd0/one/two/many/file.txt");
    const auto make_many = [&](int first, int last) {
        for (int each = first; each < last; ++each)
            make("/hdd0/one/two/many/Another file " + std::to_string(each) + ".txt");
    };
    constexpr int tenth = 1000;
    // The names begin alike, and so do the short names that FAT keeps beside long ones. The first
    // 1000 are timed against the last 1000, with 8000 untimed ones between. A search that grew
    // with the number of neighbours would push the ratio over 1.5.
    const double first_ones = bench::seconds([&] { make_many(0, tenth); });
    make_many(tenth, 9 * tenth);
    const double last_ones = bench::seconds([&] { make_many(9 * tenth, 10 * tenth); });
    bench::at_most("fat_create_beside_names_alike", last_ones / first_ones, 1.5);

    const auto open_often = [](const char *path) {
        for (int each = 0; each < times; ++each)
            expect(posix::close(posix::open(path, posix::RDONLY)) == 0);
    };
    const auto [plain, few, many] = measure(
        [&] {
            for (int each = 0; each < times; ++each)
                expect(close(open(plain_path.c_str(), O_RDONLY)) == 0);
        },
        [&] { open_often("/hdd0/one/two/few/file.txt"); },
        [&] { open_often("/hdd0/one/two/many/file.txt"); });
    // Seconds for all 20000 rounds become microseconds for one: 0.1 s gives 5 us.
    std::printf("open %.2f against %.2f us, beside 10000 files %.2f us\n", few / times * 1e6,
                plain / times * 1e6, many / times * 1e6);
    bench::at_most("fat_open_against_linux", few / plain, 8);
    // Both files are equally deep, so the ratio shows what the 10000 neighbours cost.
    bench::at_most("fat_open_beside_10000_files", many / few, 1.1);
}

} // namespace

int main() {
    kernel::start();
    // The main thread gets its kernel record before it uses the file layer.
    kernel::thread_adopt("bench", 21);
    // Log text is dropped, so that printing it doesn't count in the times.
    log_set_direct_output([](const char *, std::size_t) {});
    // Three times the image's size must be free. The suffix matters, since 3 << 30 doesn't fit an
    // int.
    const bool in_memory = fs::exists("/dev/shm") && fs::space("/dev/shm").available > 3ULL << 30;
    std::string name = in_memory ? "/dev/shm/karto-bench-XXXXXX" : "/tmp/karto-bench-XXXXXX";
    // mkdtemp() replaces the X's in place, so `name` has to be a writable string.
    folder = mkdtemp(name.data());
    image = folder + "/disk.img";
    // One byte creates the file, and the resize then stretches it to 1 GiB without writing the
    // rest.
    std::ofstream(image).put(0);
    fs::resize_file(image, 1 << 30);

    // The file layer comes first, then the type "FAT", then the device; format() needs all three.
    fs_init();
    fat_filesys_register();
    if (image_disk_install("DI0", image) < 0) return 1;
    format();
    large_files();
    small_files();
    opening();
    fs::remove_all(folder);
    // The exit below runs no destructors and flushes nothing, so the printed figures have to be
    // written out here.
    std::fflush(nullptr);
    std::_Exit(0);
}
