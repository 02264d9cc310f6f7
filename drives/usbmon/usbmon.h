// The USB attach monitor: mounts what is on USB drives that are plugged in, and unmounts it when
// they go. They come by any socket, so that somebody else (drives/alloc) knows their names.
#pragma once

#include <cstdint>
#include <string>

struct usb_arrival {
    std::string device;       // "DU0"
    std::string default_name; // "/udd0": it goes with the socket
    std::int64_t waited;      // ticks since it came
    bool is_last;             // it has to be told now
};
// The mount name of a USB drive that has come. Empty: it can't be told yet, ask again soon. It may
// use the device.
using usb_naming = std::string (*)(const usb_arrival &arrival);

// `changed` is called after each drive that came or went.
void usb_mon_init(usb_naming name_of, void (*changed)());

// Unmounts the drive and mounts it by the name that it has now. Waits for that. 0 or minus an error
// number.
int usb_mon_remount(const std::string &device);
