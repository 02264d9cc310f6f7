// The USB attach monitor: mounts what is on USB drives that are plugged in, and unmounts it when
// they go. They come by any socket, so that somebody else (drives/alloc) knows their names.
#pragma once

#include <string>

// The mount name ("/udd0") of a USB drive ("DU0") that has just come. `default_name` goes with its
// socket. Empty: it can't be told yet, ask again soon; the `last` time it has to be told. It may
// use the device.
using usb_naming = std::string (*)(const std::string &device, const std::string &default_name,
                                   bool last);

// `changed` is called after each drive that came or went.
void usb_mon_init(usb_naming name_of, void (*changed)());

// Unmounts the drive and mounts it by the name that it has now. Waits for that. 0 or minus an error
// number.
int usb_mon_remount(const std::string &device);
