// Files and devices by descriptors. A run has its own, so that closing one twice closes nobody
// else's file.
#include "qnc/library/console.h"
#include "qnc/library/families.h"
#include "qnc/library/files.h"

#include "board/uart/uart.h"
#include "fs/posix/posix.h"
#include "net/udp/udp.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace qnc {

namespace {

open_file *file_of(const qnc_call &call) {
    return call.belongings.get<open_files>().find(call.integer(0));
}

qnc_result open(const qnc_call &call) {
    const std::string path(call.text(0));
    const auto rights = static_cast<std::uint32_t>(call.integer(2));
    const int fd = posix::open(path.c_str(), call.integer(1),
                               rights != 0 ? rights : std::uint32_t{posix::MODE_ALL});
    if (fd < 0) return -1;
    const int descriptor = call.belongings.get<open_files>().add(fd, path, call.integer(1));
    if (descriptor < 0) posix::close(fd);
    return descriptor;
}

// Streams are closed with "fclose".
qnc_result close(const qnc_call &call) {
    open_file *const file = file_of(call);
    if (file == nullptr || file->stream != nullptr) return -1;
    return call.belongings.get<open_files>().close(*file);
}

qnc_result read_console(const qnc_call &call, std::size_t length) {
    std::size_t count = 0;
    for (int character = 0; count < length && character != '\n'; ++count) {
        character = console_get(call);
        if (character == EOF) break;
        call.memory.write(call.address(1) + static_cast<qnc_address>(count), 1)[0] =
            static_cast<std::uint8_t>(character);
    }
    return static_cast<std::int32_t>(count);
}

qnc_result read(const qnc_call &call) {
    const std::size_t length = static_cast<std::uint32_t>(call.integer(2));
    if (call.integer(0) == CONSOLE_IN) return read_console(call, length);
    const open_file *const file = file_of(call);
    if (file == nullptr) return -1;
    if (length == 0) return 0;
    auto room = call.memory.touch(call.address(1), length);
    if (room.empty()) room = call.memory.write(call.address(1), 1); // throws
    const int count = posix::read(file->fd, room.data(), room.size());
    if (count > 0) file->note_read(room.first(static_cast<std::size_t>(count)));
    return count;
}

qnc_result write(const qnc_call &call) {
    const std::size_t length = static_cast<std::uint32_t>(call.integer(2));
    if (length == 0) return 0;
    const auto data = call.memory.read(call.address(1), length);
    if (call.integer(0) == CONSOLE_OUT || call.integer(0) == CONSOLE_ERROR) {
        const std::string_view text(reinterpret_cast<const char *>(data.data()), data.size());
        const bool is_out = console_put(call, text, call.integer(0));
        console_show();
        return is_out ? call.integer(2) : -1;
    }
    const open_file *const file = file_of(call);
    return file != nullptr ? posix::write(file->fd, data.data(), data.size()) : -1;
}

qnc_result seek(const qnc_call &call) {
    const open_file *const file = file_of(call);
    if (file == nullptr) return -1;
    return static_cast<std::int32_t>(posix::lseek(file->fd, call.integer(1), call.integer(2)));
}

// In the order of "struct stat" in "fcntl.h". There are no owners.
qnc_result status(const qnc_call &call) {
    const open_file *const file = file_of(call);
    posix::stat_record found;
    if (file == nullptr || posix::fstat(file->fd, &found) != 0) return -1;
    constexpr std::uint32_t owner = 0, group = 0;
    const std::array words{
        found.mode,
        found.inode,
        std::uint32_t{found.device},
        std::uint32_t{found.links},
        owner,
        group,
        static_cast<std::uint32_t>(std::min<std::uint64_t>(found.size, INT32_MAX)),
        found.access_time,
        found.modify_time,
        found.change_time};
    std::memcpy(call.memory.write(call.address(1), sizeof words).data(), words.data(),
                sizeof words);
    return 0;
}

qnc_result control_file(const qnc_call &call) {
    const open_file *const file = file_of(call);
    if (file == nullptr) return -1;
    return control(call.memory, file->fd, static_cast<std::uint32_t>(call.integer(1)),
                   call.address(2));
}

constexpr qnc_builtin rows[] = {
    {"open", 41, "pii", open, true},   {"close", 42, "i", close, true},
    {"read", 43, "ipi", read, true},   {"write", 44, "ipi", write, true},
    {"lseek", 45, "iii", seek, true},  {"ioctl", 46, "ii*", control_file, true},
    {"fstat", 47, "ip", status, true},
};

// ---------------------------------------------------------------- requests to devices

constexpr std::uint32_t gives = 0x80000000, takes = 0x40000000; // data, of the size that it tells
constexpr std::uint32_t size_mask = 0x3fff;
constexpr std::size_t word = 4;

// Where the number says nothing of it. Older devices take or give a word, or a name.
std::size_t size_of(int fd, std::uint32_t request) {
    if (request == UART_GET_SENT)
        return static_cast<std::size_t>(
            std::max(posix::ioctl(fd, UART_OUTPUT_SIZE, nullptr), static_cast<int>(word)));
    return (request & (gives | takes)) != 0 ? request >> 16 & size_mask : word;
}

bool is_device(int fd) {
    posix::stat_record found;
    return posix::fstat(fd, &found) != 0 || (found.mode & posix::MODE_CHR) != 0;
}

} // namespace

int control(qnc_memory &memory, int fd, std::uint32_t request, qnc_address argument) {
    // Those of drives may want records that only this program has.
    if (!is_device(fd))
        return (request & (gives | takes)) == 0 ? posix::ioctl(fd, request, nullptr) : -1;
    if (request == UDP_SEND) return -1; // pieces of the unit's own memory
    const std::size_t size = size_of(fd, request);
    std::vector<std::uint8_t> data(std::max<std::size_t>(size, 64) + 1); // names end in a zero
    const auto given = memory.view(argument, data.size() - 1);
    std::ranges::copy(given, data.begin());
    const std::vector<std::uint8_t> before = data;
    const int result = posix::ioctl(fd, request, data.data());
    if (data != before && argument != 0)
        std::copy_n(data.begin(), size, memory.write(argument, size).begin());
    return result;
}

constinit const functions descriptor_functions = rows;

} // namespace qnc
