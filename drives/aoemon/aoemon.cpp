// What commands and pages ask: on their own threads, or by asking "AOE_MON".
#include "drives/aoemon/aoemon.h"

#include "drives/aoe/aoe.h"
#include "drives/aoemon/monitor.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"

#include <algorithm>

// ---------------------------------------------------------------- what there is

std::vector<std::string> aoe_disk_names() {
    std::vector<std::string> names;
    for (const fs_device_record &each : fs_get_device_list(FS_TYPE_DISK | aoe_attachment, true))
        names.push_back(each.name);
    return names;
}

aoe_disk aoe_look_at(const std::string &name) {
    aoe_disk found;
    found.name = name;
    const fs_open_device device(fs_device_open(name.c_str(), &found.status));
    if (device == nullptr) return found;
    fs_media_info media;
    found.status = fs_device_ioctl(device.get(), FS_DEV_READY);
    if (found.status == 0) found.status = fs_device_ioctl(device.get(), FS_DEV_MEDIA, &media);
    if (found.status < 0) return found;
    found.has_medium = (media.flags & FS_MEDIA_PRESENT) != 0;
    found.capacity = media.capacity;
    aoe_text text;
    if (!found.has_medium || aoe_read_text(name, &text) < 0) return found;
    found.ownership = aoe_decode(text.text);
    found.text = std::move(text.text);
    return found;
}

static int count_partitions(const aoe_disk &disk, bool (aoe_owner::*is_counted)() const) {
    if (!disk.ownership) return 0;
    const auto &owners = disk.ownership->owners;
    return static_cast<int>(
        std::count_if(owners.begin(), owners.begin() + disk.ownership->partitions(),
                      [=](const aoe_owner &owner) { return (owner.*is_counted)(); }));
}
int aoe_disk::own_partitions() const {
    return count_partitions(*this, &aoe_owner::is_this_unit);
}
int aoe_disk::free_partitions() const {
    return count_partitions(*this, &aoe_owner::is_free);
}

std::string aoe_drive::name() const {
    return "DE" + std::to_string(number);
}

int aoe_drive_number(const std::string &name) {
    const std::string digits = name.size() > 2 ? name.substr(2) : "";
    if (strnicmp(name, "DE", 2) != 0 || digits.empty() || digits.size() > 2 ||
        !str_is_digits(digits) || (digits.size() > 1 && digits[0] == '0'))
        return -1;
    const int number = std::stoi(digits);
    return number < aoe_most_drives ? number : -1;
}

static std::string state_of(const std::string &name, const aoe_logical_drive &drive) {
    if (drive.is(AOE_STOLEN)) return "ownership stolen";
    if (drive.is(AOE_NO_PARTITION)) return "not found on phys dev";
    if (!drive.is(AOE_PRESENT)) return "not present on network";
    const auto mounts = fs_get_mount_list(name.c_str());
    if (!mounts.empty()) return "mounted => " + str_lower_copy(mounts.front().mount_point);
    return drive.is(AOE_LOADED) ? "present, format invalid" : "partition not loaded";
}

std::vector<aoe_drive> aoe_drives() {
    std::vector<aoe_drive> found;
    for (int i = 0; i < aoe_most_drives; ++i) {
        const aoe_logical_drive drive = aoe_drive_at(i);
        if (!drive.is(AOE_DEFINED)) continue;
        aoe_drive &each = found.emplace_back();
        each.number = i;
        each.device = drive.where.device();
        each.partition = drive.partition;
        each.state = state_of(each.name(), drive);
        if (!drive.is(AOE_LOADED)) continue;
        int status = 0;
        const fs_open_device device(fs_device_open(each.name().c_str(), &status));
        fs_media_info media;
        if (device != nullptr) status = fs_device_ioctl(device.get(), FS_DEV_MEDIA, &media);
        each.status = status;
        each.has_medium = (media.flags & FS_MEDIA_PRESENT) != 0;
        each.capacity = media.capacity;
    }
    return found;
}

std::string aoe_error_text(int status) {
    switch (-status) {
    case OS_EIO: return "i/o error";
    case OS_EAGAIN: return "retry allowed";
    case OS_ENOMEM: return "out of memory";
    case OS_ENODEV: return "device not found";
    case OS_EINVAL: return "invalid parameter";
    case OS_ENFILE: return "no free logical drive";
    case OS_EEXIST: return "logical drive in use";
    case OS_EBADFORMAT: return "no partitions for video storage";
    case OS_EACCES: return "partition not free";
    default: return os_error_text(-status);
    }
}

// ---------------------------------------------------------------- changes

// Whoever loses a partition may still write to it for a while. Until then nobody can claim it: only
// the second time the change is made whole.
static int change_for_all(const std::function<int()> &change) {
    const int status = aoe_ask(change);
    if (status <= 0) return status;
    OS_SLEEP(aoe_ms_until_others_know / os_ms_per_tick());
    return aoe_ask(change);
}

int aoe_claim(const std::string &device, int partition, int drive, bool force) {
    const int number = aoe_ask([=] { return aoe_do_claim(device, partition, drive, force); });
    if (number < 0 || aoe_drive_at(number).is(AOE_LOADED)) return number;
    const std::int64_t left = aoe_drive_at(number).load_from - kernel::now_ms();
    if (left <= 0) return number;
    OS_SLEEP(left / os_ms_per_tick() + 1);
    return aoe_ask([number] { return number; }); // it is mounted by now
}

int aoe_release(int drive, bool force) {
    return aoe_ask([=] { return aoe_do_release(drive, force); });
}

// One at a time formats; "AOE_MON" doesn't wait for that.
static os_mutex formatting("AOE_FORMAT");

int aoe_format(int drive) {
    const os_mutex_guard alone(formatting);
    if (const int status = aoe_ask([=] { return aoe_begin_format(drive); }); status < 0)
        return status;
    const std::string name = "DE" + std::to_string(drive);
    const int formatted = fs_format(name.c_str(), "FAT", name.c_str());
    const int mounted = aoe_ask([=] { return aoe_end_format(drive); });
    return formatted < 0 ? formatted : mounted;
}

int aoe_fdisk(const std::string &device, int partitions) {
    if (partitions < 0 || partitions > aoe_most_partitions) return -OS_EINVAL;
    const os_mutex_guard alone(formatting);
    const bool has_copy = aoe_wants_copy(device);
    const int status = change_for_all([=] { return aoe_begin_fdisk(device); });
    if (status < 0) return status;
    const int made = aoe_divide(device, partitions);
    return made < 0 ? made : aoe_ask([=] { return aoe_end_fdisk(device, made, has_copy); });
}

int aoe_init_config(const std::string &device) {
    return change_for_all([=] { return aoe_do_init_config(device, false); });
}

int aoe_clear_partition(const std::string &device, int partition) {
    return change_for_all([=] { return aoe_do_clear_partition(device, partition); });
}
