// USB sticks, drives and disc writers: what is plugged into the unit's sockets becomes a SCSI
// device (drives/scsi), whose disks the drive manager then mounts.
#pragma once

// Installs what is plugged in, and takes out what is pulled, from now on. Once.
void usb_storage_start();
