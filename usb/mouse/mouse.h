// USB mice: from their reports to the events of usb/pointers.
#pragma once

#include "usb/host/host.h"

extern const usb_driver mouse_driver;
