// A video configuration file.
#pragma once

#include "drives/setup/setup.h"

#include <string>

struct vidcfg {
    std::string name; // the file's, without its ending
    std::string description;
    record_plan plan;
};

// A file that can't be read asks for one record task.
vidcfg vidcfg_read(const std::string &path);
