// Devices, mounts and FDISK.
#include "cmd/filecmd/commands.h"

#include "board/eeprom/eeprom.h"
#include "cmd/terminal/terminal.h"
#include "drives/setup/setup.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/disktest/disktest.h"
#include "fs/qos/qos.h"
#include "runtime/format/format.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include <strings.h>

namespace {

constexpr std::size_t block_size = 512;

std::string mounted_at(const std::string &device) {
    for (const fs_mount_record &each : fs_get_mount_list(device.c_str())) return each.mount_point;
    return {};
}

// Every disk with its partitions below it.
std::vector<fs_device_record> disks_with_partitions() {
    std::vector<fs_device_record> all;
    for (const fs_device_record &disk : fs_get_device_list(FS_TYPE_DISK, true)) {
        all.push_back(disk);
        std::vector<fs_device_record> children;
        fs_get_child_device_list(disk.name.c_str(), &children);
        all.insert(all.end(), children.begin(), children.end());
    }
    return all;
}

bool same_name(const std::string &a, const std::string &b) {
    return strcasecmp(a.c_str(), b.c_str()) == 0;
}

// The device that an operator means by "/hdd0", "hdd0:" or "DH0"; empty when there is none.
std::string find_device(std::string name) {
    const bool is_device_name = name.find_first_of("\\/:") == std::string::npos;
    if (name.ends_with(':')) name.pop_back();
    std::replace(name.begin(), name.end(), '\\', '/');
    const std::string mount = name.starts_with('/') ? name : "/" + name;
    for (const fs_mount_record &each : fs_get_mount_list()) {
        if (!same_name(each.mount_point, mount)) continue;
        tn_printf("File system %s, using disk device %s\r\n", mount.c_str(), each.device.c_str());
        return each.device;
    }
    if (!is_device_name) return {};
    for (const fs_device_record &each : disks_with_partitions())
        if (same_name(each.name, name)) return each.name;
    return {};
}

// What is mounted from the device or lies on it, deepest first.
std::vector<fs_mount_record> mounts_on(const std::string &device) {
    std::vector<std::string> names{device};
    std::vector<fs_device_record> children;
    fs_get_child_device_list(device.c_str(), &children);
    for (const fs_device_record &each : children) names.push_back(each.name);
    std::vector<fs_mount_record> mounts;
    for (const std::string &each : names)
        for (const fs_mount_record &mount : fs_get_mount_list(each.c_str()))
            mounts.push_back(mount);
    std::reverse(mounts.begin(), mounts.end());
    return mounts;
}

void tell_mounts(const std::string &device, const std::vector<fs_mount_record> &mounts) {
    if (mounts.empty()) {
        tn_printf("Device %s contains no mounted file system\r\n", device.c_str());
    } else if (mounts.size() == 1) {
        tn_printf("Device %s contains mounted file system %s\r\n", device.c_str(),
                  mounts[0].mount_point.c_str());
    } else {
        tn_printf("Device %s contains mounted file systems\r\n", device.c_str());
        for (const fs_mount_record &each : mounts)
            tn_printf("    %s (device %s)\r\n", each.mount_point.c_str(), each.device.c_str());
    }
}

bool confirm_twice() {
    if (!tn_confirm("This will delete all programs & data on the disk. Continue? ")) return false;
    std::array<char, 80> answer{};
    return tn_prompt_line("Abort (A) or Continue(C)? ", answer.data(), answer.size()) == 0 &&
           (answer[0] == 'c' || answer[0] == 'C');
}

bool format_device(const std::string &device) {
    const drv_config *config = drv_config_lookup(device.c_str());
    if (config == nullptr) return false;
    for (const fs_mount_record &each : mounts_on(device))
        if (fs_umount(each.mount_point.c_str()) != 0) return false;
    return format_and_mount(device, *config) == 0;
}

} // namespace

void file_list_devices(const file_words &) {
    const auto devices = disks_with_partitions();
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
    const auto devices = disks_with_partitions();
    if (devices.empty()) {
        tn_printf("No devices available for fdisk\r\n");
        return;
    }
    tn_printf("Device                   Partition of             Mounted as\r\n%s\r\n",
              std::string(62, '=').c_str());
    for (const fs_device_record &each : devices)
        tn_printf("%-24s %-24s %s\r\n", each.name.c_str(), each.parent.c_str(),
                  mounted_at(each.name).c_str());

    std::array<char, 80> name{};
    if (tn_prompt_line("Select a drive descriptor >> ", name.data(), name.size()) != 0) {
        tn_printf("No drive specified\r\n");
        return;
    }
    const std::string device = find_device(name.data());
    if (device.empty()) {
        tn_printf("%s not recognised as device name or mount name\r\n", name.data());
        return;
    }
    const std::vector<fs_mount_record> mounts = mounts_on(device);
    tell_mounts(device, mounts);
    if (!confirm_twice()) return;
    if (!format_device(device)) {
        tn_printf("Format %s failed\r\n", device.c_str());
        return;
    }
    tn_printf("Format %s succeeded\r\n", device.c_str());
    const std::string application = "/" + std::string(eeprom_boot.appdrive);
    if (std::any_of(mounts.begin(), mounts.end(), [&](const fs_mount_record &each) {
            return same_name(each.mount_point, application);
        }))
        tn_printf(" You must now reload application, script and access files as required and "
                  "restart the system\r\n");
}

void file_dump_disk(const file_words &words) {
    if (words.size() < 3) {
        tn_printf("Usage: DUMPDISK drive start nblocks\r\n");
        return;
    }
    const std::string name = find_device(words[0]);
    dte *device = name.empty() ? nullptr : fs_device_open(name.c_str());
    if (device == nullptr) {
        tn_printf("%s not recognised as device name or mount name\r\n", words[0].c_str());
        return;
    }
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
    const std::string name = find_device(words[0]);
    dte *device = name.empty() ? nullptr : fs_device_open(name.c_str());
    if (device == nullptr) {
        tn_printf("%s not recognised as device name or mount name\r\n", words[0].c_str());
        return;
    }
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
