/*
 * Keeps a protocol number for each serial port in atomics and collects the ports of one protocol
 * in a mask; a port out of range reads as 0, and protocol 0 has no ports.
 */
#include "telemetry/lines/lines.h"

#include "sysvars/serialset/serialset.h"

#include <array>
#include <atomic>

namespace {

std::array<std::atomic<int>, serial_port_count> protocols;

} // namespace

int tlm_port_protocol(int port) {
    return port >= 0 && port < serial_port_count ? protocols[port].load() : 0;
}

void tlm_set_port_protocol(int port, int protocol) {
    if (port >= 0 && port < serial_port_count) protocols[port] = protocol;
}

mask64 tlm_ports_of(int protocol) {
    mask64 ports = 0;
    for (int port = 0; port < serial_port_count; ++port)
        if (protocol != 0 && protocols[port] == protocol) mask64_set_bit(ports, port);
    return ports;
}
