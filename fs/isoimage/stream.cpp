/*
 * Collects the bytes of a disc in a buffer of 64 KiB and writes them to the drive in order. put,
 * put_zeros and those who fill room() themselves report to use(), which calls write() once the
 * buffer is full. finish() must come last, since it sends what is left. The first failure stays in
 * status_ and stops further writing.
 */
#include "fs/isoimage/stream.h"

#include "fs/isoimage/image.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::size_t buffer_size = 64 * 1024;

} // namespace

int iso_status_of(std::int64_t answer) {
    if (answer >= 0) return ISO_OK;
    switch (-answer) {
    case OS_EAGAIN:
    case OS_ETIMEDOUT: return ISO_DRIVE_TIMEOUT;
    case OS_EBADFORMAT: return ISO_DISC_FAULT;
    case OS_ENOMEDIUM:
    case OS_EMEDIACHANGED:
    case OS_ENOTREADY: return ISO_NO_DISC;
    case OS_EACCES: return ISO_WRITE_PROTECTED;
    default: return ISO_DRIVE_ERROR;
    }
}

disc_stream::disc_stream(dte &writer, std::atomic<std::int32_t> &progress)
    : writer_(writer), progress_(progress), buffer_(buffer_size) {}

int disc_stream::put(std::span<const std::uint8_t> data) {
    while (!data.empty() && status_ == 0) {
        // room() is not empty here: use() hands a full buffer to write(), which sets used_ back to
        // 0 even after a failure.
        const std::size_t count = std::min(data.size(), room().size());
        std::memcpy(room().data(), data.data(), count);
        data = data.subspan(count);
        use(count);
    }
    return status_;
}

int disc_stream::put_zeros(std::size_t count) {
    while (count > 0 && status_ == 0) {
        const auto part = room().first(std::min(count, room().size()));
        std::ranges::fill(part, std::uint8_t{0});
        count -= part.size();
        use(part.size());
    }
    return status_;
}

int disc_stream::fill_sector() {
    // The buffer is 32 whole sectors, so used_ alone tells the place within a sector. 100 bytes
    // used need 1,948 zeros; 2,048 need none, thanks to the outer remainder.
    return put_zeros((iso_sector - used_ % iso_sector) % iso_sector);
}

int disc_stream::use(std::size_t count) {
    used_ += count;
    return used_ < buffer_.size() ? status_ : write();
}

int disc_stream::finish() {
    return used_ > 0 ? write() : status_;
}

// Everybody else waits for a drive that is given more than it has room for.
void disc_stream::wait_for_room() {
    constexpr int most_looks = 600;
    constexpr std::uint32_t drained_per_second = 23'040'000; // at the highest speed
    if (written_ == 0 || credit_ > 0) return;
    fs_disc_buffer buffer;
    for (int i = 0; i < most_looks; ++i) {
        // A drive that can't tell its room is simply written to.
        if (fs_device_ioctl(&writer_, FS_CD_BUFFER, &buffer) != 0) return;
        credit_ = buffer.free;
        if (buffer.free == buffer.size)
            log_printf(LOG_DEBUG, "ISO_BURN: Buffer underrun, current sector = %lld\n",
                       static_cast<long long>(written_ / iso_sector));
        // A drive whose whole buffer is no larger than ours could never report more room than
        // that, so waiting would be in vain.
        if (buffer.free > buffer_.size() || buffer.size <= buffer_.size()) return;
        // About the time in which a full buffer drains: 2 MiB take 91 ms. The 1 keeps the sleep
        // above zero ticks.
        OS_SLEEP(1 + std::int64_t{buffer.size} * os_ticks_per_second() / drained_per_second);
    }
}

int disc_stream::write() {
    constexpr int attempts = 3;
    const auto length = static_cast<std::int64_t>(std::exchange(used_, 0));
    if (status_ != 0) return status_;
    wait_for_room();
    std::int64_t count = 0;
    // Just an answer of 0 is tried again. An error or a part of the bytes ends the burn, since
    // what follows would no longer lie where the layout has it.
    for (int i = 0; i < attempts && count == 0; ++i)
        count =
            fs_device_write(&writer_, written_, static_cast<std::size_t>(length), buffer_.data());
    if (count != length) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error from write_cd is %lld\n",
                   static_cast<long long>(count));
        return status_ = count < 0 ? iso_status_of(count) : ISO_WRITE_ERROR;
    }
    credit_ -= length;
    written_ += length;
    progress_ = static_cast<std::int32_t>(written_ / 1024);
    return 0;
}
