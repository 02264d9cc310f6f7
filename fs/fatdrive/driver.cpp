// The volume driver: mounting, unmounting and the table of its operations.
#include "fs/fatdrive/driver.h"

#include "fs/chkdsk/chkdsk.h"
#include "fs/fat/clean_mark.h"
#include "fs/fatdrive/fatdrive.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

namespace fat {

namespace {

// A volume that wasn't shut down properly is checked before anybody uses it.
void check_shutdown(volume &drive) {
    bool clean = true;
    // A mark that can't be read doesn't prevent the mount. A write-protected disk is left alone,
    // since mending it would need writes.
    if (read_clean_mark(drive.table, drive.boot, clean) < 0 || clean || drive.write_protected)
        return;
    const char *const device = drive.disk.device()->name;
    log_printf(LOG_DEBUG, "RTFS_FS: Filesystem on %s was not cleanly shutdown, running CHKDSK\n",
               device);
    // A thread that the kernel doesn't know has no error stream of its own, so the checker then
    // gets null for its output.
    std::FILE *const out =
        OS_THREAD_CURRENT_POINTER() != nullptr ? OS_THREAD_STDERR_GET() : nullptr;
    const int status = check_volume(drive, out);
    log_printf(LOG_DEBUG, "RTFS_FS: CHKDSK completed on disk %s (status %d)\n", device, status);
    // A failed check doesn't fail the mount; it is only noted in the volume.
    if (status < 0) drive.unfinished = work_found;
}

int close_and_return(dte *device, int status) {
    fs_device_close(device);
    return status;
}

int rtfs_mount(mte &mount) {
    // The drive's own hold begins further down. A thread cancelled before that would leave the
    // device open and a record taken.
    const kernel::cancel_hold finish;
    if (rtfs_engine_start() == 0) return -OS_ENOMEM;
    int status = 0;
    dte *const device = fs_device_open(mount.device_name.c_str(), &status);
    if (device == nullptr) return status;
    if (!fs_is_disk(device->info.type)) return close_and_return(device, -OS_ENOTBLK);
    volume *const drive = take_drive(device, status);
    if (drive == nullptr) {
        log_printf(LOG_DEBUG, "RTFS_FS: rtfs_mount, rtfs alloc drive fail, %s\n",
                   mount.device_name.c_str());
        return close_and_return(device, status);
    }
    const drive_hold hold(*drive);
    // A device under the checker is refused before its medium is looked at.
    status = is_being_checked(device) ? -OS_EBUSY : rtfs_check_drive(*drive);
    if (status < 0) {
        // This destroys the volume while `hold` still exists. That works because the gate belongs
        // to the drive's number and not to the volume.
        give_back_drive(*drive);
        return close_and_return(device, status);
    }
    check_shutdown(*drive);
    // The mount is filled in only after every step that can fail; drive_of() later reads `state`
    // without a test.
    mount.device = device;
    mount.state = drive;
    mount.number = static_cast<std::uint32_t>(drive->number);
    return 0;
}

int rtfs_umount(mte &mount) {
    volume &drive = drive_of(mount);
    const drive_hold hold(drive);
    int status = 0;
    // Files come first, since storing them can still change the table, and the device's own sync
    // comes last. The first failure skips the remaining steps, but the volume is closed and given
    // back all the same.
    if (store_all_files(drive) < 0 || write_table(drive) < 0 || drive.disk.settle() < 0 ||
        drive.space.store_count() < 0 || fs_device_ioctl(mount.device, FS_DEV_SYNC) < 0)
        status = -OS_EIO;
    drive.table.close();
    give_back_drive(drive);
    const int closed = fs_device_close(mount.device);
    // An error in storing outranks one in closing the device.
    return status < 0 ? status : closed;
}

// A request for a link goes to the same function as a rename.
constexpr fs_ops operations{
    .mount = rtfs_mount,
    .umount = rtfs_umount,
    .open = rtfs_open,
    .unlink = rtfs_unlink,
    .mkdir = rtfs_mkdir,
    .rmdir = rtfs_rmdir,
    .rename = rtfs_rename,
    .link = rtfs_rename,
    .opendir = rtfs_opendir,
    .stat = rtfs_stat,
    .control = rtfs_fsctl,
    .format = rtfs_format,
    .print_resources = rtfs_resources_dump,
};

} // namespace

bool has_system_access() {
    const os_thread_record *const self = OS_THREAD_CURRENT_POINTER();
    // Threads without a kernel record count as having no access.
    return self != nullptr && self->access_flag != 0;
}

} // namespace fat

void fat_filesys_register() {
    chkdsk_register();
    fs_filesys_register("FAT", {1, 0, 0}, fat::operations);
}
