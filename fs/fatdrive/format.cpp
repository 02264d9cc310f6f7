// Formatting a device that no volume is mounted on.
#include "fs/fatdrive/driver.h"

#include "fs/fat/say.h"
#include "fs/fatformat/fatformat.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

namespace fat {

namespace {

// `status` starts at 0 and is set by whichever step fails; once the device has been opened, each
// path leads to its closing.
int format_device(const char *name, const char *label) {
    int status = 0;
    dte *const device = fs_device_open(name, &status);
    if (device == nullptr) {
        log_printf(LOG_ERROR, "RTFS_FS: rtfs_format, device open failed\n");
        return status;
    }
    if (!fs_is_disk(device->info.type)) {
        status = -OS_ENOTBLK;
    } else if (volume *const drive = take_drive(device, status); drive != nullptr) {
        // Its record keeps others from mounting or formatting the device meanwhile.
        const drive_hold hold(*drive);
        // A failure doesn't leave early, so that the drive's record and the device are given back
        // in any case.
        status = _rtfs_format(drive->disk, label);
        give_back_drive(*drive);
    } else {
        log_printf(LOG_DEBUG, "RTFS_FS: rtfs_format, rtfs alloc drive fail, %s\n", name);
    }
    fs_device_close(device);
    return status;
}

} // namespace

int rtfs_format(const char *device, const char *parameters) {
    // Keeps the thread from being cancelled halfway, with the device open or the volume half
    // written.
    const kernel::cancel_hold finish;
    std::FILE *const out = caller_output();
    say(out, "RTFS_FS: Formatting drive %s\r\n", device);
    const int status = rtfs_engine_start() != 0 ? format_device(device, parameters) : -OS_ENOMEM;
    if (status < 0) {
        // Errors are negative inside the driver; the message and os_error_text take the positive
        // number.
        say(out, "RTFS_FS: Formatting completed with error status %d, %s\r\n", -status,
            os_error_text(-status));
    } else {
        say(out, "RTFS_FS: Formatting completed with no errors\r\n");
    }
    return status;
}

} // namespace fat
