// What moves before the cameras, for the rest of the unit: zones with their alarms, and the
// activity that every picture's text tells ("activity.cgi" finds it there).
//
// Cameras and zones count from 1. Any thread.
#pragma once

#include "analytics/motion/results.h"
#include "runtime/numbers/numbers.h"

// The settings, before the stored ones are read.
void vmd_settings_init();
// Starts "VMD_CLI", which follows settings and cameras, and whoever detects. Behind the cameras'
// detection and telemetry.
void vmd_start();
