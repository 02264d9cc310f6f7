/*
 * Maps offsets within a device's window to positions on the medium. Windows are checked when set
 * and cut again at each use, because the capacity may have shrunk since.
 */
#include "fs/devices/devices.h"

#include <algorithm>

namespace {

// A disk without a window shows everything, a partition without one nothing.
fs_window effective(const dte &device, std::uint64_t capacity) {
    const fs_window &window = device.window;
    const auto size = static_cast<std::int64_t>(capacity);
    if (!device.on_other && window.start == 0 && window.length <= 0) return {0, size};
    // The medium may have been changed for a smaller one.
    const std::int64_t start = std::min(window.start, size);
    return {start, std::clamp<std::int64_t>(window.length, 0, size - start)};
}

} // namespace

std::uint64_t fs_window_length(const dte &device, std::uint64_t capacity) {
    return static_cast<std::uint64_t>(effective(device, capacity).length);
}

// The old window stays when the new one is refused. The end is tested by subtraction, as start
// plus length could overflow. Start 0 with no length removes the window.
int fs_set_window(dte &device, const fs_window &window, std::uint64_t capacity) {
    const auto size = static_cast<std::int64_t>(capacity);
    const bool none = window.start == 0 && window.length <= 0;
    if (!none && (window.start < 0 || window.start > size || window.length < 0 ||
                  window.length > size - window.start))
        return -OS_EINVAL;
    device.window = none ? fs_window{} : window;
    return 0;
}

fs_span fs_find_span(const dte &device, std::uint64_t capacity, std::uint32_t block_size,
                     std::int64_t offset, std::size_t count) {
    // An error takes the place of the start. The block size must not be 0.
    if (offset < 0 || offset % block_size != 0) return {-OS_EINVAL, 0};
    const fs_window window = effective(device, capacity);
    if (offset >= window.length) return {window.start, 0};
    const auto left = static_cast<std::uint64_t>(window.length - offset);
    const std::uint64_t wanted = std::min<std::uint64_t>(count, left);
    // Rounded down to whole blocks: window {4096, 10240}, offset 8192, count 4096 and blocks of
    // 2048 give {12288, 2048}.
    return {window.start + offset, static_cast<std::size_t>(wanted - wanted % block_size)};
}
