// The driver of ATA disks (drives/ide finds them).
#pragma once

#include "drives/ide/ide.h"

// Makes the drive the device that its bus names. 0 or minus an error number.
int ata_disk_install(const ide_handle &drive);
// Who still has it open gets errors.
void ata_disk_remove(const ide_handle &drive);
