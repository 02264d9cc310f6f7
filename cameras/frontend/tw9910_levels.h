// How bright and colourful the TW9910 decoder shows each of its inputs: the levels that users set,
// and the calibration that evens out the inputs.
#pragma once

#include <array>
#include <cstdint>

inline constexpr int tw9910_inputs = 4;

// Values of the decoder's registers.
struct tw9910_colours {
    std::uint8_t brightness, contrast, blue, red;
};
tw9910_colours tw9910_colours_of(int input);

enum class tw9910_level { contrast, brightness, colour };
// From -8 to 8. False for a camera, counted from 1, that the decoder hasn't got.
bool tw9910_set_level(int camera, tw9910_level which, int value);

// Contrast and colour gains, 0 to 255, and a brightness from -128 to 127.
enum tw9910_calibration_value {
    TW9910_CONTRAST = 0,
    TW9910_BRIGHTNESS = 1,
    TW9910_BLUE = 2,
    TW9910_RED = 3,
};
// What is stored for the video standard, 0 PAL or 1 NTSC; else its defaults.
void tw9910_load_calibration(int standard);
// 0, or 1 when it couldn't be stored.
int tw9910_save_calibration();
int tw9910_default_calibration(int value_index);
int tw9910_get_calibration(int input, int value_index);
void tw9910_set_calibration(int input, int value_index, int value);
