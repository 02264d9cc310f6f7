// Partitioning, formatting and mounting.
#include "drives/setup/plan.h"
#include "drives/setup/setup.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "drives/alloc/alloc.h"
#include "fs/api/api.h"
#include "fs/devices/devices.h"
#include "fs/partitions/partitions.h"
#include "fs/paths/paths.h"
#include "fs/quirks/quirks.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cctype>
#include <utility>
#include <vector>

namespace {

constexpr std::int64_t mib = 1024 * 1024;
// An MBR counts sectors in 32 bits, which ends at 2 TiB with sectors of 512 bytes; larger disks
// get a GPT in the automatic and system plans.
constexpr std::int64_t largest_partition = 0x1FFFFFF0000; // 2 TiB less 64 KiB
constexpr std::uint64_t smallest_medium = 4096;
constexpr std::int64_t system_part = 128 * mib;

os_guarded<std::vector<void (*)()>> &application_drive_hooks() {
    static os_guarded<std::vector<void (*)()>> hooks("APP_DRIVE");
    return hooks;
}

bool is_partition_name(const std::string &device) {
    return !device.empty() && std::isalpha(static_cast<unsigned char>(device.back())) != 0;
}

// Tells whether there is a medium large enough to format, and fills in `media`. The device is
// closed before the checks, so none of the ways out leaves it open.
int read_media(const char *caller, const std::string &device, fs_media_info *media) {
    int status = 0;
    dte *open = fs_device_open(device.c_str(), &status);
    if (open == nullptr) {
        log_printf(LOG_DEBUG, "DRIVES: %s, unable to open device %s, %s\n", caller, device.c_str(),
                   os_error_text(-status));
        return status;
    }
    status = fs_device_ioctl(open, FS_DEV_MEDIA, media);
    fs_device_close(open);
    if (status != 0) return status;
    if ((media->flags & FS_MEDIA_PRESENT) == 0) {
        log_printf(LOG_DEBUG, "DRIVES: %s, device %s, no media loaded\n", caller, device.c_str());
        return -OS_ENOMEDIUM;
    }
    if (media->capacity >= smallest_medium) return 0;
    log_printf(LOG_DEBUG, "DRIVES: %s, device %s, media capacity (%llu bytes) insufficient \n",
               caller, device.c_str(), static_cast<unsigned long long>(media->capacity));
    return -OS_ENOSPC;
}

void add(partition_info &plan, const std::string &name, std::int64_t size) {
    partition_entry entry;
    entry.size = size;
    entry.type = PART_FAT32;
    entry.bootable = plan.entries.empty();
    entry.name = name;
    plan.entries.push_back(entry);
}

partition_info equal_partitions(const std::string &device, std::int64_t capacity, int count,
                                partition_table table) {
    partition_info plan;
    plan.table = table;
    // The last partition takes the rest, so nothing is lost to rounding: 1000 bytes in 3 parts are
    // 333, 333 and what remains.
    for (int i = 0; i < count; ++i)
        add(plan, device + "_part_" + std::to_string(i), i + 1 < count ? capacity / count : -1);
    return plan;
}

partition_info automatic_plan(const std::string &device, std::int64_t capacity) {
    // Looks for the smallest number of equal parts that stay within the limit. For 3 TiB one part
    // is too large and two of 1.5 TiB fit, so the table is a GPT.
    int count = 1;
    while (capacity / count > largest_partition) ++count;
    return equal_partitions(device, capacity, count,
                            count == 1 ? partition_table::mbr : partition_table::gpt);
}

// Two small partitions for the system and its user, the rest for video.
partition_info system_plan(const std::string &device, std::int64_t capacity) {
    partition_info plan;
    // Not positive on disks up to 256 MiB, which are then halved between system and user: 200 MiB
    // gives 100 MiB and the rest.
    const std::int64_t video = capacity - 2 * system_part;
    plan.table = capacity > largest_partition ? partition_table::gpt : partition_table::mbr;
    add(plan, device + "_sys", video > 0 ? system_part : capacity / 2);
    add(plan, device + "_usr", video > 0 ? system_part : -1);
    if (video <= 0) return plan;
    // Rounded up: 3 TiB less the two system parts needs 2. With an MBR the result is 1, which
    // makes three entries of the four possible.
    const int count = static_cast<int>((video + largest_partition - 1) / largest_partition);
    for (int i = 0; i < count; ++i) {
        const std::string number = (i < 10 ? "0" : "") + std::to_string(i);
        add(plan, device + "_vid" + number, i + 1 < count ? video / count : -1);
    }
    return plan;
}

} // namespace

partition_info drv_partition_plan(const std::string &device, const drv_config &config,
                                  std::int64_t capacity) {
    constexpr std::int64_t smallest_with_room = 16 * mib;
    // The plan is made without the flag first, then its first partition is moved up. Media under
    // 16 MiB do without the room.
    if ((config.flags & DRV_LEAVE_ROOM) != 0) {
        drv_config tight = config;
        tight.flags &= ~static_cast<std::uint32_t>(DRV_LEAVE_ROOM);
        partition_info roomy = drv_partition_plan(device, tight, capacity);
        if (capacity >= smallest_with_room) roomy.entries.front().start = mib;
        return roomy;
    }
    const int plan = static_cast<int>(config.flags & DRV_PLAN_MASK);
    // 254 and 255 lie in the same byte as the counts, so they are sorted out before it is read as
    // one. Both plans choose their table by size, and DRV_GPT has no effect on them.
    if (plan == DRV_PLAN_AUTO) return automatic_plan(device, capacity);
    if (plan == DRV_PLAN_SYSTEM) return system_plan(device, capacity);
    const bool gpt = (config.flags & DRV_GPT) != 0;
    // An MBR has four primary entries, so 6 partitions become 4 without DRV_GPT. format_and_mount
    // does not come here with a count of 0, as it treats such a device as a whole.
    return equal_partitions(device, capacity, gpt ? plan : std::min(plan, 4),
                            gpt ? partition_table::gpt : partition_table::mbr);
}

std::string drv_mount_point(const std::string &device, const drv_config &config) {
    std::string mount = config.mount;
    const char letter =
        is_partition_name(device)
            ? static_cast<char>(std::tolower(static_cast<unsigned char>(device.back())))
            : 'a';
    return letter == 'a' ? mount : mount + letter;
}

void drv_on_application_drive(void (*hook)()) {
    application_drive_hooks().lock()->push_back(hook);
}

void drv_application_drive_arrived() {
    // Copied under the lock and called without it, so a hook may itself add another one, which is
    // called from the next arrival on.
    const auto hooks = *application_drive_hooks().lock();
    for (void (*const hook)() : hooks) hook();
}

int mount_drive(const std::string &device, const drv_config &config) {
    const std::string mount = drv_mount_point(device, config);
    // Short names and roles are set only once the mount stands, so a failure here leaves them as
    // they were.
    if (const int status = fs_mount(device.c_str(), mount.c_str(), "FAT"); status != 0)
        return status;
    const std::string logical = drv_logname_lookup(mount);
    if (!logical.empty()) fs_set_logname(logical.c_str(), mount.c_str());
    setup_bootdata_lognames(mount, logical);
    const auto [application, next_application] = [] {
        const sv_guard others_set_them;
        return std::pair("/" + std::string(eeprom_boot.appdrive),
                         "/" + std::string(eeprom_boot_pending.appdrive));
    }();
    device_quirks_load(mount);
    // The application drive in use sets off the hooks. The one pending for the next start is
    // handed to drv_choose_application instead, without its slash; a unit started from the network
    // skips that.
    if (stricmp(mount, application) == 0 || stricmp(logical, application) == 0)
        drv_application_drive_arrived();
    else if (!hw_config.network_boot && stricmp(mount, next_application) == 0)
        drv_choose_application(mount.substr(1)); // it may be blank now
    // The new device may be of a model that nobody knew before.
    if (drv_is_mounted(application.substr(1))) device_quirks_save(application);
    // Only the mount itself decides the result; short names that could not be set do not count as
    // a failure.
    return 0;
}

int mkfs_and_mount(const std::string &device, const drv_config &config, const std::string &label) {
    fs_media_info media;
    // Checked for each partition, though format_and_mount has looked at the disk: a partition has
    // a capacity of its own.
    int status = read_media("mkfs_and_mount", device, &media);
    if (status != 0) return status;
    status = fs_format(device.c_str(), "FAT", label.c_str());
    if (status != 0) {
        log_printf(LOG_DEBUG, "DRIVES: Device %s, failed FAT format, %s\r\n", device.c_str(),
                   os_error_text(-status));
        return status;
    }
    log_printf(LOG_DEBUG, "DRIVES: Device %s, formatted using FAT\r\n", device.c_str());
    status = mount_drive(device, config);
    if (status != 0)
        log_printf(LOG_DEBUG, "DRIVES: FAT mount failed for device %s, %s\r\n", device.c_str(),
                   os_error_text(-status));
    else
        log_printf(LOG_DEBUG, "DRIVES: Device %s mounted as %s using FAT\r\n", device.c_str(),
                   drv_mount_point(device, config).c_str());
    return status;
}

int format_and_mount(const std::string &device, const drv_config &config) {
    fs_media_info media;
    int status = read_media("format_and_mount", device, &media);
    if (status != 0) return status;
    // No partition table is written in three cases: the device is a partition itself, its plan is
    // 0 as for the RAM disk "DR0", or its medium is removable and the row asks for the whole of
    // it.
    const bool whole =
        is_partition_name(device) || (config.flags & DRV_PLAN_MASK) == 0 ||
        ((media.flags & FS_MEDIA_REMOVABLE) != 0 && (config.flags & DRV_WHOLE_IF_REMOVABLE) != 0);
    if (whole) return mkfs_and_mount(device, config, device);

    const partition_info plan =
        drv_partition_plan(device, config, static_cast<std::int64_t>(media.capacity));
    status = make_partitions(device.c_str(), plan);
    if (status != 0) {
        log_printf(LOG_DEBUG,
                   "DRIVES: format_and_mount, failed to create partition table on device %s, %s\n",
                   device.c_str(), os_error_text(-status));
        return status;
    }
    partition_info made;
    // The table is read back because its entries then carry the device names of the partitions,
    // which the plan does not have.
    status = load_partitions(device.c_str(), &made);
    if (status != 0) {
        log_printf(LOG_DEBUG,
                   "DRIVES: format_and_mount, unable to load partition table on device %s, %s\n",
                   device.c_str(), os_error_text(-status));
        return status;
    }
    int first_error = 0;
    for (std::size_t i = 0; i < made.entries.size(); ++i) {
        // Skipped and not removed, as plan.entries[i] has to stay the plan of made.entries[i].
        if (made.entries[i].size == 0) continue;
        const int each = mkfs_and_mount(made.entries[i].device, config, plan.entries[i].name);
        if (first_error == 0) first_error = each;
    }
    return first_error;
}
