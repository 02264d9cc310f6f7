// What consoles, machine commands and listeners need of services above them. Each service sets its
// own entries when it starts; until then the defaults refuse or do nothing.
#pragma once

#include <cstdio>
#include <string>

struct daemon_entry;

struct cmd_services {
    // BASIC: its prompt on a connection, what it has, and its program.
    void (*basic_prompt)(int socket) = [](int) {};
    void (*basic_print_processes)(std::FILE *stream) = [](std::FILE *) {};
    void (*basic_print_variables)(std::FILE *stream) = [](std::FILE *) {};
    bool (*basic_is_running)() = [] { return false; };
    std::string (*basic_program_name)() = [] { return std::string(); };

    // Runs the script of a "cscript" listener for its client; 0 when it ran.
    int (*serve_by_script)(int socket, const std::string &script, const std::string &listener) =
        [](int, const std::string &, const std::string &) { return -1; };

    // Scripts: a file has been written, or has got this name.
    void (*file_copied)(const std::string &path) = [](const std::string &) {};

    // Alarms. False when the events are still there; no centre gets the reports that wait; the
    // number of the first contact without a reading, or 0; a relay from 1, and 0 when it was
    // switched.
    bool (*delete_events)() = [] { return false; };
    void (*delete_reports)() = [] {};
    int (*find_silent_contact)() = [] { return 0; };
    int (*switch_relay)(int relay, bool on) = [](int, bool) { return -1; };

    // Archives: the events that were asked for.
    void (*print_requested_events)(std::FILE *stream) = [](std::FILE *) {};

    void (*make_gps_track)(std::FILE *stream) = [](std::FILE *) {};

    // Who serves a connection of port 554 and of port 21. Set before the listeners start; a null
    // one has no port.
    void (*rtsp_server)(int socket, const daemon_entry &entry) = nullptr;
    void (*ftp_server)(int socket, const daemon_entry &entry) = nullptr;
};
extern cmd_services cmd_calls;
