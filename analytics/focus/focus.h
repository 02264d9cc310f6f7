// Helps an installer to focus a lens: how sharp a camera's picture is stands in its text, and can
// be heard as a tone that rises with it.
//
// Cameras count from 1. Any thread.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

void cfm_variables_create(); // before "stored settings"
void cfm_process_start();

// The sharpness of a picture, and of its sharpest part.
struct focus_value {
    int whole = 0;
    int best = 0;
    int left = 0, top = 0, right = 0, bottom = 0; // where that part is
};
focus_value focus_measure(const std::uint8_t *luma, int width, int height, int stride);
// What it found sharp, as a picture of the same size: the brighter, the sharper.
std::vector<std::uint8_t> focus_details(const std::uint8_t *luma, int width, int height,
                                        int stride);

// Whether the camera's sound is to be replaced by its tone.
bool cfm_assoc_tone_req(int camera);
// The next samples of the tone: as many as there is room for.
void tone_data_generator(int camera, std::span<std::int16_t> samples, int sample_rate);
