// What the files of this module share.
#pragma once

#include "sysvars/registry/sysvars.h"

#include <cstdint>
#include <string>
#include <vector>

struct vidinit_settings {
    sv_word timeout{10};       // minutes, 0 for ever
    sv_word banner{1};         // shows the network settings
    sv_word banner_timeout{0}; // minutes, 0 never
    sv_word max_system_res{0}; // nothing here goes by it
};
extern vidinit_settings vidinit_chosen;

// The task "temp_fsto": the first camera, until something else is shown.
void show_temporary_display(std::intptr_t, void *);

// ---------------------------------------------------------------- over the picture (overlays.cpp)

// From now on until the temporary display ends there are patterns, and the network settings if
// they are wanted.
void begin_overlays();
void refresh_network_settings();
void hide_network_settings();
void end_overlays();

// "COLOURBARS" and "GREYSCALE".
void add_pattern_commands();

std::vector<std::string> network_info();
