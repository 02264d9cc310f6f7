// USB touch screens and touch pads: from their reports to the events of usb/pointers.
#pragma once

#include "usb/host/host.h"

extern const usb_driver tscreen_driver;

// The console's `tscreen_debug`.
void tscreen_init();
