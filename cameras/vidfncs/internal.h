// What the sources of this module share.
#pragma once

namespace vidfncs {

void create_camera_settings();  // modes, titles, aliases
void create_picture_settings(); // and the thread that brings them to the cameras

// Comb filters and alternate inputs, from the thread.
void apply_to_inputs();

// How many of the cameras are inputs of this unit.
int count_inputs();

} // namespace vidfncs
