// Chips between USB and a disk that need firmware before they are one. The firmware is their
// makers' and doesn't come with the unit: a chip that waits for it is named in the log.
#pragma once

#include "usb/host/host.h"

extern const usb_driver tusb926x_driver;

// The firmware file of the OXU310x chip. 0 when it is valid, and remembered; an empty path forgets
// it. Else a positive error number: 2 it can't be opened, 5 not read, 203 it is no such file.
int oxu310x_firmware_file_set(const char *path);
