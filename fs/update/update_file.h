// Inside fs/update: a file opened through the update file system.
#pragma once

#include "fs/update/shared_file.h"

#include "fs/posix/descriptor.h"

#include <cstddef>
#include <cstdint>
#include <memory>

// A reader works on the file itself, a writer on its companion. Results: 0, a count, or minus an
// error number.
class update_file {
  public:
    update_file() = default;
    ~update_file();
    update_file(const update_file &) = delete;
    update_file &operator=(const update_file &) = delete;

    int open(const char *path, int flags, std::uint32_t mode);
    // A writer that changed something replaces the file now.
    int close();

    std::int64_t read(std::int64_t &position, void *buffer, std::size_t length);
    // A position behind the end fills the gap with zeros.
    std::int64_t write(std::int64_t &position, const void *buffer, std::size_t length);

    std::int64_t length() const { return length_; } // of the data
    int fd() const { return working_.fd(); }
    int fstat(posix::stat_record &record) const;

  private:
    int open_reader(const std::string &path, int access);
    int open_writer(int flags);
    int measure();
    int store();
    void discard();

    std::shared_ptr<shared_file> file_;
    writer_turn turn_; // a writer's
    posix::descriptor working_;
    std::int64_t length_ = 0;
    unsigned generation_ = 0; // of the file when a reader measured it
    std::uint32_t mode_ = 0;
    int access_ = 0;
    bool has_companion_ = false;
    bool modified_ = false;
    int first_error_ = 0; // of a write: the file stays as it was
};

// The file goes with its companion.
int update_unlink(const char *path);
int update_rename(const char *from, const char *to);
