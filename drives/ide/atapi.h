// Disc writers that take SCSI commands in ATA packets.
#pragma once

#include "drives/ide/ide.h"
#include "drives/scsi/scsi.h"

// Hands the drive over to the SCSI device manager. 0 or minus an error number.
int atapi_install(const ide_handle &drive, scsi_handle *installed);
