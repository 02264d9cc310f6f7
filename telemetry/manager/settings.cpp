// The settings, and what follows from a change: "TLM_CONF" gives ports and cameras their protocols,
// lets motion detection look again and parks cameras.
#include "cameras/capabilities/capabilities.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/core/core.h"
#include "sysvars/peripherals/peripherals.h"
#include "sysvars/serialset/serialset.h"
#include "telemetry/lines/lines.h"
#include "telemetry/manager/internal.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

namespace telemetry {

settings set;

namespace {

constexpr int configuration_client = 0x6;
constexpr std::size_t address_size = 256;

std::atomic<bool> is_started{false};
std::atomic<bool> mode_changed{false};
std::atomic<std::uint64_t> new_ports{0};
std::atomic<std::uint64_t> new_cameras{0};
std::atomic<std::int64_t> offset{0}; // as cameras are addressed
kernel::semaphore work{0};

// Where a refused number gives way to the former one. Only setters use them, one at a time.
struct {
    std::array<int, serial_port_count> ports{};
    std::array<int, tlm_cameras> cameras{};
    mask64 telemetry_ports = 0;
} accepted;

sv_int verbose_setting;
char qv_address[address_size];

// ---------------------------------------------------------------- changes

// The port gets the protocol's line settings, where an installer may change them afterwards. Those
// that are loaded at the start are his already.
void use_line_settings(int port, const tlm_protocol &protocol) {
    constexpr int even = 2;
    const struct {
        const char *name;
        int value;
    } values[] = {
        {"baudrate", baud_of(protocol)},
        {"databits", protocol.data_bits},
        {"stopbits", protocol.stop_bits},
        {"parity", protocol.parity == even ? even : 0},
        {"port_iface", protocol.kind == TLM_RS485 ? 1 : 0},
    };
    for (const auto &each : values)
        set_sysvar_changed(str_printf("%s[%d]", each.name, port).c_str(),
                           std::to_string(each.value).c_str());
}

bool is_serial(int protocol) {
    const tlm_kind kind = tlm_protocol_table[protocol].kind;
    return kind == TLM_RS485 || kind == TLM_RS232;
}

// Whoever loads a form sets everything again. That stops no camera: only what differs from the
// setting, or from what scripts have made of it, is new.
void on_port_protocol(const sv_change &change) {
    sv_int &protocol = set.port_protocols[change.index];
    if (protocol != 0 && (protocol < 0 || protocol >= tlm_protocols || !is_serial(protocol))) {
        protocol = accepted.ports[change.index];
        return sv_refuse();
    }
    const int before = std::exchange(accepted.ports[change.index], protocol);
    if (!is_started) return;
    if (protocol == before && protocol == tlm_port_protocol(change.index)) return;
    if (protocol != 0 && protocol != before)
        use_line_settings(change.index, tlm_protocol_table[protocol]);
    new_ports |= std::uint64_t{1} << change.index;
    work.post();
}

void on_camera_protocol(const sv_change &change) {
    sv_int &protocol = set.protocols[change.index];
    tlm_protocol_info info;
    if (tlm_get_protocol_info(protocol, &info) != 0 || !info.usable) {
        protocol = accepted.cameras[change.index];
        return sv_refuse();
    }
    const int before = std::exchange(accepted.cameras[change.index], protocol);
    if (protocol == before && protocol == tlm_cam_protocol(change.index + 1)) return;
    new_cameras |= std::uint64_t{1} << change.index;
    work.post();
}

// Tells of every port.
void on_port_types() {
    const mask64 now = tlm_telemetry_ports();
    const mask64 before = std::exchange(accepted.telemetry_ports, now);
    if (now == before) return;
    for (int port = 0; port < serial_port_count; ++port)
        if (mask64_test_bit(now & ~before, port) && set.port_protocols[port] != 0)
            new_ports |= std::uint64_t{1} << port;
    tlm_kept_ports |= before & ~now;
    work.post();
}

void on_offset(const sv_change &) {
    work.post();
}

void on_activity_mode(const sv_change &) {
    mode_changed = true;
    work.post();
}

void on_park_time(const sv_change &change) {
    restart_park_timer(change.index);
}

void on_verbose(const sv_change &change) {
    tlm_set_verbose(change.number != 0);
}

// ---------------------------------------------------------------- TLM_CONF

void leave_ports() {
    for (int port = 0; port < serial_port_count; ++port) {
        const mask64 bit = mask64{1} << port;
        if ((tlm_kept_ports & bit) == 0) continue;
        stop_and([port](const tlm_camera &each) { return uses_port(each.protocol, port); },
                 [bit] { tlm_kept_ports &= ~bit; });
    }
}

void change_offset() {
    if (offset == set.offset) return;
    stop_and([](const tlm_camera &) { return true; }, [] { offset = set.offset; });
}

void change_ports() {
    const std::uint64_t changed = new_ports.exchange(0);
    for (int port = 0; port < serial_port_count; ++port) {
        if (!mask64_test_bit(changed, port)) continue;
        const int protocol = set.port_protocols[port];
        if (protocol == 0)
            tlm_release_port(port);
        else
            tlm_assign_port(port, 0, protocol);
        ser_set_port(port);
        // Their cameras haven't heard anything yet.
        for (int camera = 0; camera < tlm_cameras; ++camera)
            if (uses_port(set.protocols[camera], port)) new_cameras |= std::uint64_t{1} << camera;
    }
}

void change_cameras() {
    const std::uint64_t changed = new_cameras.exchange(0);
    for (int camera = 0; camera < tlm_cameras; ++camera) {
        if (!mask64_test_bit(changed, camera) ||
            (set.protocols[camera] == 0 && tlm_cam_protocol(camera + 1) == 0))
            continue;
        if (tlm_change_protocol(camera, configuration_client, set.protocols[camera]) ==
            TLM_CAMERA_BUSY)
            new_cameras |= std::uint64_t{1} << camera;
        if (camera < sys_camera_count()) capability_str_update_config_strs(camera + 1);
    }
}

void configure(std::intptr_t, void *) {
    constexpr std::int64_t second_ms = 1000;
    for (;;) {
        leave_ports();
        change_offset();
        change_ports();
        change_cameras();
        if (mode_changed.exchange(false)) change_activity_mode();
        check_vmd_timers();
        park_idle_cameras();
        work.wait(second_ms);
    }
}

// ---------------------------------------------------------------- a dome's own settings

// Anybody else steers before this.
int read_setting(int dome, const char *name, char *reply, std::size_t size) {
    constexpr int client = 0x1;
    std::array<char, 1024> value{};
    if (tlm_read_dome_variable(dome, client, name, value.data(), value.size()) != TLM_SUCCESS)
        return -1;
    strncpy_term({reply, size}, std::string(name) + "=" + value.data());
    return 0;
}

// ---------------------------------------------------------------- addresses

// Of the cameras and one more, which an offset reaches.
std::array<sv_int, tlm_cameras + 1> aliases;

// "N=M": camera N answers at the address of camera M.
void load_aliases() {
    for (int n = 0; n < static_cast<int>(aliases.size()); ++n) aliases[n] = n;
    const auto text = fs_read_text("/appdrive/etc/tlm_cam_alias.ini");
    if (!text) return;
    for (const std::string &line : text_lines(*text)) {
        int camera = 0;
        int address = 0;
        if (std::sscanf(line.c_str(), "%d=%d", &camera, &address) != 2 || camera < 1 ||
            camera > static_cast<int>(aliases.size()) || address < 1)
            continue;
        log_printf(LOG_DEBUG, "TLM_DRV: cam %d => %d\n", camera, address);
        aliases[camera - 1] = address - 1;
    }
}

} // namespace

int address_of(int camera) {
    const std::int64_t place = camera + offset;
    if (place < 0 || place > 0xffff) return -1;
    return place < static_cast<int>(aliases.size()) ? aliases[place].load()
                                                    : static_cast<int>(place);
}

} // namespace telemetry

using namespace telemetry;

void add_telem_sysvars() {
    constexpr int number = SV_SIGNED;
    constexpr int for_each = SV_SIGNED | SV_INDEXED;
    for (sv_int &preset : set.park_presets) preset = 1;
    static const sv_definition table[] = {
        {"telm_cam_protocol", for_each, set.protocols.data(), 4, tlm_cameras, on_camera_protocol,
         "The language in which each camera is steered: a number of telm_protocol_num, 0 for none"},
        {"telm_port_protocol", for_each | SV_SETS_OTHERS, set.port_protocols.data(), 4,
         serial_port_count, on_port_protocol,
         "The same for each serial port whose port_type is telemetry; it also sets the port's baud "
         "rate, parity and interface"},
        {"telm_offset", number, &set.offset, 4, 1, on_offset,
         "Added to the camera's number to form its address on the line. Lines \"N=M\" of "
         "/appdrive/etc/tlm_cam_alias.ini give camera N the address of camera M"},
        {"activity_mode", number, &set.activity_mode, 4, 1, on_activity_mode,
         "Motion detection of cameras that turn: 0 none from the first movement until the camera "
         "is "
         "at its park preset, 1 none while it moves, 2 always"},
        {"telm_park_preset", for_each, set.park_presets.data(), 4, tlm_cameras, nullptr,
         "The preset to which a camera goes when nobody steers it any more"},
        {"telm_park_timeout", for_each, set.park_minutes.data(), 4, tlm_cameras, on_park_time,
         "After how many minutes; 0 for never"},
        {"tlm_fixed_zoom_speed", for_each, set.fixed_zoom_speeds.data(), 4,
         static_cast<int>(set.fixed_zoom_speeds.size()), nullptr,
         "0 zooms as fast as asked for, -1 tells the camera no speed"},
        {"tlm_verbose_debug", number, &verbose_setting, 4, 1, on_verbose,
         "1: every key and frame goes into the log"},
        {"tlm_ip", SV_STRING, qv_address, address_size, 1, nullptr,
         "The unit that steers cameras of protocol 33 which aren't network cameras of their own; "
         "\"ADDRESS\" or \"ADDRESS:PORT\""},
        {"tlm_flags", for_each | SV_READ_ONLY | SV_NO_STORE, set.flags.data(), 4, tlm_cameras,
         nullptr,
         "Bits of each camera: 1, 2, 4 outputs 1 to 3, 16 output 5 or a patrol, 32 output "
         "4 or an autopan"},
    };
    sv_register(SV_TELEM, table);
    list_protocols();
    std::vector<const tlm_ops *> drivers{nullptr}; // some speak several protocols
    for (const tlm_protocol &each : tlm_protocol_table) {
        if (std::ranges::find(drivers, each.ops) != drivers.end()) continue;
        each.ops->register_variables();
        drivers.push_back(each.ops);
    }
}

int tlm_system_init() {
    constexpr std::size_t stack_size = 16384;
    constexpr int priority = 10;
    if (is_started.exchange(true)) {
        log_printf(LOG_DEBUG, "TLM_MGR: Telemetry initialisation call ignored - system already "
                              "initialised\n");
        return TLM_BAD_CONTEXT;
    }
    load_aliases();
    offset = set.offset;
    accepted.telemetry_ports = tlm_telemetry_ports();
    ser_watch_usages(on_port_types);
    capability_calls.telemetry_protocol = tlm_cam_protocol;
    sv_install_peripheral(SV_DOME, "dome", read_setting);
    for (int port = 0; port < serial_port_count; ++port)
        if (set.port_protocols[port] != 0) tlm_assign_port(port, 0, set.port_protocols[port]);
    for (int camera = 0; camera < tlm_cameras; ++camera) restart_park_timer(camera);
    return create_task("TLM_CONF", configure, 0, nullptr, stack_size, priority) != nullptr
               ? TLM_SUCCESS
               : +TLM_INIT_FAIL;
}
