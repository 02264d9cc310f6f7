// Archives: the task "FTP_DL" takes what was recorded at events to an FTP server, a disc or another
// drive, before it is overwritten. An event counts as archived once all of its pictures are there.
//
// Any thread may call.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

void download_sysvars_init(); // the settings, before the stored ones are loaded
void download_init();         // after drives, store and event database

// The words of "arch_status": the present phase, and through the pointer the run's events.
std::uint32_t download_status_get(std::uint32_t *events);

// Which USB drive archives go to by themselves: the first that nothing else needs.
void download_usb_drive_setup();

// The folder of the viewer application, which is put beside archives.
std::string download_orvel_path();

// The events that were asked for by lists, for the console.
void print_user_dbase_file(std::FILE *stream);

// What archives need of services beside them; each sets its own entries when it starts.
struct archive_services {
    // Until the unit's power goes, as a vehicle's ignition says; -1 when nobody knows.
    int (*minutes_to_power_down)() = [] { return -1; };
};
extern archive_services archive_calls;
