// The languages of cameras that turn: 40 protocols, and what a driver does for each.
//
// A driver turns a request into frames and stands in one file of telemetry/drivers, which ends with
// its tlm_ops. The manager calls one operation at a time ("TLM_CMD"); drivers need no locks for
// what only their operations use.
#pragma once

#include "runtime/numbers/numbers.h"
#include "telemetry/lines/script.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// ---------------------------------------------------------------- results

enum tlm_result : int {
    TLM_SUCCESS = 0,
    TLM_BAD_PARAMETER = -1,
    TLM_CAMERA_BUSY = -2,
    TLM_OFF = -3,
    TLM_IN_QUEUE_FULL = -4,
    TLM_OUT_QUEUE_FULL = -5,
    TLM_UNSUPPORTED = -6,
    TLM_BAD_PROTOCOL = -7,
    TLM_BAD_CONTEXT = -8,
    TLM_INIT_FAIL = -9,
    TLM_NO_PORT = -10,
    TLM_PORT_NOT_CONFIGURED = -11,
    TLM_TIMEOUT = -12,
    TLM_COMMS_FAILURE = -13,
    TLM_INTERFACE_MISMATCH = -14,
    TLM_BAD_RESPONSE = -15,
    TLM_BAD_RESPONSE_LRC = -16,
    TLM_UNEXPECTED_RESPONSE = -17,
    TLM_MISC_ERROR = -18,
};
const char *tlm_reason(int result);

// ---------------------------------------------------------------- cameras

enum tlm_motion : std::uint32_t {
    TLM_STOP_PAN = 0x1,
    TLM_STOP_TILT = 0x2,
    TLM_STOP_FOCUS = 0x4, // and iris
    TLM_STOP_ZOOM = 0x8,
    TLM_STOP_ALL = 0x10,
    TLM_IRIS_OPEN = 0x40,
    TLM_IRIS_CLOSE = 0x80,
    TLM_PAN_LEFT = 0x100,
    TLM_PAN_RIGHT = 0x200,
    TLM_TILT_UP = 0x400,
    TLM_TILT_DOWN = 0x800,
    TLM_FOCUS_NEAR = 0x1000,
    TLM_FOCUS_FAR = 0x2000,
    TLM_ZOOM_IN = 0x4000,
    TLM_ZOOM_OUT = 0x8000,

    TLM_IRIS = 0xc0,
    TLM_PAN = 0x300,
    TLM_TILT = 0xc00,
    TLM_FOCUS = 0x3000,
    TLM_ZOOM = 0xc000,
};

inline constexpr int tlm_cameras = 64;

// One camera as drivers see it. `motion` already holds what the request asks for: an operation that
// starts or stops a movement builds its frame from the whole of it.
struct tlm_camera {
    int index = 0;    // from 0
    int protocol = 0; // its number
    int address = 0;  // on the line, from 0: the alias table and `telm_offset` are in it
    std::uint32_t motion = 0;
    int pan_speed = 0, tilt_speed = 0, zoom_speed = 15, focus_speed = 15; // 0 to 15
    int fixed_zoom_speed = 0;    // of the setting: -1 no zoom speeds, 0 as asked
    int patrol = 0, autopan = 0; // what runs while the operation is called, 0 for none
    bool menu_open = false;
};

// ---------------------------------------------------------------- drivers

struct tlm_request {
    const tlm_camera &camera;
    int value = 0;              // a preset, tour, speed, output, zone or key
    int state = 0;              // on or off, a stage or a mode
    std::string_view text = {}; // of raw commands and variables
};

// Fills the script, and returns a tlm_result. What must wait for a camera's answer does so with
// tlm_exchange (telemetry/lines) instead, and leaves the script empty.
using tlm_operation = int (*)(const tlm_request &request, tlm_script &script);

constexpr int tlm_unsupported(const tlm_request &, tlm_script &) {
    return TLM_UNSUPPORTED;
}
constexpr int tlm_nothing_to_do(const tlm_request &, tlm_script &) {
    return TLM_SUCCESS;
}

// The steps of a firmware download (telemetry/download), which gives their data.
enum tlm_download_step : int {
    TLM_DOWNLOAD_TRANSFER,
    TLM_DOWNLOAD_BLOCK,
    TLM_DOWNLOAD_ABORT,
    TLM_DOWNLOAD_UPGRADE,
};

// What isn't named answers "Unsupported Cmd". The order is the one in which protocols number their
// operations.
struct tlm_ops {
    tlm_operation init = tlm_nothing_to_do;         // a camera has just been given this protocol
    tlm_operation select_monitor = tlm_unsupported; // value: the monitor
    tlm_operation select_camera = tlm_nothing_to_do;
    tlm_operation aux_control = tlm_unsupported; // value: output 1 to 15; state: on
    tlm_operation goto_preset = tlm_unsupported;
    tlm_operation store_preset = tlm_unsupported;
    tlm_operation sequence_control = tlm_unsupported; // state
    tlm_operation stop_patrol = tlm_unsupported;      // value: the dome's tour to run, 0 for none
    tlm_operation zoom_in = tlm_unsupported;
    tlm_operation zoom_out = tlm_unsupported;
    tlm_operation zoom_stop = tlm_unsupported;
    tlm_operation focus_near = tlm_unsupported;
    tlm_operation focus_far = tlm_unsupported;
    tlm_operation focus_stop = tlm_unsupported;
    tlm_operation iris_open = tlm_unsupported;
    tlm_operation iris_close = tlm_unsupported;
    tlm_operation iris_stop = tlm_unsupported;
    tlm_operation pan_left = tlm_unsupported;
    tlm_operation pan_right = tlm_unsupported;
    tlm_operation pan_stop = tlm_unsupported;
    tlm_operation tilt_up = tlm_unsupported;
    tlm_operation tilt_down = tlm_unsupported;
    tlm_operation tilt_stop = tlm_unsupported;
    tlm_operation stop_all = tlm_unsupported;
    tlm_operation raw_command = tlm_unsupported; // text, value
    tlm_operation tilt_speed = tlm_unsupported;  // value: 0 to 15, already in the camera
    tlm_operation pan_speed = tlm_unsupported;
    tlm_operation zoom_speed = tlm_unsupported;
    tlm_operation focus_speed = tlm_unsupported;
    tlm_operation release_camera = tlm_nothing_to_do;   // it leaves this protocol
    tlm_operation patrol_goto_preset = tlm_unsupported; // value: the dome's own scan, 0 ends it
    tlm_operation clear_preset = tlm_unsupported;
    tlm_operation alarm_state = tlm_unsupported; // state
    tlm_operation auto_zoom = tlm_unsupported;
    tlm_operation auto_focus = tlm_unsupported;
    tlm_operation auto_iris = tlm_unsupported;
    tlm_operation menu_on = tlm_unsupported;
    tlm_operation menu_exit = tlm_unsupported;
    tlm_operation menu_cursor_up = tlm_unsupported;   // key 2
    tlm_operation menu_cursor_down = tlm_unsupported; // key 8
    tlm_operation menu_cursor_left = tlm_unsupported;
    tlm_operation menu_cursor_right = tlm_unsupported;
    tlm_operation menu_select = tlm_unsupported;      // value
    tlm_operation menu_numeric_key = tlm_unsupported; // value
    tlm_operation status_poll = tlm_unsupported;      // 1: the dome's menu is open
    tlm_operation patrol_select = tlm_unsupported;    // value, 0 for none
    tlm_operation autopan_select = tlm_unsupported;   // value, 0 for none
    tlm_operation define_zone = tlm_unsupported;      // value: the zone; state: 0 begins, 1 ends it
    tlm_operation reset_dome = tlm_unsupported;       // state: 1 is the stronger one
    tlm_operation colour_mono = tlm_unsupported;
    tlm_operation preset_function = tlm_unsupported; // value, state

    // Domes that know where they look. Value: pan or zoom; state: tilt.
    tlm_operation absolute_pan_tilt = tlm_unsupported;
    tlm_operation relative_pan_tilt = tlm_unsupported;
    tlm_operation relative_zoom = tlm_unsupported;
    tlm_operation set_origin = tlm_unsupported;
    tlm_operation write_variable = tlm_unsupported;                        // text: "name=value"
    int (*read_variable)(const tlm_request &request, std::string &value) = // text: its name
        [](const tlm_request &, std::string &) -> int { return TLM_UNSUPPORTED; };

    // 0 when the dome accepts the step, its own status above 0, or a tlm_result. None: it takes no
    // firmware. Called by the download's thread, beside the operations.
    int (*download)(const tlm_camera &dome, tlm_download_step step,
                    std::span<const std::uint8_t> data) = nullptr;

    // The driver's own settings, registered with those of the telemetry.
    void (*register_variables)() = [] {};
};

// ---------------------------------------------------------------- the registry

enum tlm_kind : int { TLM_BUILT_IN, TLM_COAX, TLM_RS485, TLM_RS232, TLM_IP };

struct tlm_protocol {
    const char *name = "";
    tlm_kind kind = TLM_BUILT_IN;
    const tlm_ops *ops = nullptr; // none: not usable
    int poll_mode = 0; // 0 no menus, 1 menus, asked for before a camera is taken over, 2 menus
    int value_a = 0, value_b = 0, value_c = 0;
    int default_speed = 0;
    int baud_index = 0;                           // 1200, 2400, ... 38400, 57600, 115200
    int data_bits = 0, stop_bits = 0, parity = 0; // parity 2 is even
    const char *data_file = nullptr;
};
inline constexpr int tlm_protocols = 40;
extern const tlm_protocol tlm_protocol_table[tlm_protocols];

enum : int {
    TLM_QV_RS232 = 6,
    TLM_BBV_RS485,
    TLM_TRESSA,
    TLM_QV_RS485,
    TLM_ERNITEC,
    TLM_JVC,
    TLM_KALATEL,
    TLM_MARKMERCER,
    TLM_PANASONIC_CS600,
    TLM_PANASONIC_CS850,
    TLM_PELCO_P,
    TLM_PELCO_D,
    TLM_PHILIPS,
    TLM_SAMSUNG,
    TLM_SANYO,
    TLM_SENSORMATIC,
    TLM_ULTRAK,
    TLM_VANTAGE,
    TLM_VICON = 25,
    TLM_CORBEL,
    TLM_PHILIPS_232,
    TLM_VCL_MATRIX = 31,
    TLM_SONY_232,
    TLM_QV_IP,
    TLM_AXIS_IP,
    TLM_JVC_IP,
    TLM_SONY_IP,
    TLM_PSIA_IP = 38,
    TLM_QV_DOME,
};

struct tlm_protocol_info {
    char name[31];
    int kind;
    std::uint64_t ports_assigned;
    int poll_mode, value_a, value_b, value_c;
    char data_file[31];
    int baud_index, data_bits, stop_bits, parity;
    bool usable;
};
// -1 for a number outside 0 to 39.
int tlm_get_protocol_info(int protocol, tlm_protocol_info *info);
