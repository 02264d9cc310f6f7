// Motion detection on this unit's own cameras: zones and an activity grid, on six small pictures a
// second. "VMD_BG" looks at them and tells what it found.
//
// Cameras count from 1. For threads. Results: 0, or -2 for a camera that there isn't.
#pragma once

#include "analytics/motion/results.h"

#include <span>

// Called in "VMD_BG" after each picture, after a lost one, and when an alarm ends.
struct vmd_result_calls {
    void (*zones)(int camera, const vmd_zone_results &results);
    void (*activity)(int camera, const vmd_activity_results &results);
};

// Once. 0, or -1 when there is no task.
int local_vmd_server_init(int cameras, bool ntsc, const vmd_result_calls &calls);

// Whether this unit looks at the camera.
int local_vmd_server_set_mode(int camera, bool on);
// Null ends the detection.
int local_vmd_server_set_vmd(int camera, const vmd_zone_configs *zones);
int local_vmd_server_set_activity(int camera, const vmd_activity_config *activity);
// Ends the alarms of its zones; what moves on begins new ones.
int local_vmd_server_end_zones(int camera);

enum vmd_image_kind : int { VMD_CURRENT = 0, VMD_REFERENCE = 1, VMD_DIFFERENCE = 2 };
// The number of bytes.
int local_vmd_server_get_image(int camera, std::span<std::uint8_t> pixels, int kind);
