/*
 * Keeps one error word for each thread and turns the unit's error numbers into English text.
 * os_error() hands out a reference, so callers both read and assign the word through it, and no
 * thread disturbs another's.
 */
#include "runtime/threads/errors.h"

#include "runtime/threads/threads.h"

int &os_error() {
    // Starts at 0 in a new thread; os_thread_begin_anew puts it back to 0 when a thread takes up
    // other work.
    thread_local int error = 0;
    return error;
}

// The texts are literals: the pointer stays valid, and nobody frees it. 0 has a text although
// os_errno has no name for it.
const char *os_error_text(int error) {
    switch (error) {
    case 0: return "No error";
    case OS_ENOENT: return "No such file or directory";
    case OS_EIO: return "Input or output failed";
    case OS_EBADF: return "Bad file handle";
    case OS_EAGAIN: return "Try again later";
    case OS_ENOMEM: return "Out of memory";
    case OS_ENOTBLK: return "Block device required";
    case OS_EBUSY: return "In use";
    case OS_EXDEV: return "On different drives";
    case OS_ENODEV: return "No such device";
    case OS_ENOTDIR: return "Not a directory";
    case OS_EINVAL: return "Invalid argument";
    case OS_ENFILE: return "Too many open files in the unit";
    case OS_EMFILE: return "Too many open files";
    case OS_ENOSPC: return "No space left";
    case OS_ERANGE: return "Out of range";
    case OS_ENAMETOOLONG: return "Name too long";
    case OS_ENOTEMPTY: return "Directory not empty";
    case OS_ENOTSUP: return "Not supported";
    case OS_EDEVNOSUPP: return "Not supported by the device";
    case OS_EBADFORMAT: return "Invalid media format";
    case OS_ENOMEDIUM: return "No medium (in disk/tape drive)";
    case OS_ESHARING: return "Sharing error for file";
    case OS_EMEDIACHANGED: return "Media changed";
    case OS_ENXIO: return "Device not configured";
    case OS_EACCES: return "Permission denied";
    case OS_EEXIST: return "File exists";
    case OS_ETIMEDOUT: return "Timed out";
    default: return "Unknown error";
    }
}
