// Inside board/tooldev: the devices over the logger. "DBG" and "ERRLOG" take text as it is; a
// reader of "VDBG" gets every line of the log.
#pragma once

#include <cstddef>
#include <cstdint>

int log_device_write_debug(int handle, const void *data, std::size_t length);
int log_device_write_error(int handle, const void *data, std::size_t length);
int log_device_ioctl(int handle, std::uint32_t command, void *argument);

int log_session_open(const char *path, int flags);
int log_session_close(int handle);
int log_session_read(int handle, void *buffer, std::size_t length);
