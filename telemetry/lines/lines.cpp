/*
 * Keeps a protocol number for each serial port and leads scripts and questions to the lines of
 * those ports. A script is copied into the queue of every line that carries its protocol and the
 * caller goes on; a question goes to one line and the caller waits there for the answer. The
 * protocol numbers and the verbose flag are atomics, so they need no lock.
 */
#include "telemetry/lines/lines.h"

#include "telemetry/lines/internal.h"

using namespace telemetry_lines;

namespace {

std::array<std::atomic<int>, serial_port_count> protocols;
std::atomic<bool> verbose{false};

bool is_set_up(int port) {
    const std::uint32_t usage = ser_usage(port);
    return ser_is_usable(port) && (usage == SERIAL_TELEMETRY || usage == SERIAL_SPARE_TELEMETRY);
}

// They stay until the unit restarts, and so do their senders.
line &line_of(int port) {
    // A static is initialised once even when several threads arrive together, so all of them get
    // the same lines. No task runs yet: a line starts its sender at the first wake.
    static std::array<line *, serial_port_count> *const lines = [] {
        auto *const all = new std::array<line *, serial_port_count>;
        for (int n = 0; n < serial_port_count; ++n) (*all)[n] = new line(n);
        return all;
    }();
    // The port isn't checked here; callers have to do it.
    return *(*lines)[port];
}

} // namespace

std::atomic<mask64> tlm_kept_ports{0};

bool telemetry_lines::is_telemetry(int port) {
    return is_set_up(port) || mask64_test_bit(tlm_kept_ports, static_cast<unsigned>(port));
}

// Unlike is_telemetry(), this leaves out the ports that are merely kept for stopping cameras.
mask64 tlm_telemetry_ports() {
    mask64 ports = 0;
    for (int port = 0; port < serial_port_count; ++port)
        if (is_set_up(port)) mask64_set_bit(ports, port);
    return ports;
}

int tlm_port_protocol(int port) {
    return port >= 0 && port < serial_port_count ? protocols[port].load() : 0;
}

void tlm_set_port_protocol(int port, int protocol) {
    if (port >= 0 && port < serial_port_count) protocols[port] = protocol;
}

mask64 tlm_ports_of(int protocol) {
    mask64 ports = 0;
    for (int port = 0; port < serial_port_count; ++port)
        if (protocol != 0 && protocols[port] == protocol && is_telemetry(port))
            mask64_set_bit(ports, port);
    // The newer model's lines take the older one, too, unless that has a line of its own: there
    // may be cameras with the same numbers on both.
    if (ports == 0 && protocol == TLM_PANASONIC_CS600) return tlm_ports_of(TLM_PANASONIC_CS850);
    return ports;
}

int tlm_send(int protocol, int camera, const tlm_script &script, bool ends_motion) {
    const mask64 ports = tlm_ports_of(protocol);
    if (ports == 0) return TLM_NO_PORT;
    // The sender uses the camera as an index, so a bad number must not reach the queue.
    if (camera < 0 || camera >= tlm_cameras) return TLM_BAD_PARAMETER;
    // One full line doesn't keep the script from the others: the last failure is returned, though
    // some ports may have taken it.
    int result = TLM_SUCCESS;
    for (int port = 0; port < serial_port_count; ++port)
        if (mask64_test_bit(ports, port))
            if (const int failed = line_of(port).queue({camera, script, ends_motion}); failed != 0)
                result = failed;
    return result;
}

int tlm_exchange(int port, std::span<const std::uint8_t> frame, std::uint32_t timeout_ms,
                 const tlm_answer_reader &is_whole, std::vector<std::uint8_t> &answer,
                 std::span<const std::uint8_t> name) {
    if (port < 0 || port >= serial_port_count || !is_telemetry(port)) return TLM_NO_PORT;
    return line_of(port).exchange(frame, timeout_ms, is_whole, answer, name);
}

bool tlm_verbose() {
    return verbose;
}

void tlm_set_verbose(bool on) {
    verbose = on;
}
