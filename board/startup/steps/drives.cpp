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

void wait_for_drives() {
    log_printf(LOG_DEBUG, "MAIN: Wait for drives to mount\n");
    const int settle = hw_config.drive_settle_seconds > 0 ? hw_config.drive_settle_seconds : 5;
    OS_SLEEP(settle * os_ticks_per_second());
    constexpr int patience = 240; // quarters of a second
    int waited = 0;
    while (drv_root_ioctl(eeprom_boot.appdrive) != 0 && waited < patience) {
        // After a power cut a large drive is checked for longer, and mounted then.
        if (chkdsk_in_progress() == 0) ++waited;
        OS_SLEEP(os_ticks_per_second() / 4);
    }
    drv_default_log_drives();
    if (waited < patience || safe_mode != SAFE_MODE_NONE) return;
    log_printf(LOG_ERROR, "MAIN: APPLICATION DRIVE NOT FORMATTED\n");
    enter_safe_mode(SAFE_MODE_DISK);
}

void wait_for_disk_checks() {
    while (chkdsk_in_progress() != 0) {
        log_printf(LOG_DEBUG, "MAIN: Waiting for CHKDSK to complete\n");
        OS_SLEEP(2 * os_ticks_per_second());
    }
    // Recording looks for its latest videos, which lie on a disk that may still spin up, and be
    // checked then. One that is dying is left behind: its check may take days.
    for (int quarters = 120; quarters > 0 && !disk_mon_has_tried_all();) {
        quarters -= chkdsk_in_progress() != 0 ? 1 : 4;
        OS_SLEEP(os_ticks_per_second() / 4);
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
