/*
 * Holds the single guarded state of the master form and offers the plain file work below it. A
 * write counts as done only when all bytes were taken and the close succeeded as well.
 */
#include "sysvars/forms/files.h"

#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "sysvars/forms/forms.h"

namespace forms {

os_guarded<master_state> &master() {
    // Made at the first call, so it is ready for whichever thread or static object asks first.
    static os_guarded<master_state> state("frm_sem");
    return state;
}

bool write_file(const char *path, std::string_view contents) {
    const int file = posix::open(path, posix::WRONLY | posix::CREAT | posix::TRUNC);
    if (file < 0) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to open %s for update\n", path);
        return false;
    }
    const int written = posix::write(file, contents.data(), contents.size());
    const bool whole = written == static_cast<int>(contents.size());
    if (!whole)
        log_printf(LOG_ERROR, "SYS_VARS: failed write, (%d,%p,%d) retval = %d\n", file,
                   static_cast<const void *>(contents.data()), static_cast<int>(contents.size()),
                   written);
    // The update file system replaces the file when it is closed.
    return posix::close(file) == 0 && whole;
}

} // namespace forms

int sfm_file_exists(const char *path) {
    // Being able to open it is the test, so a file that can't be opened for reading counts as
    // absent.
    const int file = posix::open(path, posix::RDONLY);
    if (file >= 0) posix::close(file);
    return file >= 0 ? 1 : 0;
}
