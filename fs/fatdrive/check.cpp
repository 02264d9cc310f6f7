// The checker works below the caches, so a mounted volume waits for it and starts afresh
// afterwards.
#include "fs/fatdrive/driver.h"

#include "fs/chkdsk/chkdsk.h"
#include "fs/fatdrive/fatdrive.h"

namespace fat {

int check_volume(volume &drive, std::FILE *out) {
    // What an open file took and couldn't store yet would look as if it belonged to nobody.
    if (store_all_files(drive) < 0 || write_table(drive) < 0 || drive.disk.settle() < 0)
        return CHKDSK_FAT_FAILED;
    const int status = checkdisk(drive.disk.device()->name, out);
    // Even the boot sector may read differently now. Without a table nothing can be done any more.
    if (read_boot(drive) < 0) drive.mounted = false;
    drive.forget();
    if (status >= 0) drive.unfinished = 0;
    return status;
}

} // namespace fat

int init_checkdisk(const char *device, std::FILE *out) {
    const int number = fat::find_drive(device);
    if (number < 0) return checkdisk(device, out);
    const fat::drive_hold hold(number);
    fat::volume *const drive = fat::drive_with(number);
    return drive != nullptr ? fat::check_volume(*drive, out) : checkdisk(device, out);
}
