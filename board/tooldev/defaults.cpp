#include "board/tooldev/tooldev.h"

int tool_device::tool_default_open(const char *, int) {
    return 0;
}
int tool_device::tool_default_close(int) {
    return 1;
}
int tool_device::tool_default_read(int, void *, std::size_t length) {
    return static_cast<int>(length);
}
int tool_device::tool_default_write(int, const void *, std::size_t length) {
    return static_cast<int>(length);
}
int tool_device::tool_default_ioctl(int, std::uint32_t, void *) {
    return 1;
}
int tool_device::tool_default_stat(int, posix::stat_record *) {
    return -1;
}
std::int64_t tool_device::tool_default_seek(int, std::int64_t, int) {
    return -1;
}
