// Mice, touch pads and touch screens, whoever drives them, as devices that scripts and programs
// read:
// "/DEVICE/MOUS_mouse0", "TPAD_tscreen0", "TSCREEN_mbus0".
//
// A driver registers a pointer when it comes and tells what happens to it. Here its movements are
// calibrated and its buttons told apart: pressed, clicked, pressed twice. What a reader gets stands
// in docs/formats/usb-input.md.
#pragma once

#include "usb/host/host.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

enum class pointer_kind : std::uint8_t { mouse = 2, touch_screen = 3, touch_pad = 4 };

struct pointer_description {
    pointer_kind kind = pointer_kind::mouse;
    std::string name; // "mouse0"
    std::uint16_t vendor = 0;
    std::uint16_t product = 0;
    std::uint16_t version = 0;
    // Texts for people, by which its calibration is found again, too.
    std::string maker, model, revision, serial;
};

// As a USB device describes itself, or with its numbers where it has no texts.
pointer_description usb_describe_pointer(const usb_device &device, pointer_kind kind,
                                         const std::string &name);

// Called when somebody opens the device, and when the last one has closed it, which may be after
// the device has gone. 0 or minus an error number. In between the driver may tell the pointer of
// events.
class pointer_device;
struct pointer_methods {
    std::function<int(pointer_device &)> enable;
    std::function<void()> disable;
};

// The pointer is there for as long as the result exists. Null when it can't be had, which is
// logged.
std::unique_ptr<usb_attachment> usb_register_mouse(const pointer_description &description,
                                                   pointer_methods methods);

enum pointer_event : int {
    POINTER_MOVED = 1,    // y << 16 | x, both signed
    POINTER_AXIS = 3,     // up to 8: further axes, signed
    POINTER_AT = 17,      // y << 16 | x
    POINTER_AXIS_AT = 19, // up to 24
    POINTER_BUTTON = 33,  // up to 40: 1 when it is pressed
    POINTER_KEY = 49,     // up to 56
};
// One caller at a time for each pointer; it never waits.
void usb_mouse_event(pointer_device &pointer, int event, std::uint32_t value);

// What the console's `mouse_debug` chose: 1 tells of devices and buttons, 2 of every report.
int mouse_debug_level();

// Once, before the first pointer.
void usb_pointers_init();
