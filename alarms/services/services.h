// What the alarms need of services beside them. Each service sets its own entries when it starts;
// until then the defaults refuse or do nothing, and whoever called says so in the log.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>
#include <string>

struct alarm_mail {
    std::string address, subject, body;
    std::string picture; // the path of a picture to attach, or ""
    bool is_thumbnail = false;
};

struct alarm_upload {
    std::string host, user, password, folder;
    std::string file; // the path of what goes there
    int port = 21;
};

// 0 or a positive number for done or taken, negative for refused.
struct alarm_services {
    int (*send_mail)(const alarm_mail &mail) = [](const alarm_mail &) { return -1; };
    int (*upload)(const alarm_upload &upload) = [](const alarm_upload &) { return -1; };
    int (*send_sms)(const std::string &text) = [](const std::string &) { return -1; };
    // Where the unit is, for such a message: fields, or words; without a position "&&&&&" or "".
    std::string (*position)(bool in_words) = [](bool in_words) {
        return std::string(in_words ? "" : "&&&&&");
    };
    // Whether what is recorded at alarms is taken to a server, a disc or another drive.
    bool (*archives_events)() = [] { return false; };
    // An alarm counter of the network's management.
    void (*count)(int counter) = [](int) {};

    // A script of the application drive, in the background.
    int (*run_script)(const std::string &path, const std::string &argument) =
        [](const std::string &, const std::string &) { return -1; };

    // Sound: a stored message on one output, and a tone of the panel, 0 for none.
    int (*play_message)(int message, int channel, int volume) = [](int, int, int) { return -1; };
    // A file among the messages; where there is none of that name, the message `number`.
    int (*play_file)(const std::string &name, int number, int channel,
                     int volume) = [](const std::string &, int, int, int) { return -1; };
    int (*play_tone)(int tone, int level) = [](int, int) { return -1; };
    bool (*is_playing)() = [] { return false; };

    // Cameras that turn: the keys of a keyboard, as "*201~*905~" for camera 1 and its preset 5. A
    // camera alone is selected for the guard at the unit's keyboard.
    int (*telemetry_keys)(const std::string &keys) = [](const std::string &) { return -1; };

    // The peripheral bus. Inputs count from 0; 0xFFFF is no reading.
    bool (*bus_device_answers)(int device) = [](int) { return false; };
    int (*bus_input)(int device, int input) = [](int, int) { return 0xFFFF; };
    // A change since the last call.
    bool (*bus_input_changed)(int device, int input) = [](int, int) { return false; };
    int (*bus_drive_output)(int device, int output, bool on) = [](int, int, bool) { return -1; };
    int (*bus_output)(int device, int output) = [](int, int) { return -1; };
    // A virtual output, and after so many milliseconds the other way; 0: it stays. A new pulse
    // takes the place of the one before.
    int (*bus_pulse)(int output, bool on, std::uint32_t ms) = [](int, bool, std::uint32_t) {
        return -1;
    };

    // A line of a till whose camera may be another unit's, which puts the texts into its pictures.
    // Must not wait.
    void (*show_text)(int camera, const std::string &line) = [](int, const std::string &) {};

    // The active detectors, for other units that watch this one. Must not wait.
    void (*tell_streams)(std::uint32_t active_detectors) = [](std::uint32_t) {};
};
extern alarm_services alarm_calls;
