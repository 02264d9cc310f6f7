// Devices of managed NAND: NFDISK and NFLUSH; and the drivers' own diagnostics.
#include "cmd/filecmd/commands.h"

#include "cmd/filecmd/drives.h"
#include "drives/setup/setup.h"
#include "fs/partitions/partitions.h"
#include "fs/posix/posix.h"
#include "runtime/terminal/terminal.h"

#include <array>
#include <cstdlib>

namespace {

constexpr std::int64_t mib = 1024 * 1024;
constexpr const char *question = "This will delete all programs & data on the device. Continue? ";

// 0 with a message when the device can't be had or is too small. `media` describes the device.
int usable_mib(const std::string &name, fs_media_info &media) {
    // Takes the error from the opening or, when that went well, from the ioctl; both are negative
    // codes, turned round for the text.
    int status = 0;
    const fs_open_device device(fs_device_open(name.c_str(), &status));
    if (device != nullptr) status = fs_device_ioctl(device.get(), FS_DEV_MEDIA, &media);
    // The block size is the divisor below, so a device that reports 0 must leave here.
    if (status < 0 || media.block_size == 0) {
        tn_printf("Unable to open device %s, %s\r\n", name.c_str(), os_error_text(-status));
        return 0;
    }
    // The partition table has the first and the last block, and everything is kept twice.
    const auto blocks = static_cast<std::int64_t>(media.capacity / media.block_size);
    // 64 MiB in blocks of 4096 bytes are 16384 blocks; (16384 - 2) / 2 leaves 8191, just short of
    // 32 MiB, so the result is 31.
    const std::int64_t usable = (blocks - 2) / 2 * media.block_size / mib;
    // Each of the two disks needs at least 1 MB.
    if (usable >= 2) return static_cast<int>(usable);
    tn_printf("Device %s capacity %llu bytes (%lld blocks) too small for partitioning\r\n",
              name.c_str(), static_cast<unsigned long long>(media.capacity),
              static_cast<long long>(blocks));
    return 0;
}

// Rounds the RAM disk's data up to whole blocks, then doubles it. For 10 MB in blocks of 4096
// bytes that is 2560 data blocks, 2 * 2560 + 2 = 5122 blocks in all and a size of 20979712 bytes.
partition_info plan(const std::string &device, int ram_mib, std::int64_t block_size) {
    partition_entry ram;
    const std::int64_t data_blocks = (ram_mib * mib + block_size - 1) / block_size;
    ram.size = (2 * data_blocks + 2) * block_size; // each copy has a block that describes it
    ram.type = PART_FAT32;
    ram.name = "RAMDISK_" + device;
    partition_entry rom;
    rom.size = -1;
    rom.type = PART_LINUX;
    rom.name = "ROMDISK_" + device;
    partition_info table;
    table.table = partition_table::gpt;
    table.entries = {ram, rom};
    return table;
}

// Works in a fixed order: unmount, write the table, read it back, format. A failure in one of the
// first three steps ends the work, as each later step relies on them.
void partition(const std::string &device, const partition_info &table) {
    if (!unmount_device(device)) {
        tn_printf("Format %s failed\r\n", device.c_str());
        return;
    }
    int status = make_partitions(device.c_str(), table);
    if (status < 0) {
        tn_printf("Failed to create partition table on device %s, %s\r\n", device.c_str(),
                  os_error_text(-status));
        return;
    }
    // The plan holds no device names for the new partitions. The table read back has them, and the
    // lookup and the formatting below go by those names.
    partition_info made;
    status = load_partitions(device.c_str(), &made);
    if (status < 0) {
        tn_printf("Unable to load partition table on device %s, %s\n", device.c_str(),
                  os_error_text(-status));
        return;
    }
    for (const partition_entry &each : made.entries) {
        const auto config = drv_config_lookup(each.device);
        // A partition without a configuration is left unformatted, without a message.
        if (!config) continue;
        status = format_and_mount(each.device, *config);
        tn_printf("Format %s %s\r\n", each.device.c_str(), status == 0 ? "succeeded" : "failed");
    }
}

} // namespace

// Nothing on the device changes before partition() is called. The operator confirms twice before
// the sizes are asked for and twice again when both are known, and can still leave at any
// question.
void file_partition_nand(const file_words &) {
    const std::string device = choose_device(FS_TYPE_NAND);
    if (device.empty() || !confirm_twice(question)) return;
    fs_media_info media;
    const int usable = usable_mib(device, media);
    if (usable == 0) return;
    tn_printf("Device %s will be split into RAMDISK and ROMDISK partitions\r\n"
              "Effective available capacity (after data mirroring) is %d MB\r\n",
              device.c_str(), usable);
    std::array<char, 80> answer{};
    int ram = 0;
    // Accepts 1 to usable - 1, so that the ROM disk keeps at least 1 MB: with 31 MB usable, 1 to
    // 30. Text that isn't a number reads as 0 and brings the question again.
    while (ram < 1 || ram >= usable) {
        if (tn_prompt_line("How many MB for RAMDISK (minimum 1 MB) ? ", answer.data(),
                           answer.size()) != 0)
            return;
        ram = std::atoi(answer.data());
    }
    tn_printf("RAMDISK will be %d MB, ROMDISK will be %d MB\r\n", ram, usable - ram);
    if (confirm_twice(question)) partition(device, plan(device, ram, media.block_size));
}

void file_flush_nand(const file_words &) {
    const auto disks = fs_get_device_list(FS_TYPE_NAND_RAM_DISK, true);
    if (disks.empty()) tn_printf("No NAND RAM drives\r\n");
    // Must come before the loop: changes still held by the file systems have to reach the RAM
    // disks first, or the flush to flash would miss them.
    posix::sync_all();
    for (const fs_device_record &each : disks) {
        tn_printf("Flushing cached data for drive %s\r\n", each.name.c_str());
        int status = 0;
        const fs_open_device disk(fs_device_open(each.name.c_str(), &status));
        if (disk != nullptr) status = fs_device_ioctl(disk.get(), FS_DEV_SYNC);
        // Covers a disk that couldn't be opened as well as a failed flush; the other disks still
        // get their turn.
        if (status < 0)
            tn_printf("Cache flush immediate failed => %s\r\n", os_error_text(-status));
        else
            tn_printf("Data flushed successfully for device %s\r\n", each.name.c_str());
    }
}

void file_diagnose(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: FS_DIAG path testnum\r\n");
        return;
    }
    const char *number = words.size() > 1 ? words[1].c_str() : "0";
    char *end = nullptr;
    const long test = std::strtol(number, &end, 10);
    // `end` must stand at the end of the word, so "3x" is refused and not taken as 3. Without a
    // second word the test is 0, which is allowed.
    if (*end != '\0' || test < 0) {
        tn_printf("Invalid test number %s, must be a positive integer\r\n", number);
        return;
    }
    const std::string name = find_device(words[0]);
    // An unknown name and a device that can't be opened both end as null and share one message.
    const fs_open_device device(name.empty() ? nullptr : fs_device_open(name.c_str()));
    if (device == nullptr) {
        tn_printf("%s not recognised as device name or mount name\r\n", words[0].c_str());
        return;
    }
    // The driver gets the caller's output stream, so that its report can go to the console that
    // asked.
    fs_diagnosis diagnosis{static_cast<int>(test), OS_THREAD_STDOUT_GET()};
    const int status = fs_device_ioctl(device.get(), FS_DEV_DIAGNOSE, &diagnosis);
    // Indexed by the result that the driver fills in, so the order must match the driver's values,
    // 0 to 2. It is read only when the ioctl succeeded; otherwise the error's text takes its
    // place.
    constexpr std::array results{"GOOD", "WARNING", "FAULT"};
    tn_printf("Diagnostic => %s\r\n", status == 0
                                          ? results[static_cast<std::size_t>(diagnosis.result)]
                                          : os_error_text(-status));
}
