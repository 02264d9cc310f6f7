// What moves before the cameras, for the rest of the unit: zones with their alarms, and the
// activity that every picture's text tells ("activity.cgi" finds it there).
//
// Cameras and zones count from 1. Any thread.
#pragma once

#include "analytics/motion/results.h"
#include "runtime/numbers/numbers.h"

#include <string>

// The settings, before the stored ones are read.
void vmd_settings_init();
// Starts "VMD_CLI", which follows settings and cameras, and "VMD_ALM", which does what alarms by
// motion are set up for. Behind relays, zones and telemetry.
void vmd_start();

// ---------------------------------------------------------------- zones, for scripts
//
// What they set counts until the setting "vmd_chan" of the camera changes, or its arming.

void vmd_zone_set(int camera, int zone, const vmd_zone_config &config); // but for `enabled`
// Zone 0: all of the camera.
void vmd_zone_enable(int camera, int zone);
void vmd_zone_disable(int camera, int zone);
bool vmd_zones_configured(int camera);

// Now; zone 0: any.
bool vmd_zone_in_motion(int camera, int zone);
// Of the last alarm; 0 for activity.
int vmd_triggered_zone(int camera);
void vmd_set_triggered_zone(int camera, int zone);

// ---------------------------------------------------------------- alarms

enum vmd_trigger_kind : int {
    VMD_MOTION = 1, // or activity
    VMD_PLATE = 4,
    VMD_ANALYTICS = 8,
    VMD_SMOKE = 16,
    VMD_OTHER_PLATE = 32,
};
// Returns at once. `text` becomes an event of its own.
void vmd_trigger(int camera, vmd_trigger_kind kind, const std::string &text = "");
// Cameras with an alarm; camera 1 is bit 0.
mask64 vmd_active_get();
