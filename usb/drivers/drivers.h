// Everything that can be plugged into the unit's USB ports: one table of drivers.
#pragma once

#include "usb/host/host.h"

#include <span>

std::span<const usb_driver> usb_drivers();

// Gives the drivers what is plugged in, from now on.
void usb_start();
