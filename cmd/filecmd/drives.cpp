#include "cmd/filecmd/drives.h"

#include "fs/nandram/nandram.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>

namespace {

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

} // namespace

std::string mounted_at(const std::string &device) {
    for (const fs_mount_record &each : fs_get_mount_list(device.c_str())) return each.mount_point;
    return {};
}

std::vector<fs_device_record> devices_with_partitions(std::uint32_t type) {
    std::vector<fs_device_record> all;
    for (const fs_device_record &disk : fs_get_device_list(type, true)) {
        all.push_back(disk);
        std::vector<fs_device_record> children;
        fs_get_child_device_list(disk.name.c_str(), &children);
        all.insert(all.end(), children.begin(), children.end());
    }
    return all;
}

std::string find_device(std::string name, std::uint32_t type) {
    const bool is_device_name = name.find_first_of("\\/:") == std::string::npos;
    if (name.ends_with(':')) name.pop_back();
    std::replace(name.begin(), name.end(), '\\', '/');
    const std::string mount = name.starts_with('/') ? name : "/" + name;
    for (const fs_mount_record &each : fs_get_mount_list()) {
        if (stricmp(each.mount_point, mount) != 0) continue;
        tn_printf("File system %s, using disk device %s\r\n", mount.c_str(), each.device.c_str());
        return each.device;
    }
    if (!is_device_name) return {};
    for (const fs_device_record &each : devices_with_partitions(type))
        if (stricmp(each.name, name) == 0) return each.name;
    return {};
}

std::string choose_device(std::uint32_t type) {
    const auto devices = devices_with_partitions(type);
    if (devices.empty()) {
        tn_printf("No devices available for fdisk\r\n");
        return {};
    }
    tn_printf("Device                   Partition of             Mounted as\r\n%s\r\n",
              std::string(62, '=').c_str());
    for (const fs_device_record &each : devices)
        tn_printf("%-24s %-24s %s\r\n", each.name.c_str(), each.parent.c_str(),
                  mounted_at(each.name).c_str());

    std::array<char, 80> name{};
    if (tn_prompt_line("Select a drive descriptor >> ", name.data(), name.size()) != 0) {
        tn_printf("No drive specified\r\n");
        return {};
    }
    std::string device = find_device(name.data(), type);
    if (device.empty())
        tn_printf("%s not recognised as device name or mount name\r\n", name.data());
    else
        tell_mounts(device, mounts_on(device));
    return device;
}

bool confirm_twice(const char *question) {
    if (!tn_confirm(question)) return false;
    std::array<char, 80> answer{};
    return tn_prompt_line("Abort (A) or Continue(C)? ", answer.data(), answer.size()) == 0 &&
           (answer[0] == 'c' || answer[0] == 'C');
}

std::vector<fs_mount_record> mounts_on(const std::string &device) {
    std::vector<std::string> names{device};
    std::vector<fs_device_record> children;
    fs_get_child_device_list(device.c_str(), &children);
    for (const fs_device_record &each : children) names.push_back(each.name);
    for (const std::string &each : nand_ramdisk_list(device)) names.push_back(each);
    std::vector<fs_mount_record> mounts;
    for (const std::string &each : names)
        for (const fs_mount_record &mount : fs_get_mount_list(each.c_str()))
            mounts.push_back(mount);
    std::reverse(mounts.begin(), mounts.end());
    return mounts;
}

bool unmount_device(const std::string &device) {
    return std::ranges::all_of(mounts_on(device), [](const fs_mount_record &each) {
        return fs_umount(each.mount_point.c_str()) == 0;
    });
}
