/*
 * Runs the whole check of a FAT volume, from opening the device to marking the volume clean.
 * checkdisk opens the device, claims it through a setting on the device itself, looks at the
 * medium and then goes through the steps in a fixed order, stopping at the first that fails. One
 * check object carries the medium, boot record, layout and table from step to step. The number of
 * running checks is shared by all tasks and lies behind a lock.
 */
#include "fs/chkdsk/chkdsk.h"

#include "fs/chkdsk/check.h"
#include "fs/fat/say.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

namespace chkdsk {

void check::say(const char *format, ...) {
    std::va_list values;
    va_start(values, format);
    fat::say_list(out, format, values);
    va_end(values);
}

namespace {

struct running_checks {
    std::uint32_t count = 0;
    bool any_yet = false;
};

// Made at the first call, and the same object for every caller after that.
os_guarded<running_checks> &running() {
    static os_guarded<running_checks> the_checks("CHKDSK");
    return the_checks;
}

// The name is copied for the full size of its field, so that field mustn't be longer than the
// literal with its terminator, 9 bytes. The value takes its terminator along.
fs_device_setting in_use_setting() {
    fs_device_setting setting;
    std::memcpy(setting.name, "RTFS_USE", sizeof setting.name);
    std::memcpy(setting.value, "CHECKDISK", sizeof "CHECKDISK");
    return setting;
}

// One check per device at a time.
bool claim(dte *device) {
    // Held across both the question and the setting; otherwise two tasks could both find the
    // device free and both claim it.
    const auto checks = running().lock();
    fs_device_setting setting = in_use_setting();
    if (is_being_checked(device) || fs_device_ioctl(device, FS_DEV_SET_SETTING, &setting) < 0)
        return false;
    ++checks->count;
    checks->any_yet = true;
    return true;
}

// Only for a device that claim has granted: the count is unsigned and would wrap below zero.
void let_go(dte *device) {
    const auto checks = running().lock();
    fs_device_setting setting = in_use_setting();
    fs_device_ioctl(device, FS_DEV_DROP_SETTING, &setting);
    --checks->count;
}

int look_at_medium(check &run) {
    constexpr std::uint32_t needed = FS_MEDIA_READABLE | FS_MEDIA_WRITABLE;
    dte *const device = run.disk.device();
    fs_media_info media;
    if (run.disk.check_alive() < 0 || fs_device_ioctl(device, FS_DEV_MEDIA, &media) < 0) {
        run.say(" - GET_MEDIAINFO fail\n");
        return CHKDSK_REFUSED;
    }
    if ((media.flags & FS_MEDIA_PRESENT) == 0) {
        run.say(" - no media loaded\n");
        return CHKDSK_REFUSED;
    }
    // Both needed flags must be there, as the check mends in place and a medium that is only
    // readable is of no use to it.
    if (media.block_size != fat::sector_size || (media.flags & needed) != needed ||
        (media.flags & FS_MEDIA_WRITE_PROTECTED) != 0) {
        run.say(" - incompatible media, capacity %llu, media flags 0x%X\n", 0ULL + media.capacity,
                media.flags);
        return CHKDSK_REFUSED;
    }
    fs_window window;
    if (fs_device_ioctl(device, FS_DEV_GET_WINDOW, &window) < 0) {
        run.say(" - get start address failed\n");
        return CHKDSK_REFUSED;
    }
    run.sectors = media.capacity / fat::sector_size;
    // The window starts at a byte offset, which becomes a sector number: 1 MiB is sector 2048.
    // check_hidden compares the boot sector with it.
    run.start_sector = static_cast<std::uint32_t>(
        std::min<std::int64_t>(window.start / fat::sector_size, 0xFFFFFFFF));
    log_printf(LOG_DEBUG, "IOCTL info for %s size=%lu, start=%lu, blocksz=%d\r\n", device->name,
               0UL + run.sectors, 0UL + run.start_sector, static_cast<int>(media.block_size));
    return 0;
}

// The volume counts as in use until everything is mended.
int check_volume(check &run) {
    // Has to come first: it fills in the record and the layout.
    int status = boot_block_checks(run);
    if (status < 0) return status;
    status = pre_process_FAT(run);
    if (status < 0) {
        run.say("Skipping FAT checks due to failed boot block checks\r\n");
        return status;
    }
    // The flag goes down before the directories are mended and comes up again as the very last
    // write, so a check cut short in between leaves the volume marked as in use.
    status = write_FAT32_shutdown_flag(run, false);
    if (status >= 0) status = file_dir_checks(run);
    if (status < 0) return status;
    // Lost clusters are those that no entry led to, so all directories must have been walked
    // before.
    status = lost_clusters_check(run);
    if (status >= 0) status = post_process_FAT(run);
    if (status < 0) return status;
    // Marked clean only once the medium has settled. If that fails the flag stays down.
    return run.disk.settle() < 0 ? CHKDSK_FAT_FAILED : write_FAT32_shutdown_flag(run, true);
}

int check_device(dte *device, std::FILE *out) {
    check run(device, out);
    // Returns without let_go, because the claim belongs to the other check. From here on every
    // path has to reach let_go, or the device could not be checked again.
    if (!claim(device)) {
        run.say(" - already active\r\n");
        return CHKDSK_REFUSED;
    }
    int status = look_at_medium(run);
    if (status >= 0) status = check_volume(run);
    if (status == CHKDSK_FAT_FAILED)
        run.say(" - the allocation table can't be read or written, nothing more was changed\r\n");
    run.say("term_checkdisk\r\n");
    let_go(device);
    return status;
}

} // namespace

} // namespace chkdsk

int checkdisk(const char *device, std::FILE *out) {
    const kernel::cancel_hold finish;
    fat::say(out, "init_checkdisk\r\n");
    dte *const opened = fs_device_open(device);
    if (opened == nullptr) {
        fat::say(out, " - invalid drivename %s\r\n", device);
        return CHKDSK_REFUSED;
    }
    const int status = chkdsk::check_device(opened, out);
    fs_device_close(opened);
    return status;
}

// Only whether the device has the setting counts, not its value. It takes no lock, so claim can
// call it while holding one.
bool is_being_checked(dte *device) {
    fs_device_setting setting = chkdsk::in_use_setting();
    return fs_device_ioctl(device, FS_DEV_GET_SETTING, &setting) >= 0;
}

std::uint32_t chkdsk_in_progress() {
    return chkdsk::running().lock()->count;
}

bool chkdsk_has_run() {
    return chkdsk::running().lock()->any_yet;
}

void chkdsk_register() {
    static const std::array variables{
        sv_definition{"chkdsk_in_progress", SV_F_UINT | SV_NO_STORE | SV_READ_ONLY,
                      sv_function(chkdsk_in_progress), 4, 1, nullptr, "Disk checks running"}};
    sv_register(SV_DISK, variables);
}
