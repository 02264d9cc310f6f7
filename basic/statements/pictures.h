// Pictures as files, for ALARMPIC: they are taken one after the other by a task of their own, since
// a camera may let it wait.
#pragma once

#include <string>

struct wanted_picture {
    int camera = 0;
    std::string file;
    std::string resolution;
    std::string title;
};

// Returns at once. Beyond 64 that wait, a picture is left out with a log line.
void picture_take(wanted_picture wanted);
