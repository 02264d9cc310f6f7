// What the files of this module share.
#pragma once

#include "vout/config/config.h"
#include "vout/monitors/monitors.h"

#include <vector>

// The settings that changed become what the segments shall show. For "ERR_DISPLAY": it may wait for
// names to be looked up.
void vout_apply_settings();
// A viewer takes the place: what a program has chosen before, and isn't shown yet, is over.
void vout_drop_programs_choice(int monitor, int segment);

// The decoder's sources: those of the segments, and behind them that of the pictures that tell why.
inline constexpr int segment_sources = vout_framestores - 1;

// Starts the decoding tasks, one for each monitor. 0 or -1.
int vout_start_decoding();

// A picture file, as stored: header, comment, data. The drive may have its own; this unit draws the
// usual ones. Empty when there is none.
std::vector<std::uint8_t> vout_status_picture(std::string_view file);
