// Damaged volumes: whatever stands on a card, the unit mounts it or refuses it, reads, writes and
// checks it, and neither crashes nor hangs nor leaves the card.
//
// An input chooses a volume and changes bytes on it: sector, place and value, five bytes each.
#include "fs/api/api.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <memory>
#include <string>

namespace {

using namespace testing_fat;

void fill() {
    fs_mkdir("/hdd0/DIR", 0);
    fs_mkdir("/hdd0/DIR/Inner directory", 0);
    for (const char *name :
         {"/hdd0/A", "/hdd0/DIR/A longer name.text", "/hdd0/DIR/Inner directory/B"})
        write_file(name, pattern(2000, 1));
}

cut_disk &volume(unsigned which) {
    static std::array<std::unique_ptr<cut_disk>, 3> volumes;
    constexpr std::array<std::uint64_t, 3> sizes{256 << 10, 4 << 20, 36 << 20};
    auto &disk = volumes[which];
    if (disk == nullptr) {
        disk = std::make_unique<cut_disk>(sizes[which]);
        fs_format("DC0", "FAT", "FUZZ");
        fs_mount("DC0", "/HDD0", "FAT");
        fill();
        fs_umount("/HDD0");
    } else {
        disk->plug_in();
    }
    return *disk;
}

// Follows every name, as a program would that copies the card.
void read_all(const std::string &directory, int depth) {
    fs_dir *const listing = fs_opendir(directory.c_str());
    if (listing == nullptr) return;
    for (int count = 0; count < 50; ++count) {
        const fs_dir_entry *const entry = fs_readdir(listing);
        if (entry == nullptr) break;
        const std::string path = directory + "/" + entry->name;
        if (entry->name[0] == '.') continue;
        if ((entry->mode & posix::MODE_DIR) != 0) {
            if (depth < 4) read_all(path, depth + 1);
        } else {
            const int file = fs_open(path.c_str(), posix::RDONLY, 0);
            std::array<char, 3000> part{};
            fs_read(file, part.data(), part.size());
            fs_lseek(file, -10, 2);
            fs_read(file, part.data(), part.size());
            fs_close(file);
        }
    }
    fs_closedir(listing);
}

void use() {
    if (fs_mount("DC0", "/HDD0", "FAT") < 0) return;
    read_all("/hdd0", 0);
    write_file("/hdd0/dir/new.txt", pattern(3000, 2));
    write_file("/hdd0/a", pattern(1000, 3), posix::APPEND);
    fs_rename("/hdd0/a", "/hdd0/dir/Inner directory/Moved");
    fs_unlink("/hdd0/dir/A longer name.text");
    std::uint64_t free = 0;
    fs_control("/hdd0", FS_VOL_FREE_BYTES, &free);
    fs_umount("/HDD0");
}

void start() {
    kernel::start();
    kernel::thread_adopt("fuzz", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    register_fat();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const bool started = (start(), true);
    static_cast<void>(started);
    if (size == 0) return 0;
    // The small one is quick, and most of the code is the same for all.
    const unsigned choice = data[0] % 16;
    cut_disk &disk = volume(choice == 15 ? 2 : choice > 11 ? 1 : 0);
    disk.attempt([&] {
        const std::size_t used = std::min<std::size_t>(disk.sectors(), 1200);
        for (std::size_t at = 1; at + 5 <= size; at += 5)
            disk.damage(bytes::load_le16(data + at) % used)[bytes::load_le16(data + at + 2) % 512] =
                data[at + 4];
        use();
        init_checkdisk("DC0", nullptr);
        use();
    });
    disk.unplug();
    return 0;
}
