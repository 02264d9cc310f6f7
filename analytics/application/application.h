// The analytics at work: "IMG_PROC" takes five pictures a second of each camera that has a region,
// and gives what it finds to whoever wants it.
//
// For threads.
#pragma once

#include <string>

// What was found in a camera's picture, as XML. Runs in "IMG_PROC" and must not wait long.
using va_results_hook = void (*)(int camera, const std::string &text);
void va_set_results_hook(va_results_hook hook);

// Once the cameras are there.
void video_analytics_start();
