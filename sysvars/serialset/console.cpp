// Serial ports by hand, from a console.
#include "sysvars/serialset/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "board/uart/uart.h"
#include "fs/posix/posix.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <string>

namespace {

constexpr int control_d = 4;
constexpr int longest_nap_ms = 200;
constexpr int lights_ms = 500;

// What the device sent, on the console. False when there was nothing.
bool show_input(uart_onlooker &line) {
    std::array<char, 256> bytes{};
    const std::size_t count = line.read(bytes.data(), bytes.size());
    if (count == 0) return false;
    std::FILE *const screen = OS_THREAD_STDOUT_GET();
    for (const char each : std::span(bytes).first(count)) {
        if (each == '\n') std::fputc('\r', screen);
        std::fputc(each, screen);
    }
    std::fflush(screen);
    return true;
}

void connect(int port, unsigned directions) {
    uart_onlooker line(port);
    for (int nap = 1;;) {
        const bool was_input = (directions & SERIAL_INPUT) != 0 && show_input(line);
        const int key = tn_getc();
        if (key == control_d || key == tn_gone) return;
        if (key != tn_nothing) {
            const char letter = static_cast<char>(key);
            if ((directions & SERIAL_OUTPUT) != 0) uart_write(port, &letter, 1);
            std::fputc(key, OS_THREAD_STDOUT_GET());
            std::fflush(OS_THREAD_STDOUT_GET());
        }
        nap = was_input || key != tn_nothing ? 1 : std::min(nap + 1, longest_nap_ms);
        timer_sleep_ticks(nap);
    }
}

} // namespace

void ser_connect_console(int port, unsigned directions) {
    const std::string name = "com" + std::to_string(port + 1);
    if (uart_open(name.c_str(), 0) < 0) {
        if ((directions & SERIAL_OUTPUT) != 0)
            tn_printf("failed to open serial output to /tool/%s\r\n", name.c_str());
        if ((directions & SERIAL_INPUT) != 0)
            tn_printf("failed to open serial input from /tool/%s\r\n", name.c_str());
        return;
    }
    tn_printf(">>>>>Serial Port Connection to /tool/%s\r\n", name.c_str());
    tn_printf(">>>>>Ctrl-D to exit\r\n\n");
    std::fflush(OS_THREAD_STDOUT_GET());
    connect(port, directions);
    uart_close(port);
    log_printf(LOG_DEBUG, "SER_SET: exit serial IO function\n");
}

int serialset::show_modem_lines(tn_session *session) {
    std::array<char, 16> name{};
    if (std::sscanf(session->line, "%*s %15s", name.data()) != 1) {
        tn_printf("Usage: mdm_lights COMn\r\n");
        return 0;
    }
    const char *const digits = strnicmp(name.data(), "COM", 3) == 0 ? &name[3] : name.data();
    const int number = std::atoi(digits);
    if (!ser_is_usable(number - 1)) {
        tn_printf("Invalid port number - 1 - %d available\r\n",
                  std::popcount(hw_config.serial_ports_mask));
        return 0;
    }
    const std::string path = "/tool/com" + std::to_string(number);
    const int port = posix::open(path.c_str(), posix::RDONLY);
    if (port < 0) {
        tn_printf("Failed to open %s\r\n", path.c_str());
        return 0;
    }
    const auto light = [port](std::uint32_t command) {
        std::uint32_t level = 0;
        posix::ioctl(port, command, &level);
        return level != 0 ? '+' : '-';
    };
    for (int key = 0; key != control_d && key != tn_gone; key = tn_getc()) {
        tn_printf("CTS%c DSR%c DCD%c RI%c\r\n", light(UART_GET_CTS), light(UART_GET_DSR),
                  light(UART_GET_CARRIER), light(UART_GET_RING));
        std::fflush(OS_THREAD_STDOUT_GET());
        tn_wait_input(session->socket, lights_ms);
    }
    posix::close(port);
    tn_printf("Exit mdm_lights test\r\n");
    return 0;
}
