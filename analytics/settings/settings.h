// The settings of the analytics: eight cameras, with sixteen regions each. Those of detectors that
// this unit doesn't have are kept for whoever sets them.
//
// Created before "stored settings". Cameras count from 1. Any thread.
#pragma once

#include "analytics/pass/pass.h"

#include <cstdint>

inline constexpr int analytics_cameras = 8;

void va_variables_create();

// All that one picture goes by, taken over at once.
analysis_settings va_settings_of(int camera);

bool va_is_running();
// Begins, as the unit does by itself once it is up.
void va_run_request();
bool va_camera_is_enabled(int camera);
// It looks at the camera: there is a wire or an area.
bool va_is_looking(int camera);
// A wire that people can cross is set up there.
bool va_has_wire(int camera);

bool va_is_paused(int camera);
// -1: all cameras. Only said in the pictures' texts.
void va_pause_set(int camera, bool paused);
bool va_is_forensic(int camera);

// The size of the analysed pictures has changed: corners beyond it come inside.
void va_tell_size(int camera, int width, int height);
// Whether somebody has committed the camera's regions, or asked for a new start, since the last
// call.
bool va_take_commit(int camera);
bool va_take_reset(int camera);
