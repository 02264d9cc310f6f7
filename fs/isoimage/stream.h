// Inside fs/isoimage: the bytes of a disc, from its first sector to its last, on their way to the
// writer.
#pragma once

#include "fs/devices/devices.h"

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

// An iso_status for what a device answered.
int iso_status_of(std::int64_t answer);

class disc_stream {
  public:
    disc_stream(dte &writer, std::atomic<std::int32_t> &progress);

    // Once something failed nothing more is written, and everything answers why.
    int put(std::span<const std::uint8_t> data);
    int put_zeros(std::size_t count);
    int fill_sector(); // with zeros
    // For who reads a file straight into the buffer: what has room, then how much of it was used.
    std::span<std::uint8_t> room() { return std::span(buffer_).subspan(used_); }
    int use(std::size_t count);
    int finish();

  private:
    int write();
    void wait_for_room();

    dte &writer_;
    std::atomic<std::int32_t> &progress_; // KiB
    std::vector<std::uint8_t> buffer_;
    std::size_t used_ = 0;
    std::int64_t written_ = 0;
    std::int64_t credit_ = 0; // bytes that the drive takes without being asked again
    int status_ = 0;
};
