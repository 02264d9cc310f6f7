// Serial ports whose lines go to a file or a device: "etc/paths.ini" on the application drive names
// them. A GPS receiver reaches the unit that way.
//
// The port's usage has to be "General Purpose", and may change while the unit runs.
#pragma once

// Starts a thread for each port that the file names.
void serial_paths_start();
