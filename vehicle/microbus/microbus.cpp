#include "vehicle/microbus/microbus.h"

#include "board/uart/uart.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"
#include "usb/host/ids.h"
#include "usb/pointers/pointers.h"
#include "vehicle/microbus/codes.h"

#include <array>
#include <memory>

namespace {

sv_word raw_output{0};
char port_path[128];
std::uint32_t ready = 0;

// Whoever has the screen open.
os_guarded<pointer_device *> &reader() {
    static os_guarded<pointer_device *> only("MICROBUS");
    return only;
}

std::unique_ptr<usb_attachment> screen;

int find_port() {
    for (int port = 0; port < serial_port_count; ++port)
        if (ser_is_usable(port) && ser_usage(port) == SERIAL_ANPR) return port;
    return -1;
}

void show_port(const std::string &path) {
    {
        const sv_guard others_read_it;
        strncpy_term(port_path, path);
        ready = 1;
    }
    sv_mark_changed("microbus_port");
    sv_mark_changed("microbus_ready");
}

void tell(int event, std::uint32_t value) {
    const auto pointer = reader().lock();
    if (*pointer != nullptr) usb_mouse_event(**pointer, event, value);
}

void microbus_task(std::intptr_t port, void *) {
    const std::string path = "/tool/COM" + std::to_string(port + 1);
    log_printf(LOG_DEBUG, "MICROBUS: Opening Microbus Port : {%s}\n", path.c_str());
    const int input = posix::open(path.c_str(), posix::RDONLY);
    if (input < 0) {
        log_printf(LOG_ERROR, "MICROBUS: Unable to open microbus input port {%s}\n", path.c_str());
        return;
    }
    ser_set_port(static_cast<int>(port));
    std::uint32_t no = 0;
    posix::ioctl(input, UART_SET_NONBLOCK, &no);
    show_port(path);
    log_printf(LOG_DEBUG, "MICROBUS: Opened microbus input port {%s}\n", path.c_str());
    microbus_codes codes;
    for (std::array<std::uint8_t, 256> bytes;;) {
        const int count = posix::read(input, bytes.data(), bytes.size());
        if (count <= 0) {
            OS_SLEEP(os_ticks_per_second() / 5);
            continue;
        }
        const auto arrived = std::span(bytes).first(static_cast<std::size_t>(count));
        codes.shows_codes = raw_output != 0;
        codes.is_heard = *reader().lock() != nullptr;
        codes.add(arrived, kernel::now_ms(), tell);
    }
}

} // namespace

void microbus_settings_init() {
    const sv_definition table[] = {
        {"microbus_raw_output", SV_UNSIGNED, &raw_output, 4, 1, nullptr,
         "1: the log tells each code of the microbus screen"},
        {"microbus_port", SV_STRING | SV_NO_STORE | SV_READ_ONLY, port_path, sizeof port_path, 1,
         nullptr, "The port of the microbus screen"},
        {"microbus_ready", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &ready, 4, 1, nullptr,
         "1 while that port is open"},
    };
    sv_register(SV_INST, table);
}

void microbus_start() {
    const int port = find_port();
    if (port < 0) {
        log_printf(LOG_DEBUG, "MICROBUS: abort task, no port configured\n");
        return;
    }
    screen = usb_register_mouse({.kind = pointer_kind::touch_screen,
                                 .name = "mbus0",
                                 .vendor = usb_ids::own_vendor,
                                 .product = usb_ids::microbus_screen,
                                 .version = 1,
                                 .maker = "QUORVN",
                                 .model = "MBUS_TSCREEN",
                                 .revision = "0001",
                                 .serial = "MBUS0"},
                                {.enable =
                                     [](pointer_device &opened) {
                                         *reader().lock() = &opened;
                                         return 0;
                                     },
                                 .disable = [] { *reader().lock() = nullptr; }});
    constexpr int priority = 10;
    if (screen == nullptr) {
        log_printf(LOG_ERROR, "MICROBUS: Failed to register microbus mouse device\n");
    } else if (create_task("MICROBUS", microbus_task, port, nullptr, 8192, priority) == nullptr) {
        log_printf(LOG_ERROR, "MICROBUS: Error creating microbus_task\n");
        screen.reset();
    }
}
