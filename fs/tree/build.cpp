#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <cstring>

int build_tree(const char *path) {
    char whole[fs_path_size];
    if (const int status = fs_normalise_path(whole, path); status < 0) {
        os_error() = -status;
        return -1;
    }
    int result = 0;
    for (char *end = whole; end != nullptr && end[1] != '\0';) {
        end = std::strchr(end + 1, '/');
        if (end != nullptr) *end = '\0';
        posix::stat_record found;
        if (posix::stat(whole, &found) != 0 && posix::mkdir(whole) != 0) {
            log_printf(LOG_ERROR, "build_tree: Error making directory %s (%s/%d)\n", whole,
                       os_error_text(os_error()), os_error());
            result = -1;
        }
        if (end != nullptr) *end = '/';
    }
    return result;
}

int build_tree_for_file(const char *path) {
    char directory[fs_path_size];
    char name[64];
    if (const int status = fs_split_path(directory, name, path); status < 0) {
        os_error() = -status;
        return -1;
    }
    return build_tree(directory);
}
