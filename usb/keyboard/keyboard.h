// USB keyboards as devices that scripts and programs read: "/DEVICE/KBD0", and "/DEVICE/UQVKBD0"
// for those of the unit's maker. What a reader gets stands in docs/formats/usb-input.md. Keys never
// reach a console, where they would be commands without a login.
#pragma once

#include "usb/host/host.h"

extern const usb_driver keyboard_driver;
extern const usb_driver own_keyboard_driver;
