// The servers behind the inputs: a task for each serial port, and a listener for each TCP port.
#include "alarms/rstext/rstext.h"

#include "alarms/rstext/source.h"
#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cmd/daemons/daemons.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/threads/threads.h"
#include "sysvars/serialset/serialset.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <string>
#include <utility>
#include <vector>

#include <netinet/in.h>
#include <sys/socket.h>

namespace rstext {

namespace {

constexpr int priority = 10;
constexpr std::size_t stack_size = 16 * 1024;
constexpr int longest_nap_ticks = 20;

constexpr std::uint32_t settings_changed = 1;
os_event_flags events;
std::atomic<bool> is_running{false};

void look_again() {
    if (is_running) os_event_flag_set(&events, settings_changed, OS_EVENT_OR);
}

// ---------------------------------------------------------------- serial ports

bool is_for_text(int port) {
    const std::uint32_t usage = ser_usage(port);
    return usage == SERIAL_TEXT || usage == SERIAL_RETAIL;
}

void serve_port(int port, int line) {
    text_feed feed({source_kind::serial, static_cast<std::uint32_t>(port)});
    std::array<std::uint8_t, 512> bytes{};
    for (int nap = 1; is_for_text(port);) {
        const int count = posix::read(line, bytes.data(), bytes.size());
        if (count > 0) {
            feed.take({bytes.data(), static_cast<std::size_t>(count)});
            nap = 1;
        } else {
            OS_SLEEP(nap);
            nap = std::min(nap + 1, longest_nap_ticks);
        }
    }
}

void serial_server(std::intptr_t number, void *) {
    const int port = static_cast<int>(number);
    const std::string path = "/tool/COM" + std::to_string(port + 1);
    const int line = posix::open(path.c_str(), posix::RDONLY);
    if (line < 0) {
        log_printf(LOG_DEBUG, "RS: Failed to open %s\n", path.c_str());
        ser_release(port);
        return;
    }
    ser_set_port(port);
    serve_port(port, line);
    posix::close(line);
    log_printf(LOG_DEBUG, "RS: Closing rs_serial_server on %s\n", path.c_str());
    ser_release(port);
    look_again(); // its usage may have come back meanwhile
}

void start_serial_server(int port) {
    if (!ser_is_usable(port)) {
        log_printf(LOG_DEBUG,
                   "RS: attempting to configure serial port %d, not enabled on this system\n",
                   port);
        return;
    }
    if (!is_for_text(port)) {
        log_printf(LOG_DEBUG,
                   "RS: Attempting to configure input on serial port %d. Port not defined for this "
                   "use.\n",
                   port);
        return;
    }
    // The log and its console keep their port until the next start, whatever its usage is now.
    const bool is_debug_port = port + 1 == hw_config.debug_port;
    const serial_owner owner =
        is_debug_port ? serial_owner::nobody : ser_claim(port, serial_owner::text);
    if (is_debug_port || owner != serial_owner::nobody) {
        log_printf(LOG_DEBUG,
                   "RS: Conflict detected with use of serial port %d. No RS server started.\n",
                   port);
        if (owner == serial_owner::paths)
            log_printf(LOG_DEBUG,
                       "RS: Check file %s:/etc/paths.ini for conflicting use on port %d.\n",
                       eeprom_boot.appdrive, port);
        return;
    }
    log_printf(LOG_DEBUG, "RS: Initialising RS server on serial port %d\n", port);
    if (create_task("RSSERVER", serial_server, port, nullptr, stack_size, priority) != nullptr)
        return;
    log_printf(LOG_DEBUG, "RS: out of memory\n");
    ser_release(port);
}

// ---------------------------------------------------------------- TCP ports

// A listener stays until the unit restarts.
struct ethernet_server {
    int port;
    bool is_wanted;
};
constexpr std::size_t most_ethernet_servers = 32;
std::vector<ethernet_server> ethernet_servers; // the task's own

void serve_connection(int socket, const daemon_entry &entry) {
    text_feed feed({source_kind::ethernet, static_cast<std::uint32_t>(entry.port)});
    std::array<std::uint8_t, 1024> bytes{};
    for (;;) {
        ssize_t count = 0;
        {
            kernel::outside_kernel waiting;
            count = recv(socket, bytes.data(), bytes.size(), 0);
        }
        if (count <= 0) return;
        feed.take({bytes.data(), static_cast<std::size_t>(count)});
    }
}

void start_ethernet_server(std::uint32_t wanted) {
    constexpr std::array<std::uint32_t, 2> reserved = {21, 5050};
    const int port = static_cast<int>(wanted);
    if (wanted == 0 || wanted > 65535 || std::ranges::count(reserved, wanted) > 0) {
        log_printf(LOG_DEBUG, "RS: Invalid Ethernet port number %d\n", port);
        return;
    }
    if (daemon_has_port(port)) {
        log_printf(LOG_DEBUG,
                   "RS: Conflict with use of Ethernet port number %d. RS server not started.\n",
                   port);
        return;
    }
    if (ethernet_servers.size() == most_ethernet_servers) {
        log_printf(LOG_DEBUG,
                   "RS: Unable to add new Ethernet port %d, maximum number of RS Ethernet ports "
                   "reached.\n",
                   port);
        log_printf(LOG_DEBUG,
                   "RS: System may require reset to remove unused Ethernet RS servers.\n");
        return;
    }
    daemon_entry entry;
    entry.name = "rs" + std::to_string(port);
    entry.port = port;
    entry.handler = serve_connection;
    entry.stack_size = stack_size;
    if (daemon_start(entry) != 0) return;
    ethernet_servers.push_back({port, true});
    log_printf(LOG_DEBUG, "RS: RS ethernet server started on port %d\n", port);
}

void tell_what_is_wanted() {
    for (ethernet_server &server : ethernet_servers) {
        const source own{source_kind::ethernet, static_cast<std::uint32_t>(server.port)};
        bool is_wanted = false;
        for (std::size_t input = 0; input < input_count; ++input)
            is_wanted |= source_of(input) == own;
        if (is_wanted == server.is_wanted) continue;
        server.is_wanted = is_wanted;
        log_printf(LOG_DEBUG,
                   is_wanted ? "RS: RS server on Ethernet port %d now back in use.\n"
                             : "RS: RS server on Ethernet port %d no longer required. Will remain "
                               "active until system reset.\n",
                   server.port);
    }
}

// ---------------------------------------------------------------- the inputs

bool has_server(const source &from) {
    const int port = static_cast<int>(from.port);
    if (from.kind == source_kind::ethernet)
        return std::ranges::find(ethernet_servers, port, &ethernet_server::port) !=
               ethernet_servers.end();
    return from.port < serial_port_count && ser_owner(port) == serial_owner::text;
}

void start_server(const source &from) {
    if (from.kind == source_kind::serial) start_serial_server(static_cast<int>(from.port));
    if (from.kind == source_kind::ethernet) start_ethernet_server(from.port);
}

// A source that was refused is tried again whenever settings change.
void serve_inputs() {
    static std::array<source, input_count> served;
    for (std::size_t input = 0; input < input_count; ++input) {
        const source from = source_of(input);
        const bool is_new = std::exchange(served[input], from) != from;
        if (!has_server(from))
            start_server(from);
        else if (is_new && from.kind == source_kind::serial)
            log_printf(LOG_DEBUG,
                       "RS: Serial port %d already configured for RS. Using existing server.\n",
                       static_cast<int>(from.port));
    }
    tell_what_is_wanted();
}

void rs_task(std::intptr_t, void *) {
    for (;;) {
        serve_inputs();
        std::uint32_t ignored = 0;
        OS_EVENT_FLAG_WAIT(&events, settings_changed, OS_EVENT_ANY | OS_EVENT_CONSUME, &ignored);
    }
}

} // namespace

} // namespace rstext

using namespace rstext;

void rs_create_variables() {
    constexpr int flags = SV_UNSIGNED | SV_INDEXED;
    constexpr int count = input_count;
    const auto on_source = [](const sv_change &) { look_again(); };
    const sv_definition variables[] = {
        {"ti_input_port_type", flags, inputs.kinds.data(), 4, count, on_source,
         "Where each text input has its text from: 0 nowhere, 1 a serial port, 2 a TCP port"},
        {"ti_input_port", flags, inputs.ports.data(), 4, count, on_source,
         "The serial port, COM1 being 0, or the number of the TCP port"},
        {"ti_text_filter", flags, inputs.filters.data(), 4, count, nullptr,
         "0: text without the commands of receipt printers; 20: of matrix printers; 9: with them; "
         "1: everything"},
    };
    sv_register(SV_TEXT, variables);
}

void rs_init() {
    log_printf(LOG_DEBUG, "RS: Starting initialisation of RS module\n");
    if (OS_EVENT_FLAG_CREATE(&events, "rs") != 0) {
        log_printf(LOG_DEBUG, "RS: Couldn't create event group\n");
        return;
    }
    is_running = true;
    ser_watch_usages(look_again);
    if (create_task("RS", rs_task, 0, nullptr, stack_size, priority) == nullptr)
        log_printf(LOG_DEBUG, "RS: Failed to start task. RS module not operational\n");
}
