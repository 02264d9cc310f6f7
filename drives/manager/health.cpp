// Asking a drive how it is, and sending it into standby.
#include "drives/manager/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>

drive_limits too_hot;

std::optional<smart_attribute> watched_drive::attribute(int id) const {
    if (!smart) return std::nullopt;
    const auto all = smart_attributes(*smart);
    const auto found = std::ranges::find(all, id, &smart_attribute::id);
    return found != all.end() ? std::optional(*found) : std::nullopt;
}

void set_awake(watched_drive &drive, dte *device, bool awake) {
    if (drive.is_network || drive.is_awake == awake) return;
    const int status = fs_device_ioctl(device, awake ? FS_DEV_WAKE : FS_DEV_STANDBY);
    if (status < 0) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: %s failed for device %s, %s (%d)\n",
                   awake ? "IOC_GOTO_READY" : "IOC_GOTO_STANDBY", drive.name.c_str(),
                   os_error_text(-status), -status);
        return;
    }
    drive.is_awake = awake;
    log_printf(LOG_DEBUG, "DRIVE_MGR: device %s %s\n", drive.name.c_str(),
               awake ? "awake" : "in standby");
}

static void read_smart(watched_drive &drive, dte *device) {
    if (!drive.tells_smart) return;
    fs_smart_data data{};
    const int status = fs_device_ioctl(device, FS_DEV_SMART, &data);
    drive.smart = status == 0 ? std::optional(data) : std::nullopt;
    if (status == 0) return;
    drive.tells_smart = status != -OS_EACCES && status != -OS_ENOTSUP;
    if (drive.tells_smart)
        log_printf(LOG_DEBUG, "DRIVE_MGR: SMART ioctl fail [%s] on drivename <%s>\r\n",
                   os_error_text(-status), drive.name.c_str());
}

void check_health(watched_drive &drive, dte *device) {
    constexpr int temperature = 194;
    const auto is_above = [](int degrees, std::uint32_t limit) {
        return limit != 0 && degrees > 0 && static_cast<std::uint32_t>(degrees) > limit;
    };
    drive.unchecked = 0;
    drive.faults = 0;
    const int status = fs_device_ioctl(device, FS_DEV_CHECK);
    if (status == -OS_EINVAL) {
        drive.faults |= FAULT_DYING;
    } else if (status < 0 && status != -OS_ENOTSUP) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: IOC_CHECK_PERFORMANCE failed for device %s, %s (%d)\n",
                   drive.name.c_str(), os_error_text(-status), -status);
        drive.faults |= FAULT_SILENT;
    }
    read_smart(drive, device);
    const auto heat = drive.attribute(temperature);
    if (is_above(fs_device_ioctl(device, FS_DEV_ENCLOSURE_C), too_hot.enclosure) ||
        (heat && is_above(heat->raw[0], too_hot.drive)))
        drive.faults |= FAULT_HOT;
    // The questions woke it.
    if (!drive.is_awake) fs_device_ioctl(device, FS_DEV_STANDBY);
}
