/*
 * Reaches the device below a mounted path, found once through the volume's information when the
 * object is made. If that fails the object stays empty, and then is_write_protected says false and
 * flush gives -OS_ENODEV.
 */
#include "store/drive/drive.h"

#include "fs/api/api.h"

namespace {

// Turns a count of bytes into a status. For 512 bytes, 512 moved give 0, 256 give -OS_EIO, and a
// negative number is passed on as the error.
int whole(std::int64_t moved, std::size_t count) {
    if (moved < 0) return static_cast<int>(moved);
    return moved == static_cast<std::int64_t>(count) ? 0 : -OS_EIO;
}

} // namespace

store_drive::store_drive(const std::string &path) {
    fs_volume_info volume;
    if (fs_control(path.c_str(), FS_VOL_INFO, &volume) == 0)
        device_.reset(fs_device_open(volume.device));
}

bool store_drive::is_write_protected() const {
    fs_media_info media;
    return device_ != nullptr && fs_device_ioctl(device_.get(), FS_DEV_MEDIA, &media) == 0 &&
           (media.flags & FS_MEDIA_WRITE_PROTECTED) != 0;
}

int store_drive::flush() const {
    return device_ != nullptr ? fs_device_ioctl(device_.get(), FS_DEV_FLUSH) : -OS_ENODEV;
}

int store_drive::read(std::uint64_t address, std::size_t count, void *buffer) const {
    return whole(fs_device_read(device_.get(), static_cast<std::int64_t>(address), count, buffer),
                 count);
}

int store_drive::clear_sector(std::uint64_t address) const {
    constexpr std::size_t sector = 512;
    return whole(
        fs_device_write(device_.get(), static_cast<std::int64_t>(address), sector, nullptr),
        sector);
}
