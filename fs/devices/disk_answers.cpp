/*
 * Holds the answers that disk drivers share, so that a driver only has to supply its figures and
 * texts.
 */
#include "fs/devices/devices.h"

#include "runtime/text/text.h"

fs_device_identity fs_identify(const dte &device, std::string_view vendor, std::string_view product,
                               std::string_view revision, std::string_view serial) {
    // Fields without a value here, the reserved ones included, become zero.
    fs_device_identity identity{device.info.type, device.info.unit};
    strncpy_term(identity.vendor, vendor);
    strncpy_term(identity.product, product);
    strncpy_term(identity.revision, revision);
    strncpy_term(identity.serial, serial);
    return identity;
}

// The argument is cast by the code alone, so it must point to the record that belongs to the code.
int fs_disk_ioctl(dte &device, std::uint32_t code, void *argument, const fs_disk_figures &disk) {
    switch (code) {
    case FS_DEV_STANDBY:
    // Success without doing anything; a driver with real work to do here has to handle both codes
    // itself.
    case FS_DEV_WAKE: return 0;
    case FS_DEV_SET_WINDOW:
        // Checked against the whole medium, since media.capacity may be just the length of the
        // present window.
        return fs_set_window(device, *static_cast<const fs_window *>(argument), disk.capacity);
    case FS_DEV_GET_WINDOW: *static_cast<fs_window *>(argument) = device.window; return 0;
    case FS_DEV_MEDIA: *static_cast<fs_media_info *>(argument) = disk.media; return 0;
    case FS_DEV_IDENTITY: *static_cast<fs_device_identity *>(argument) = disk.identity; return 0;
    default: return -OS_ENOTSUP;
    }
}
