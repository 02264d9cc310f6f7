// Damaged discs: whatever lies in the drive, the unit mounts it or refuses it, and lists and reads
// it to an end.
//
// An input changes bytes of a good disc: place and value, three bytes each. The places are those of
// its descriptors and folders.
#include "fs/api/api.h"
#include "fs/iso9660/iso9660.h"
#include "fs/isoimage/isoimage.h"
#include "fs/testing/disc_drive.h"
#include "fs/testing/fat_disk.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <array>
#include <string>

namespace {

// Sector 16, where the descriptor lies. With the twelve sectors of `places`, the changed offsets
// run from 32,768 to 57,343.
constexpr std::size_t first_place = 16 * 2048;
constexpr std::size_t places = 12 * 2048;

// Made at the first call. Later inputs get the same drive, so the changes one of them makes stay
// until the bytes are set back.
testing_disc::drive &the_drive() {
    static testing_disc::drive drive;
    return drive;
}

// Runs once, for the first input: it sets up the kernel and both file systems, burns a small disc
// from a FAT disk and hands back a copy of the image.
std::string make_disc() {
    kernel::start();
    kernel::thread_adopt("fuzz", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    testing_fat::register_fat();
    iso9660_register();
    testing_fat::disk hdd(32 << 20);
    hdd.format();
    hdd.mount();
    the_drive().insert_blank(1 << 20, 16);
    iso_image *const image = iso_image_start("FUZZ", 1024, "/hdd0");
    testing_fat::write_file("/hdd0/a", testing_fat::pattern(5000, 1));
    for (const char *name : {"a", "b/c/long name.text", "b/d"})
        iso_image_add_file(image, "/hdd0/a", name, ISO_KEEP);
    iso_image_burn(image, "CD0:");
    iso_image_end(image);
    return the_drive().bytes;
}

// Walks a folder and reads its files. `budget` is shared by the whole walk and counts entries.
// Together with the depth it brings the walk to an end when a damaged folder leads back to one
// above it.
void read_all(const std::string &folder, int depth, int &budget) {
    fs_dir *const listing = fs_opendir(folder.c_str());
    if (listing == nullptr) return;
    while (const fs_dir_entry *entry = fs_readdir(listing)) {
        if (--budget < 0) break;
        const std::string path = folder + "/" + entry->name;
        // Going into "." or ".." would walk the same folders again. Names on the disc that begin
        // with a dot are passed over too.
        if (entry->name[0] == '.') continue;
        if ((entry->mode & posix::MODE_DIR) != 0) {
            if (depth < 12) read_all(path, depth + 1, budget);
            continue;
        }
        const int file = fs_open(path.c_str(), posix::RDONLY, 0);
        std::array<char, 5000> part{};
        posix::stat_record found;
        fs_fstat(file, &found);
        fs_read(file, part.data(), part.size());
        // Ten bytes before the end, so the second read crosses into the end of the file. In a
        // shorter file the seek is refused and the position stays.
        fs_lseek(file, -10, 2);
        fs_read(file, part.data(), part.size());
        fs_close(file);
    }
    fs_closedir(listing);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const std::string good = make_disc();
    // Starts from the undamaged disc, so that changes of earlier inputs don't add up.
    the_drive().bytes = good;
    ++the_drive().changes;
    // One or two bytes left over at the end are ignored. The bytes 9C 00 41 put 0x41 at place 156
    // of sector 16, the length byte of the root's record.
    for (std::size_t at = 0; at + 3 <= size; at += 3)
        the_drive().bytes[first_place + bytes::load_le16(data + at) % places] =
            static_cast<char>(data[at + 2]);
    int budget = 200;
    if (fs_mount("CD0", "/CD0", "ISO9660") == 0) read_all("/cd0", 0, budget);
    fs_umount("/CD0");
    return 0;
}
