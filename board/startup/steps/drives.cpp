#include "board/startup/steps/steps.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "board/startup/internal.h"
#include "drives/alloc/alloc.h"
#include "drives/aoe/aoe.h"
#include "drives/aoemon/aoemon.h"
#include "drives/diskmon/diskmon.h"
#include "drives/scsi/scsi.h"
#include "drives/setup/setup.h"
#include "fs/chkdsk/chkdsk.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "usb/drivers/drivers.h"
#include "usb/storage/storage.h"

namespace {

// False when it isn't so after that many seconds.
template <typename condition> bool wait_until(condition is_so, int seconds) {
    for (int quarters = 4 * seconds; !is_so();) {
        if (quarters == 0) return false;
        // After a power cut a large drive is checked for longer, and mounted then.
        if (chkdsk_in_progress() == 0) --quarters;
        OS_SLEEP(os_ticks_per_second() / 4);
    }
    return true;
}

} // namespace

void wait_for_drives() {
    log_printf(LOG_DEBUG, "MAIN: Wait for drives to mount\n");
    const int settle = hw_config.drive_settle_seconds > 0 ? hw_config.drive_settle_seconds : 5;
    OS_SLEEP(settle * os_ticks_per_second());
    const bool has_settings =
        wait_until([] { return drv_root_ioctl(eeprom_boot.appdrive) == 0; }, 60);
    // Recording looks for its latest videos, which lie on a disk that may still spin up. One that
    // is dying is left behind.
    wait_until(disk_mon_has_tried_all, 8);
    drv_default_log_drives();
    if (has_settings || safe_mode != SAFE_MODE_NONE) return;
    log_printf(LOG_ERROR, "MAIN: APPLICATION DRIVE NOT FORMATTED\n");
    enter_safe_mode(SAFE_MODE_DISK);
}

void wait_for_disk_checks() {
    while (chkdsk_in_progress() != 0) {
        log_printf(LOG_DEBUG, "MAIN: Waiting for CHKDSK to complete\n");
        OS_SLEEP(2 * os_ticks_per_second());
    }
}

void start_network_drives() {
    for (const int port : {0, 1})
        if (eeprom_has_port(eeprom_boot, port))
            aoe_initialise(("eth" + std::to_string(port)).c_str());
    aoe_mon_init();
}

void start_usb_drives() {
    drv_alloc_init();
    usb_storage_start();
    usb_start();
}
