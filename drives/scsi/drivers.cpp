/*
 * Turns every disc writer away with -OS_ENODEV, so none gets installed.
 */
#include "drives/scsi/scsi.h"

#include "runtime/threads/errors.h"

int scsi_cdrw_install(const scsi_handle &, int, std::string *) {
    return -OS_ENODEV;
}
