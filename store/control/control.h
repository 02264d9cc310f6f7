// A realm's control file, "vidctrl.dat": what each of its partition files holds, one line a file.
// Lines have 64 bytes, so that each is changed as a whole whatever a power cut does; a file is only
// ever written over. docs/formats/video-control.md describes it.
//
// For threads. Errors are minus an error number.
#pragma once

#include "fs/posix/descriptor.h"
#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <string>
#include <vector>

enum vid_protection : std::uint32_t {
    VID_UNPROTECTED = 0,
    VID_PROTECTION_CLEARED = 1,
    VID_RESERVED = 2, // for archiving
    VID_PROTECTED_FOR_EVER = 2147483647,
};

// "For ever" lasts longer than any time.
constexpr std::uint32_t vid_last_protected(std::uint32_t expiry_time) {
    return expiry_time == VID_PROTECTED_FOR_EVER ? ~std::uint32_t{0} : expiry_time;
}

inline constexpr std::uint8_t most_set_backs = 9;

// One partition's line. Seconds since 1970.
struct vid_index_entry {
    std::uint32_t start_time = 0; // of its first record; 0: it holds nothing
    std::uint32_t end_time = 0;
    std::uint32_t expiry_time = 0; // a vid_protection, or protected until then
    std::uint32_t entries = 0;     // records; 0 with a start time: it is being written
    mask64 cam_mask = 0;
    std::uint8_t set_backs = 0; // how often the clock was set back since it began

    bool is_open() const { return start_time != 0 && entries == 0; }
    bool is_protected(std::uint32_t now) const {
        return expiry_time > VID_RESERVED && vid_last_protected(expiry_time) > now;
    }
};
inline constexpr std::size_t most_control_partitions = 1 << 24; // as wide as file numbers are

// The first line.
struct control_header {
    std::uint32_t nfiles = 0; // 0: the partition files are still being made
    std::uint32_t file_size = 0;
    std::uint32_t file_no = 0;    // of the partition written last
    std::uint32_t last_write = 0; // where recording went on when the clock was set back
    std::uint32_t index_size = 0;
};

struct control_contents {
    control_header header;
    std::vector<vid_index_entry> entries; // a line each
    std::vector<bool> is_damaged;         // lines that can't be read
    // It is of the older style, or its first line is damaged or doesn't fit the others: the realm's
    // files have to be counted, and the file written anew.
    bool is_doubtful = false;

    // The unit stopped while it made the realm's files.
    bool is_unfinished() const { return header.nfiles == 0 && entries.empty() && !is_doubtful; }
};
// -OS_ENOENT without a file, another error when it can't be read now. With `may_write`, ends what a
// power cut interrupted.
int control_read(const std::string &folder, control_contents *contents, bool may_write = true);

// Makes the file, or makes it anew in the present style.
int control_build(const std::string &folder, const control_header &header,
                  const std::vector<vid_index_entry> &entries);

// A control file whose lines change one by one. Who writes must flush the drive.
class control_file {
  public:
    control_file() = default;
    // On a write-protected drive it only tells whether the drive is there.
    explicit control_file(const std::string &folder);
    // False once the drive was unmounted.
    bool is_alive() const { return posix::fcntl(file_.fd(), posix::F_GETFLAGS) >= 0; }

    int write(const control_header &header);
    int write(std::size_t partition, const vid_index_entry &entry);

  private:
    posix::descriptor file_;
};
