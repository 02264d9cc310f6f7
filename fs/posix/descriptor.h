// Files and directories that are open as long as their owner lives.
#pragma once

#include "fs/posix/posix.h"
#include "runtime/threads/threads.h"

#include <string>
#include <utility>

namespace posix {

class descriptor {
  public:
    descriptor() = default;
    descriptor(const std::string &path, int flags, std::uint32_t mode = MODE_ALL)
        : fd_(open(path.c_str(), flags, mode)), error_(fd_ < 0 ? -os_error() : 0) {}
    ~descriptor() { close(); }
    descriptor(descriptor &&other) noexcept
        : fd_(std::exchange(other.fd_, -1)), error_(other.error_) {}
    descriptor &operator=(descriptor &&other) noexcept {
        std::swap(fd_, other.fd_);
        std::swap(error_, other.error_);
        return *this;
    }

    explicit operator bool() const { return fd_ >= 0; }
    int fd() const { return fd_; }
    int error() const { return error_; } // why it isn't open

    // 0 or minus an error number. What was written may fail as late as here.
    int close() {
        const int fd = std::exchange(fd_, -1);
        return fd < 0 || posix::close(fd) == 0 ? 0 : -os_error();
    }

  private:
    int fd_ = -1;
    int error_ = 0;
};

class open_directory {
  public:
    explicit open_directory(const std::string &path) : directory_(opendir(path.c_str())) {}
    ~open_directory() {
        if (directory_ != nullptr) closedir(directory_);
    }
    open_directory(const open_directory &) = delete;
    open_directory &operator=(const open_directory &) = delete;

    explicit operator bool() const { return directory_ != nullptr; }
    const dir_entry *next() { return readdir(directory_); } // null at the end

  private:
    dir *directory_;
};

} // namespace posix
