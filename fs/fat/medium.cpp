/*
 * Moves whole sectors to and from the device and remembers whether the device is still there and
 * whether writes wait for a flush. Reads and writes pass their result through `finish`, which can
 * set `lost_`; from then on both are refused until `check_alive` gets an answer from the device.
 * The flag starts out set, so `check_alive` has to come before the first transfer.
 */
#include "fs/fat/medium.h"

#include <algorithm>
#include <array>

namespace fat {

namespace {

constexpr int identifier_removed = 36;
constexpr std::array device_gone{OS_ENOMEM, OS_ENXIO, OS_ENODEV, OS_EACCES};

bool means_lost(std::int64_t status) {
    return status == -identifier_removed ||
           std::ranges::find(device_gone, -status) != device_gone.end();
}

} // namespace

int medium::finish(std::int64_t moved, std::size_t count) {
    if (moved < 0) {
        lost_ = means_lost(moved);
        return static_cast<int>(moved);
    }
    bytes_moved_ += moved;
    // A short transfer is an error too, though the bytes that did move are counted.
    return moved == static_cast<std::int64_t>(count) ? 0 : -OS_EIO;
}

int medium::read(std::uint64_t sector, std::size_t count, void *buffer) {
    if (lost_) return -OS_ENXIO;
    const std::size_t size = count * sector_size;
    const auto offset = static_cast<std::int64_t>(sector * sector_size);
    return finish(fs_device_read(device_, offset, size, buffer), size);
}

int medium::write(std::uint64_t sector, std::size_t count, const void *buffer) {
    if (lost_) return -OS_ENXIO;
    // Set before the attempt, because a write that fails may still have left something that needs
    // the flush.
    unsettled_ = true;
    const std::size_t size = count * sector_size;
    const auto offset = static_cast<std::int64_t>(sector * sector_size);
    return finish(fs_device_write(device_, offset, size, buffer), size);
}

int medium::change_byte(std::uint64_t sector, unsigned offset, std::uint8_t value) {
    sector_buffer buffer;
    if (const int status = read(sector, 1, buffer.data()); status < 0) return status;
    buffer[offset] = value;
    return write(sector, 1, buffer.data());
}

int medium::settle() {
    if (!unsettled_) return 0;
    if (const int status = fs_device_ioctl(device_, FS_DEV_FLUSH); status < 0) return status;
    // After a failed flush the flag stays set, so the next call tries again.
    unsettled_ = false;
    return 0;
}

int medium::check_alive() {
    if (!lost_) return 0;
    if (fs_device_ioctl(device_, FS_DEV_READY) < 0) return -OS_ENXIO;
    lost_ = false;
    return 0;
}

} // namespace fat
