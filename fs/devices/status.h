// What the drivers of disks and discs say about a transfer; disk_status_to_errno (fs/guid) makes
// error numbers of these.
#pragma once

enum disk_status : int {
    DSTAT_OK = 0,
    DSTAT_INVALID = -1, // nobody there
    DSTAT_BUSY = -2,
    DSTAT_DEAD = -3,
    DSTAT_ATTENTION = -4, // it was reset, or its write protection switched
    DSTAT_FAULT = -5,
    DSTAT_BAD_PARAM = -6,
    DSTAT_ERROR = -7,
    DSTAT_BAD_COMMAND = -8,
    DSTAT_WRITE_PROTECT = -9,
    DSTAT_BECOMING_READY = -11,
    DSTAT_MEDIUM_REMOVED = -12, // since it was loaded
    DSTAT_MEDIUM_CHANGED = -13, // and is ready
    DSTAT_NO_MEDIUM = -15,
    DSTAT_MEDIUM_ERROR = -16,
    DSTAT_BAD_FORMAT = -17,
    DSTAT_DEFERRED = -21, // an earlier command failed
};
