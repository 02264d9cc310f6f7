// Writing a file anew: what it held stays until the new contents are there as a whole. Devices and
// files that nobody can replace are written directly.
#pragma once

#include "fs/posix/descriptor.h"

#include <cstddef>
#include <string>

// Where the new contents of a file wait until they are whole: beside it.
std::string fs_arriving_path(const std::string &path);

class fs_new_file {
  public:
    // Without `keeps_old` what comes is written directly, too: from a device that never ends.
    explicit fs_new_file(std::string path, bool keeps_old = true);
    ~fs_new_file(); // the old contents hold, unless `finish` was called
    fs_new_file(const fs_new_file &) = delete;
    fs_new_file &operator=(const fs_new_file &) = delete;

    explicit operator bool() const { return static_cast<bool>(file_); }

    // As posix::write. Where the drive has no room for both, the old contents go.
    int write(const void *data, std::size_t length);
    // 0 once the file has its new contents, else -1.
    int finish();
    // Also nothing that was written directly stays.
    void give_up();

  private:
    std::string path_;
    std::string arriving_; // empty: there is nothing to replace
    bool keeps_old_ = false;
    posix::descriptor file_;
    bool is_open_ = false;
};
