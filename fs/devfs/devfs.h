// Devices as files: "/DEVICE/HDD0" is the device HDD0 from its first byte to its last, for raw
// access with the ordinary file calls. How much of a partial block moves is the driver's business.
#pragma once

// Makes the file-system type "DEV_FS" known; it is mounted at "/DEVICE". 0 or minus an error
// number.
int dev_fs_register();
