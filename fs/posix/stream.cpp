#include "fs/posix/outside.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"

#include <cstring>
#include <string_view>

// stdio's own numbers don't matter to callers, who ask os_error().

namespace posix {

namespace {

int fd_of(void *cookie) {
    return static_cast<int>(reinterpret_cast<std::intptr_t>(cookie));
}

ssize_t read_stream(void *cookie, char *buffer, std::size_t length) {
    const int fd = fd_of(cookie);
    if (fd >= first_tool_fd) std::memset(buffer, 0, length); // "/tool/nil" leaves it as it is
    return kernel::leave_later([&] { return read(fd, buffer, length); }, -1);
}

// What isn't taken is an error to stdio, and lost. So a port whose buffer is full gets the rest
// again until nothing has moved for a while.
std::size_t write_patiently(int fd, const char *buffer, std::size_t length) {
    constexpr int patience_ticks = 25;
    std::size_t done = 0;
    for (int idle = 0; idle < patience_ticks; ++idle) {
        const int count = write(fd, buffer + done, length - done);
        if (count > 0) idle = 0;
        if (count > 0) done += static_cast<std::size_t>(count);
        if (count < 0 || done == length || !tool_empties_itself(fd)) break;
        OS_SLEEP(1);
    }
    return done;
}

ssize_t write_stream(void *cookie, const char *buffer, std::size_t length) {
    const auto write_all = [&] { return write_patiently(fd_of(cookie), buffer, length); };
    return static_cast<ssize_t>(kernel::leave_later(write_all, std::size_t{0}));
}

int seek_stream(void *cookie, off64_t *offset, int whence) {
    const std::int64_t position = lseek(fd_of(cookie), *offset, whence);
    if (position < 0) return -1;
    *offset = position;
    return 0;
}

int close_stream(void *cookie) {
    return close(fd_of(cookie));
}

int flags_of(std::string_view mode) {
    const bool update = mode.find('+') != std::string_view::npos;
    const int access = update ? RDWR : mode.starts_with('r') ? RDONLY : WRONLY;
    switch (mode.empty() ? 0 : mode.front()) {
    case 'r': return access;
    case 'w': return access | CREAT | TRUNC;
    case 'a': return access | CREAT | APPEND;
    default: return 0;
    }
}

} // namespace

std::FILE *fdopen(int fd, const char *mode) {
    constexpr cookie_io_functions_t functions{read_stream, write_stream, seek_stream, close_stream};
    void *const cookie = reinterpret_cast<void *>(static_cast<std::intptr_t>(fd));
    std::FILE *stream = fopencookie(cookie, mode, functions);
    // Whoever reads a line or a peer's text wants it when it is complete.
    if (stream != nullptr && fd >= first_tool_fd) std::setvbuf(stream, nullptr, _IOLBF, BUFSIZ);
    return stream;
}

std::FILE *fopen(const char *path, const char *mode) {
    const int fd = open(path, flags_of(mode));
    if (fd < 0) return nullptr;
    std::FILE *stream = fdopen(fd, mode);
    if (stream == nullptr) close(fd);
    return stream;
}

} // namespace posix
