/*
 * Gives the devices of tool_device_table() descriptors from first_tool_fd on. tool_open finds a
 * device by the first part of the name, claims a slot in a fixed table and keeps the device's own
 * handle there; the other calls go from the descriptor to the slot and on to the device. Threads
 * share the table without a lock, so the order in which a slot's fields are set and cleared
 * matters. Failures come back as minus error numbers.
 */
#include "fs/posix/outside.h"

#include "board/tooldev/tooldev.h"
#include "runtime/text/text.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cctype>
#include <string_view>

namespace posix {

namespace {

constexpr std::size_t longest_device_name = 16;

// A slot is claimed through taken and usable once device is set. While the first holds without the
// second, an open or a close is under way, and the descriptor counts as not open.
struct open_tool {
    std::atomic<bool> taken{false};
    std::atomic<const tool_device *> device{nullptr}; // while open
    int handle = 0;
};
std::array<open_tool, 1024> open_tools;

// "com1:9600" is "COM1", too: the device sees the rest. "com12" is none.
const tool_device *find_device(std::string_view component) {
    // The name ends at the first character that isn't a letter, a digit or '_'. So "com1:9600"
    // gives "com1", while "com12" stays whole and is compared as such.
    const auto name_end = std::ranges::find_if(
        component, [](unsigned char each) { return std::isalnum(each) == 0 && each != '_'; });
    const std::string_view name(component.begin(), name_end);
    for (const tool_device &each : tool_device_table())
        if (stricmp(name, each.name) == 0) return &each;
    return nullptr;
}

// Null for a descriptor that isn't open.
const tool_device *device_of(int fd, int &handle) {
    // A number below the range turns into a huge one here, so the single test catches both sides.
    const auto place = static_cast<std::size_t>(fd - first_tool_fd);
    if (place >= open_tools.size()) return nullptr;
    // Read once, so the device that is tested is the one returned. The handle was stored before it
    // and belongs to it.
    const tool_device *device = open_tools[place].device;
    if (device != nullptr) handle = open_tools[place].handle;
    return device;
}

// A device's -1, with the reason that it left, if any.
std::int64_t outcome(std::int64_t result) {
    if (result != -1) return result;
    // A device that gave no reason still needs an error: 0 would pass for success.
    return os_error() != 0 ? -os_error() : -OS_EIO;
}

} // namespace

int tool_open(const std::string &name, int flags) {
    // "replay_pic/1" is looked up as "replay_pic"; without a slash the whole name counts. The
    // device's open gets the full name.
    const std::string_view component = std::string_view(name).substr(0, name.find('/'));
    if (component.empty() || component.size() > longest_device_name) return -OS_EINVAL;
    const tool_device *device = find_device(component);
    if (device == nullptr) return -OS_EINVAL;
    // The search itself claims the slot: exchange gives the former value, so the first slot that
    // was free is now taken, and two threads can't get the same one.
    const auto free = std::ranges::find_if(
        open_tools, [](open_tool &each) { return !each.taken.exchange(true); });
    if (free == open_tools.end()) return -OS_EMFILE;
    free->handle = device->open(name.c_str(), flags);
    if (free->handle == -1) {
        free->taken = false;
        return -OS_ENOENT;
    }
    // Set last, because from here on other calls accept the descriptor, and the handle must be in
    // place by then.
    free->device = device;
    return first_tool_fd + static_cast<int>(free - open_tools.begin());
}

int tool_close(int fd) {
    int handle = 0;
    if (device_of(fd, handle) == nullptr) return -OS_EBADF;
    open_tool &tool = open_tools[static_cast<std::size_t>(fd - first_tool_fd)];
    // When two threads close the same descriptor, one gets the device and the other null, so the
    // device is closed once.
    const tool_device *device = tool.device.exchange(nullptr);
    if (device == nullptr) return -OS_EBADF;
    device->close(handle);
    // Given back after the device has closed, so a new open can't claim the slot in the middle of
    // it.
    tool.taken = false;
    return 0;
}

std::int64_t tool_read(int fd, void *buffer, std::size_t length) {
    int handle = 0;
    const tool_device *device = device_of(fd, handle);
    return device != nullptr ? outcome(device->read(handle, buffer, length)) : -OS_EBADF;
}

std::int64_t tool_write(int fd, const void *buffer, std::size_t length) {
    int handle = 0;
    const tool_device *device = device_of(fd, handle);
    return device != nullptr ? outcome(device->write(handle, buffer, length)) : -OS_EBADF;
}

std::int64_t tool_seek(int fd, std::int64_t offset, int whence) {
    int handle = 0;
    const tool_device *device = device_of(fd, handle);
    if (device == nullptr) return -OS_EBADF;
    const std::int64_t position = device->seek(handle, offset, whence);
    // Any failed seek is OS_EINVAL, whatever reason the device left; reads and writes pass the
    // reason on through outcome().
    return position == -1 ? -OS_EINVAL : position;
}

int tool_stat(int fd, stat_record &record) {
    int handle = 0;
    const tool_device *device = device_of(fd, handle);
    if (device == nullptr) return -OS_EBADF;
    return device->stat(handle, &record) == -1 ? -OS_EINVAL : 0;
}

int tool_ioctl(int fd, std::uint32_t code, void *argument) {
    int handle = 0;
    const tool_device *device = device_of(fd, handle);
    return device != nullptr ? static_cast<int>(outcome(device->ioctl(handle, code, argument)))
                             : -OS_EBADF;
}

bool tool_empties_itself(int fd) {
    int handle = 0;
    const tool_device *device = device_of(fd, handle);
    // False for a closed descriptor too, so a writer that waits for room gives up.
    return device != nullptr && device->kind == tool_kind::character;
}

} // namespace posix
