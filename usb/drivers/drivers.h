// Everything that can be plugged into the unit's USB ports: one table of drivers.
#pragma once

// Gives the drivers what is plugged in, from now on.
void usb_start();
