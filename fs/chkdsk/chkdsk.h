// Checks a FAT volume in place on its device, and mends what is wrong with it.
//
// Nobody else may use the volume meanwhile: a mounted one is checked with init_checkdisk of
// fs/fatdrive, which sees to that. A volume counts as in use from the check's start until
// everything was mended, so a check that a power cut interrupts is done again at the next mount.
#pragma once

#include "fs/devices/devices.h"

#include <cstdint>
#include <cstdio>

enum chkdsk_status : int {
    CHKDSK_OK = 0,
    CHKDSK_REFUSED = -1, // no such device, no usable medium, or a check runs on it already
    CHKDSK_NO_MEMORY = -3,
    CHKDSK_READ_FAILED = -6,
    CHKDSK_BAD_BOOT = -8, // both boot sectors are unusable, or couldn't be written
    CHKDSK_TOO_DEEP = -9,
    CHKDSK_FAT_FAILED = -10,
    CHKDSK_NO_CHAIN = -16,
    CHKDSK_SCAN_FAILED = -17,
};

// Says what it does and finds on `out`, which may be null.
int checkdisk(const char *device, std::FILE *out);

bool is_being_checked(dte *device);

// How many checks run, and whether one has run since the unit started.
std::uint32_t chkdsk_in_progress();
bool chkdsk_has_run();
// The system variable "chkdsk_in_progress".
void chkdsk_register();
