// The cameras that turn: what each of them does, who steers it, and the only way to their drivers.
//
// Cameras count from 0. A client is a number that names who asks; its low byte is his priority, 1
// to 6. Whoever asks last steers, but for a second after each request only somebody of higher
// priority takes the camera over, and it stops first. Results are those of telemetry/protocols.
//
// For threads. A request waits for the one before, which may wait for a dome's answer.
#pragma once

#include "telemetry/protocols/protocols.h"

#include <cstddef>
#include <cstdint>
#include <span>

// ---------------------------------------------------------------- start

// Creates the settings; before the stored ones are read.
void add_telem_sysvars();
// Gives ports and cameras their protocols and stops whatever moves, in the background. 0, or -8
// when it has been called before.
int tlm_system_init();

// ---------------------------------------------------------------- steering

// Bits of tlm_motion: first the stops, then the starts.
int tlm_motion_control(int camera, int client, std::uint32_t motion);

enum tlm_axis : int { TLM_AXIS_PAN, TLM_AXIS_TILT, TLM_AXIS_ZOOM, TLM_AXIS_FOCUS };
// 0 to 15, or -1 for the protocol's usual one.
int tlm_speed_control(int camera, int client, int axis, int speed);

enum tlm_preset_action : int { TLM_PRESET_GOTO, TLM_PRESET_STORE, TLM_PRESET_CLEAR };
int tlm_preset_control(int camera, int client, int preset, int action);
int tlm_preset_function(int camera, int client, int function, int state);

// Tours of the dome itself. `toggle` starts one unless one runs already. `by_command` is for domes
// whose tours are started by the other kind's command.
enum tlm_tour_action : int { TLM_TOUR_STOP, TLM_TOUR_START, TLM_TOUR_TOGGLE, TLM_TOUR_BY_COMMAND };
int tlm_patrol(int camera, int client, int action, int number);
int tlm_autopan(int camera, int client, int action, int number);

enum tlm_aux_action : int { TLM_AUX_OFF, TLM_AUX_ON, TLM_AUX_TOGGLE, TLM_AUX_PULSE };
int tlm_aux_control(int camera, int client, int action, int output); // output 1 to 15
int tlm_aux_on(int camera, int client, int output);
int tlm_aux_toggle(int camera, int client, int output);
int tlm_aux_pulse(int camera, int client, int output);

int tlm_auto_focus(int camera, int client);
int tlm_auto_iris(int camera, int client);
int tlm_colour_mono(int camera, int client);

// 0 to 999 of the dome's whole way.
int tlm_absolute_pan_tilt(int camera, int client, int pan, int tilt);
int tlm_relative_pan_tilt(int camera, int client, int pan, int tilt); // 0 to 100
int tlm_relative_zoom(int camera, int client, int percent);           // -99 to 99, not 0

// ---------------------------------------------------------------- setting a dome up

int tlm_menu_on(int camera, int client);
int tlm_menu_exit(int camera, int client);
int tlm_menu_cursor(int camera, int client, int key); // 2 up, 8 down, 4 left, 6 right
int tlm_menu_select(int camera, int client, int value);
int tlm_menu_numeric_key(int camera, int client, int key);

int tlm_define_zone(int camera, int client, int zone, int stage); // 0 begins, 1 ends it
int tlm_set_origin(int camera, int client);
int tlm_reset_dome(int camera, int client, int mode); // 1 is the stronger reset

// A variable's text. It is empty after a failure.
int tlm_read_dome_variable(int camera, int client, const char *name, char *buffer,
                           std::size_t size);
// Lines "name=value".
int tlm_write_dome_variable(int camera, int client, const char *text, std::size_t length);

// ---------------------------------------------------------------- the rest

int tlm_select_monitor(int camera, int client, int monitor);
int tlm_alarm_state(int camera, int client, int state);
int tlm_raw_command(int camera, int client, const char *text, int value);

// ---------------------------------------------------------------- protocols and ports

int tlm_change_protocol(int camera, int client, int protocol);
int tlm_init_cameras(int client, std::span<const int> protocols); // one for each camera
int tlm_assign_port(int port, int unused, int protocol);
int tlm_release_port(int port);

// Of a camera counted from 1; 0 for none.
int tlm_cam_protocol(int camera);

// ---------------------------------------------------------------- what cameras do

struct tlm_camera_state {
    int protocol = 0;
    int aux = 0; // bit n: output n is on
    bool menu_open = false;
    int patrol = 0, autopan = 0; // 0 for none
    std::uint32_t motion = 0;
    int preset = -1; // where it was sent last
    int owner = 0;   // the client who steers it, 0 for none
};
int tlm_get_camera_state(int camera, tlm_camera_state *state);
// The camera as drivers see it.
int tlm_get_camera(int camera, tlm_camera *copy);
// What another unit tells of a camera that it steers.
int tlm_take_remote_state(int camera, const tlm_camera_state &state);

// Called with the camera whenever its `tlm_flags` change, on the thread of whoever steers. 0 or -1.
int tlm_register_update(void (*callback)(int camera));

// Whoever detects motion in pictures looks away from a camera that moves. The former handler.
using tlm_vmd_handler = void (*)(int camera, bool inhibit);
tlm_vmd_handler tlm_set_vmd_handler(tlm_vmd_handler handler);
int tlm_inhibit_vmd(int camera, int on);

// Into the log.
void tlm_status_dump(int camera);

// Sends bytes as they are on a line and, with `wait`, prints what comes back within three seconds.
int tlm_debug_packet(const void *data, std::size_t length, int port, bool wait);

// ---------------------------------------------------------------- for scripts

struct tlm_api {
    int (*change_protocol)(int camera, int client, int protocol);
    int (*init_cameras)(int client, std::span<const int> protocols);
    int (*assign_port)(int port, int unused, int protocol);
    int (*release_port)(int port);
    int (*select_monitor)(int camera, int client, int monitor);
    int (*motion)(int camera, int client, std::uint32_t motion);
    int (*speed)(int camera, int client, int axis, int speed);
    int (*aux_control)(int camera, int client, int action, int output);
    int (*aux_toggle)(int camera, int client, int output);
    int (*aux_pulse)(int camera, int client, int output);
    int (*aux_on)(int camera, int client, int output);
    int (*autopan)(int camera, int client, int action, int number);
    int (*patrol)(int camera, int client, int action, int number);
    int (*preset_control)(int camera, int client, int preset, int action);
    int (*alarm_state)(int camera, int client, int state);
    int (*define_zone)(int camera, int client, int zone, int stage);
    int (*relative_pan_tilt)(int camera, int client, int pan, int tilt);
    int (*relative_zoom)(int camera, int client, int percent);
    int (*raw_command)(int camera, int client, const char *text, int value);
};
extern const tlm_api tlm_api_table;
