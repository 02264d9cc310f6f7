// TELEM_SH: the console of whatever is at the other end of a telemetry line.
#include "board/uart/uart.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/threads.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/frontend/internal.h"
#include "telemetry/manager/manager.h"

#include <cstdio>
#include <string>

namespace telemetry_frontend {

namespace {

constexpr char logon[] = "logon\n";
constexpr char logoff[] = {end_of_keys, '\n'};

// What comes back within three seconds is shown. False when the line can't be used.
bool send(int port, std::string_view line, bool wait) {
    const int result = tlm_debug_packet(line.data(), line.size(), port, wait);
    if (result != TLM_SUCCESS) tn_printf("\r\n%s\r\n", tlm_reason(result));
    return result == TLM_SUCCESS;
}

void relay(int port, int socket) {
    constexpr std::size_t longest_line = 255;
    std::string line;
    for (int key = 0; key != tn_gone && key != end_of_keys; key = wait_for_key(socket)) {
        if (key == '\r' || key == '\n') {
            if (line == "quit") break;
            if (!line.empty() && !send(port, line + "\n", true)) return;
            if (!line.empty()) tn_printf("\r\n");
            line.clear();
        } else if (key != 0 && line.size() < longest_line) {
            line += static_cast<char>(key);
            std::fputc(key, OS_THREAD_STDOUT_GET());
        }
        std::fflush(OS_THREAD_STDOUT_GET());
    }
    send(port, {logoff, sizeof logoff}, false);
}

} // namespace

int remote_shell(tn_session *session) {
    constexpr char stars[] = "\r\n**************************************";
    int port = 0;
    int channel = 0;
    if (std::sscanf(session->line, "%*s %d %d", &port, &channel) != 2) {
        tn_printf("Usage: telem_sh <port> <channel>\r\n"
                  "where <port> is com port 3 or 4 and <channel> is RS485 channel\r\n"
                  "e.g.\r\ntelem_sh 3 1\r\n");
        return 0;
    }
    if ((port != 3 && port != 4) || !ser_is_usable(port - 1)) {
        tn_printf("Port %d out of range\r\n\r\n", port);
        return 0;
    }
    constexpr std::uint32_t rs485 = 2;
    if (channel != 1 || (uart_interfaces(port - 1) & rs485) == 0) { // this board's have one pair
        tn_printf("Channel %d out of range\r\n\r\n", channel);
        return 0;
    }
    tn_printf("%s\r\nStarting remote shell (\"quit\" to exit)%s\r\n", stars, stars);
    std::fflush(OS_THREAD_STDOUT_GET());
    if (send(port - 1, logon, true)) relay(port - 1, session->socket);
    tn_printf("%s\r\nExiting remote shell%s\r\n", stars, stars);
    return 0;
}

} // namespace telemetry_frontend
