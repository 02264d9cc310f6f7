#include "board/tooldev/tooldev.h"

#include "basic/web/web.h"
#include "board/tooldev/logdev.h"
#include "board/uart/uart.h"
#include "net/udp/udp.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "streams/sounddev/sounddev.h"
#include "sysvars/notify/notify.h"
#include "sysvars/pipedev/pipedev.h"
#include "transfer/telnetdev/telnetdev.h"
#include "web/vfile/vfile.h"

namespace {

// A device whose service isn't there.
int refuse_open(const char *, int) {
    return -1;
}

constexpr tool_device serial_port(const char *name) {
    return {.name = name,
            .open = uart_open,
            .close = uart_close,
            .read = uart_read,
            .write = uart_write,
            .ioctl = uart_ioctl};
}

constexpr tool_device device_table[] = {
    {.name = "NIL", .kind = tool_kind::null_device},
    {.name = "NDBG", .write = log_device_write_debug, .ioctl = log_device_ioctl},
    {.name = "DBG", .write = log_device_write_debug, .ioctl = log_device_ioctl},
    {.name = "ERRLOG", .write = log_device_write_error, .ioctl = log_device_ioctl},
    serial_port("COM1"),
    serial_port("COM2"),
    serial_port("COM3"),
    {.name = "SPIPE",
     .open = pipe_open,
     .close = pipe_close,
     .read = pipe_sread,
     .write = pipe_write,
     .ioctl = pipe_ioctl,
     .kind = tool_kind::stream},
    {.name = "PIPE",
     .open = pipe_open,
     .close = pipe_close,
     .read = pipe_read,
     .write = pipe_write,
     .ioctl = pipe_ioctl,
     .kind = tool_kind::stream},
    {.name = "TELNET",
     .open = tn_drv_open,
     .close = tn_drv_close,
     .read = tn_drv_read,
     .write = tn_drv_write,
     .ioctl = tn_drv_ioctl,
     .kind = tool_kind::network},
    {.name = "UDP",
     .open = udp_open,
     .close = udp_close,
     .read = udp_read,
     .write = udp_write,
     .ioctl = udp_ioctl,
     .kind = tool_kind::network},
    {.name = "AUD",
     .open = aud_open,
     .close = aud_close,
     .read = aud_read,
     .write = aud_write,
     .ioctl = aud_ioctl},
    {.name = "VFILE",
     .open = vfile_open,
     .close = vfile_close,
     .read = vfile_read,
     .stat = vfile_stat,
     .kind = tool_kind::virtual_file},
    {.name = "REM_AUD",
     .open = rem_audio_open,
     .close = rem_audio_close,
     .read = rem_audio_read,
     .write = rem_audio_write,
     .ioctl = rem_audio_ioctl},
    {.name = "SVARS",
     .open = sv_notify_open,
     .close = sv_notify_close,
     .read = sv_notify_read,
     .ioctl = sv_notify_ioctl,
     .kind = tool_kind::stream},
    {.name = "VDBG",
     .open = log_session_open,
     .close = log_session_close,
     .read = log_session_read,
     .kind = tool_kind::stream},
    {.name = "FORM",
     .open = form_device_open,
     .write = form_device_write,
     .kind = tool_kind::stream},
    {.name = "REPLAY_PIC", .open = refuse_open, .kind = tool_kind::stream},
};

} // namespace

std::span<const tool_device> tool_device_table() {
    return device_table;
}

int tool_mount() {
    log_set_device_calls({
        .open = [](const char *path) { return posix::open(path, posix::WRONLY); },
        .write = posix::write,
        .close = [](int handle) { posix::close(handle); },
    });
    os_set_stream_opener(posix::fopen);
    return 0;
}
