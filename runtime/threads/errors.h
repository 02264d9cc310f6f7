// The unit's error numbers, as os_error() holds them. Callers, scripts and other units know the
// numbers; they differ from Linux's above 34.
#pragma once

enum os_errno : int {
    OS_ENOENT = 2,
    OS_EIO = 5,
    OS_EBADF = 9,
    OS_EAGAIN = 11,
    OS_ENOMEM = 12,
    OS_ENOTBLK = 15,
    OS_EBUSY = 16,
    OS_EXDEV = 18,
    OS_ENODEV = 19,
    OS_ENOTDIR = 20,
    OS_EINVAL = 22,
    OS_ENFILE = 23,
    OS_EMFILE = 24,
    OS_ENOSPC = 28,
    OS_EPIPE = 32, // the peer is gone
    OS_ERANGE = 34,
    OS_ENAMETOOLONG = 60,
    OS_ENOTEMPTY = 66,
    OS_ENOTSUP = 95,
    OS_EDEVNOSUPP = 202,
    OS_EBADFORMAT = 203,
    OS_ENOMEDIUM = 204,
    OS_ESHARING = 205,
    OS_EMEDIACHANGED = 206,
    OS_ENOTREADY = 207,
    OS_ENXIO = 300,
    OS_EACCES = 301,
    OS_EEXIST = 302,
    OS_ETIMEDOUT = 360,
};

// "Unknown error" for a number that nobody uses.
const char *os_error_text(int error);
