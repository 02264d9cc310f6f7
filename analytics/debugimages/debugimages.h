// What the analytics see, for those who set them up: the console's "VA_DB_IMG" chooses, and the
// pictures go as JPEG files into the unit's stream "/stream/local/image".
//
// Cameras count from 1. For threads.
#pragma once

#include "analytics/background/background.h"
#include "analytics/feed/grey_picture.h"

// The setting and the command, before "stored settings".
void va_debug_images_init();

// What is chosen of the camera's latest analysis. The background is null where there is none yet.
void va_debug_images_post(int camera, const grey_picture &picture, background_model *background);
