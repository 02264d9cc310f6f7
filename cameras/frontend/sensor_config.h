// Configuration files of image sensors: lines of a register and its value, "3780 0048", both
// hexadecimal, which are written to the sensor one after the other. A line that begins with "#" is
// a comment, and so is what follows the value.
#pragma once

#include "sysvars/registry/sysvars.h"

#include <string>

struct sensor_config_format {
    unsigned value_digits;
    void (*write)(unsigned address, unsigned value);
    // Takes registers that only the file knows; false for those of the chip. FFF0 waits and FFF1
    // tells the file's version for every sensor, unless it takes them itself.
    bool (*special)(unsigned address, unsigned value);
};

// Loads a file of the card's folder for cameras. What goes wrong is told in the log.
void sensor_load_config(const std::string &name, const sensor_config_format &format);

extern sv_int sensor_config_version; // "cam_cfg_ver"
