// Inside qnc/library: the files that a run has open, which are closed when it ends. A script knows
// none of the unit's own descriptors.
#pragma once

#include "qnc/run/memory.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

namespace qnc {

struct open_file {
    int fd = -1; // the unit's; -1: the place is free
    std::FILE *stream = nullptr;
    std::int32_t handle = 0;   // of the stream, as the script has it
    std::string written;       // the path of a file that this may write
    bool is_temporary = false; // that goes when it's closed
    bool has_failed = false;   // before the last write; after that the stream knows
    // "ungetc" gave a character back that wasn't read since. The C library would take any number.
    bool has_returned = false;
    // A person's keys and touches, or his pointer: who only moves it chooses nothing.
    enum class input : char { of_nobody, keys, pointer } person = input::of_nobody;

    void note_read(std::span<const std::uint8_t> events = {}) const; // something was
};

class open_files {
  public:
    static constexpr int most_streams = 15;

    ~open_files();

    // The descriptor for the script, or -1 when there is no room.
    int add(int fd, const std::string &path, int flags);
    // The same for a stream, which takes the descriptor along: its handle, or 0.
    std::int32_t add_stream(int fd, const char *mode, const std::string &path, bool is_temporary);

    open_file *find(int descriptor); // null for one that isn't open
    open_file *find_stream(std::int32_t handle);
    int descriptor_of(const open_file &file) const;
    int close(open_file &file); // 0 or -1

  private:
    static constexpr int first = 3;
    open_file *free_place();

    std::array<open_file, 64> files_;
    std::int32_t last_stream_ = 0;
};

// As C has the modes of "fopen"; 0 for none of them.
int flags_of_mode(std::string_view mode);

// "ioctl" on a descriptor of the unit: 0 and above, or -1. Devices read and write as much at
// `argument` as the request says.
int control(qnc_memory &memory, int fd, std::uint32_t request, qnc_address argument);

} // namespace qnc
