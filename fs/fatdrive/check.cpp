// The checker works below the caches, so a mounted volume waits for it and starts afresh
// afterwards.
#include "fs/fatdrive/driver.h"

#include "fs/chkdsk/chkdsk.h"
#include "fs/fatdrive/fatdrive.h"

namespace fat {

int check_volume(volume &drive, std::FILE *out) {
    store_all_files(drive);
    write_table(drive);
    drive.disk.settle();
    const int status = checkdisk(drive.disk.device()->name, out);
    // Even the boot sector may read differently now. Without a table nothing can be done any more.
    if (read_boot(drive) < 0) drive.mounted = false;
    drive.forget();
    return status;
}

} // namespace fat

int init_checkdisk(const char *device, std::FILE *out) {
    const kernel::cancel_hold finish;
    fat::volume *const drive = fat::find_drive(device);
    if (drive == nullptr) return checkdisk(device, out);
    const fat::drive_hold hold(*drive);
    return fat::check_volume(*drive, out);
}
