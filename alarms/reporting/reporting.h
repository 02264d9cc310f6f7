// Reports to alarm receiving centres. Whoever notes something here returns at once; "ADIAL"
// connects, and keeps what nobody has confirmed.
//
// Any thread.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <string>
#include <string_view>

// The settings, before the stored ones are read.
void reporting_vars_create();
// Starts "ADIAL".
void alm_dial_init();

void report_detector_repetitive(int detector);
void report_detector_stuck(int detector);
void report_detector_tamper(int detector, bool open_circuit);

struct zone_report {
    int zone = 0; // from 1; above 100 those of handlers
    std::string title, level;
    int camera = 0;     // the channel that was activated, from 1
    mask64 cameras = 0; // whose pictures belong to it
    std::uint32_t detectors = 0;
    std::uint32_t time = 0; // UTC seconds
    std::string preset;
    bool is_entry_route = false;
    bool is_motion = false;
    std::string metadata; // lines of the handler that raised it
};
void report_zone(const zone_report &report);
// Motion detection has found something in the picture of the camera, from 1.
void report_motion(int camera);

// Cameras of whose failures the centres aren't told, by their settings or since they fail too
// often.
mask64 report_silent_cameras();

// A report to somebody else than the centres: true once he has it. Waits for him.
bool report_deliver(const std::string &host, int port, const std::string &report);

void report_state_change();
void report_startup(const std::string &state_text);
// After the system was set or unset: nothing waits for a second detector any more.
void report_clear_confirmations();

// `alarm_reporting_mode`
enum reporting_mode : std::uint32_t {
    REPORT_REPETITIVE = 1,
    REPORT_STUCK = 2,
    REPORT_TAMPER = 4,
    REPORT_STARTUP = 8,
    REPORT_WITHOUT_PING = 16,
};
std::uint32_t reporting_mode();

// Settings that belong to reports and that others go by, in seconds; relay 0 is none.
std::uint32_t alarm_entry_time();
std::uint32_t alarm_exit_time();
int alarm_exit_relay();
// An alarm opens this relay in place of closing it.
bool zone_relay_rests_closed(int relay);

// Where a file of what alarms mustn't forget in a power cut lies: on the application drive, or on
// the flash drive of a unit that boots over the network, whose application drive is memory.
std::string alarm_memory_path(std::string_view name);

// What the responses of a zone, from 1, are set to.
struct zone_response {
    int camera = 0;
    std::uint32_t cameras = 0;
    int sound = 0;
    std::string level, script;
    int relay = 0, relay2 = 0;
    std::string relay_name, relay2_name;
    std::uint32_t relay_delay = 0, relay_duration = 0; // milliseconds
    struct {
        int camera = 0, preset = 0, delay = 0;
    } presets[4];
};
zone_response alarm_response(int zone);
mask64 alarm_response_cameras(int zone);
