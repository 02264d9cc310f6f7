// Devices, mounts and FDISK.
#include "cmd/filecmd/commands.h"

#include "board/eeprom/eeprom.h"
#include "cmd/filecmd/drives.h"
#include "cmd/filecmd/filecmd.h"
#include "drives/setup/setup.h"
#include "fs/disktest/disktest.h"
#include "fs/qos/qos.h"
#include "runtime/format/format.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "store/realms/realms.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

constexpr std::size_t block_size = 512;

// The image store leaves a drive with its mount, and records there again once it is back.
bool free_device(const std::string &device, const std::vector<fs_mount_record> &mounts) {
    const bool is_recorded = std::ranges::any_of(mounts, [](const fs_mount_record &each) {
        return fs_path_is_realm(each.mount_point.c_str());
    });
    if (!unmount_device(device)) return false;
    if (is_recorded) tn_printf("Video recording stopped (Formatting drive)\r\n");
    return true;
}

int format_device(const std::string &device) {
    const std::vector<fs_mount_record> mounts = mounts_on(device);
    const auto config = drv_config_lookup(device);
    if (!config || !free_device(device, mounts) || format_and_mount(device, *config) != 0) {
        tn_printf("Format %s failed\r\n", device.c_str());
        // A write-protected card, for one, still has its volumes.
        for (const fs_mount_record &each : mounts)
            fs_mount(each.device.c_str(), each.mount_point.c_str(), each.type.c_str());
        return -1;
    }
    tn_printf("Format %s succeeded\r\n", device.c_str());
    const std::string application = "/" + std::string(eeprom_boot.appdrive);
    if (std::ranges::any_of(mounts, [&](const fs_mount_record &each) {
            return stricmp(each.mount_point, application) == 0;
        }))
        tn_printf(" You must now reload application, script and access files as required and "
                  "restart the system\r\n");
    return 1;
}

// Null, and the operator knows, when there is no such device.
dte *open_named(const std::string &wanted) {
    const std::string name = find_device(wanted);
    dte *device = name.empty() ? nullptr : fs_device_open(name.c_str());
    if (device == nullptr)
        tn_printf("%s not recognised as device name or mount name\r\n", wanted.c_str());
    return device;
}

} // namespace

void file_list_devices(const file_words &) {
    const auto devices = devices_with_partitions(any_storage);
    if (devices.empty()) {
        tn_printf("No devices available for fdisk\r\n");
        return;
    }
    tn_printf("Device                  Ucount  Partition of              Mounted as\r\n");
    for (const fs_device_record &each : devices)
        tn_printf("%-24s%5u   %-24s  %s\r\n", each.name.c_str(), each.users, each.parent.c_str(),
                  mounted_at(each.name).c_str());
}

void file_format_disk(const file_words &) {
    const std::string device = choose_device(FS_TYPE_DISK);
    if (device.empty() ||
        !confirm_twice("This will delete all programs & data on the disk. Continue? "))
        return;
    format_device(device);
}

int drive_format_by_name(const char *name) {
    const std::string device = find_device(name, FS_TYPE_DISK);
    if (!device.empty()) return format_device(device);
    tn_printf("%s not recognised as device name or mount name\r\n", name);
    return -1;
}

void file_dump_disk(const file_words &words) {
    if (words.size() < 3) {
        tn_printf("Usage: DUMPDISK drive start nblocks\r\n");
        return;
    }
    dte *device = open_named(words[0]);
    if (device == nullptr) return;
    const long long start = std::atoll(words[1].c_str());
    const long long count = std::atoll(words[2].c_str());
    tn_printf("Dump of drive %s, start block %lld, block count %lld\r\n", words[0].c_str(), start,
              count);
    std::array<char, block_size> block{};
    for (long long number = start; number < start + count && !tn_output_lost(); ++number) {
        if (fs_device_read(device, number * static_cast<long long>(block_size), block.size(),
                           block.data()) != static_cast<std::int64_t>(block.size())) {
            tn_printf("Device read fail at block number %lld\r\n", number);
            break;
        }
        tn_printf("Block %lld\r\n", number);
        stream_hex_dump(OS_THREAD_STDOUT_GET(), block.data(), 0, block.size());
    }
    fs_device_close(device);
}

void file_disk_rates(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: DISK_QOS drivename\r\n");
        return;
    }
    dte *device = open_named(words[0]);
    if (device == nullptr) return;
    const std::string name = device->name;
    disk_qos_report report;
    const int status = fs_device_ioctl(device, FS_DEV_QOS, &report);
    fs_device_close(device);
    if (status != 0) {
        tn_printf("No quality-of-service info for device %s, %s\r\n", name.c_str(),
                  os_error_text(-status));
        return;
    }
    const auto show = [](const char *label, std::uint64_t bytes) {
        tn_printf("  %s = %llu kB/sec\r\n", label, static_cast<unsigned long long>(bytes / 1024));
    };
    tn_printf("Quality-of-service info for device %s =>\r\n", name.c_str());
    tn_printf("  Run time = %u secs\r\n", report.seconds);
    tn_printf("  Total read = %llu MB\r\n",
              static_cast<unsigned long long>(report.bytes_read >> 20));
    tn_printf("  Total written = %llu MB\r\n",
              static_cast<unsigned long long>(report.bytes_written >> 20));
    show("Latest read rate", report.read.rate);
    show("Latest write rate", report.written.rate);
    show("Averaged read rate", report.read.smoothed_rate);
    show("Averaged write rate", report.written.smoothed_rate);
    show("Latest estimated read bandwidth", report.read.busy_rate);
    show("Latest estimated write bandwidth", report.written.busy_rate);
    show("Averaged estimated read bandwidth", report.read.smoothed_busy_rate);
    show("Averaged estimated write bandwidth", report.written.smoothed_busy_rate);
    show("Best estimated read bandwidth", report.read.peak_busy_rate);
    show("Best estimated write bandwidth", report.written.peak_busy_rate);
}

void file_test_disks(const file_words &words) {
    const int kind = words.empty() ? -1 : std::atoi(words[0].c_str());
    if (kind == 0) {
        disk_test_stop();
    } else if (kind >= 1 && kind <= 4) {
        disk_test_start(kind);
    } else {
        tn_printf("Usage: DISK_TEST devtype\r\n"
                  "1 = /HDDx, 2 = /MDDx, 3 = /UDDx, 4 = /IDDx, 0 = halt all testing\r\n");
    }
}

void file_mount(const file_words &words) {
    if (words.size() < 3) {
        tn_printf("Usage: MOUNT DEVNAME DIRNAME FSTYPE\r\neg: MOUNT CD0 /MYCD ISO9660\r\n");
        return;
    }
    tn_printf("mount %s %s %s\r\n", words[0].c_str(), words[1].c_str(), words[2].c_str());
    tn_printf("status = %d\r\n", fs_mount(words[0].c_str(), words[1].c_str(), words[2].c_str()));
}

void file_unmount(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: UMOUNT DIRNAME\r\n");
        return;
    }
    tn_printf("umount %s\r\n", words[0].c_str());
    tn_printf("status = %d\r\n", fs_umount(words[0].c_str()));
}

void file_try_quirks(const file_words &words) {
    if (words.empty()) {
        tn_printf("Usage: DEV_QUIRKS devname\r\n");
        return;
    }
    int status = 0;
    const fs_open_device device(fs_device_open(str_upper_copy(words[0]).c_str(), &status));
    if (device == nullptr) {
        tn_printf("Open failed for device %s, errno %d\r\n", words[0].c_str(), -status);
        return;
    }
    fs_device_quirks found;
    status = fs_device_ioctl(device.get(), FS_DEV_QUIRKS, &found);
    tn_printf("Device %s, quirks check status %d, devtype = 0x%X quirks = 0x%X\r\n", device->name,
              -status, found.type, found.quirks);
}
