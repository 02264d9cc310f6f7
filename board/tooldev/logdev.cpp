#include "board/tooldev/logdev.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace {

// A handle is a place here.
std::array<std::atomic<log_reader *>, 64> sessions;

std::atomic<log_reader *> *session_of(int handle) {
    const auto place = static_cast<std::size_t>(handle);
    if (place < sessions.size() && sessions[place] != nullptr) return &sessions[place];
    os_error() = OS_EBADF;
    return nullptr;
}

} // namespace

int log_device_write_debug(int, const void *data, std::size_t length) {
    return log_write_raw(LOG_DEBUG, data, length);
}

int log_device_write_error(int, const void *data, std::size_t length) {
    return log_write_raw(LOG_ERROR, data, length);
}

int log_device_ioctl(int, std::uint32_t, void *) {
    return -1;
}

int log_session_open(const char *path, int) {
    log_printf(LOG_DEBUG, "DEBUG: open device %s\n", path);
    log_reader *reader = logger_attach(LOG_ERROR | LOG_DEBUG);
    if (reader == nullptr) return -1;
    const auto place = std::ranges::find_if(sessions, [reader](std::atomic<log_reader *> &each) {
        log_reader *free = nullptr;
        return each.compare_exchange_strong(free, reader);
    });
    if (place != sessions.end()) return static_cast<int>(place - sessions.begin());
    logger_detach(reader);
    return -1;
}

int log_session_close(int handle) {
    std::atomic<log_reader *> *session = session_of(handle);
    log_reader *reader = session != nullptr ? session->exchange(nullptr) : nullptr;
    return reader != nullptr ? logger_detach(reader) : -1;
}

int log_session_read(int handle, void *buffer, std::size_t length) {
    std::atomic<log_reader *> *session = session_of(handle);
    const int count = session != nullptr ? logger_read(*session, buffer, length) : -1;
    if (count < 0) os_error() = OS_EBADF; // closed meanwhile
    return count;
}
