/*
 * Brings the drives up when the unit starts, writes out their data when it stops, and answers
 * whether a drive responds. drives_init registers each file system before the first mount that
 * uses it, sets the fixed names and gives the RAM disk its size, and only then starts the disk
 * monitor and the drive manager. Last it adds flush_drives as a shutdown hook, which passes its
 * value on unchanged.
 */
#include "drives/setup/setup.h"

#include "board/hwconfig/hwconfig.h"
#include "drives/diskmon/diskmon.h"
#include "drives/manager/manager.h"
#include "fs/api/api.h"
#include "fs/devfs/devfs.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/imagedisk/imagedisk.h"
#include "fs/iso9660/iso9660.h"
#include "fs/paths/paths.h"
#include "fs/posix/posix.h"
#include "fs/quirks/quirks.h"
#include "fs/ramdisk/ramdisk.h"
#include "fs/update/update.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"

#include <algorithm>
#include <string>

namespace {

struct fixed_name {
    const char *name;
    const char *target;
};
constexpr fixed_name fixed_names[] = {
    {"/dbg/255", "/tool/dbg"}, {"/pipe", "/tool/pipe"},   {"/spipe", "/tool/spipe"},
    {"/svars", "/tool/svars"}, {"/tcps", "/tool/tcps"},   {"/tcpc", "/tool/tcpc"},
    {"/dns", "/tool/dns"},     {"/cal", "/tool/cal"},     {"/vcaud", "/tool/vcaud"},
    {"/host", "/tool/host"},   {"/shadc", "/tool/shadc"}, {"/application", "/nvd0/bin"},
    {"/z", "/nvd0"},
};

// What was written is on the media before the power goes.
std::intptr_t flush_drives(std::intptr_t value) {
    // Files come first: a device synced before them would miss what sync_all still writes to it.
    // Devices that cannot be opened are passed over.
    posix::sync_all();
    for (const fs_device_record &each : fs_get_device_list(FS_TYPE_DISK, true)) {
        dte *device = fs_device_open(each.name.c_str());
        if (device == nullptr) continue;
        fs_device_ioctl(device, FS_DEV_SYNC);
        fs_device_close(device);
    }
    return value;
}

} // namespace

void drives_init() {
    fs_init();
    fat_filesys_register();
    iso9660_register();
    dev_fs_register();
    fs_mount("", "/DEVICE", "DEV_FS");
    update_fs_register();
    fs_mount("", "/SAFE_UPD", "UPDATE_FS");
    for (const fixed_name &each : fixed_names) fs_set_logname(each.name, each.target);
    if (hw_config.alternate_drives && hw_config.platform == 4)
        for (const char *name : {"/C", "/G"}) fs_set_logname(name, "/hdd15");
    ram_disk_install(0);
    if (hw_config.ram_disk_pages != 0) config_ramdisk(0, hw_config.ram_disk_pages, 2);
    log_printf(LOG_DEBUG, "ram disk size = %u blocks\r\n", drv_ramdisk_blocks(0));
    device_quirks_load("/nvd0");
    disk_mon_init();
    image_disks_install_all();
    drive_mgr_start();
    shutdown_hook_add(flush_drives);
}

int drv_root_ioctl(const char *drive) {
    std::string name(drive);
    while (!name.empty() && (name.front() == '/' || name.front() == '\\')) name.erase(0, 1);
    // "rdd0/etc" and "rdd0:" both end up as "rdd0"; without a separator npos is larger than the
    // size and the name stays whole.
    name.resize(std::min(name.find_first_of("/\\:"), name.size()));
    fs_volume_info volume;
    return fs_control(("/" + name).c_str(), FS_VOL_INFO, &volume);
}
