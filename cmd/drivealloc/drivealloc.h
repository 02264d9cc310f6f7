// The console command DRIVE_ALLOC: which drives keep video, and which names USB drives have.
#pragma once

#include <string>

void drive_alloc_command_init();

// Has a drive ("/udd0") recorded on from now on and after every start; what a power cut left half
// done is completed. 0 or minus an error number.
int give_drive_to_video(const std::string &mount, int domain);
