// The devices on the unit's USB buses, as whoever drives a bus reports them. `usb_fault` tells
// whether any port has a fault.
//
// For threads.
#pragma once

#include <string>

enum class usb_event {
    bus_attached,
    bus_detached,
    device_attaching, // `parent` and `port` say where: 0 for the bus itself
    device_ready,
    device_gone, // or it never came up
    // Of a `port` of the device.
    reset_failed,
    reset_done,
    overcurrent,
    overcurrent_over,
};

struct usb_notice {
    usb_event event;
    int bus = 0;     // 0 to 7
    int address = 0; // of the device, 1 to 127
    int parent = 0;
    int port = 0; // 0 to 31
    std::string name{};
};
void usb_mon_notice(const usb_notice &notice);

// Registers the setting. Before the first notice.
void usb_buses_init();
