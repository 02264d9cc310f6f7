// What a driver of a camera front end provides. Its install function registers one constant table
// while the board is detected.
#pragma once

#include "cameras/frontend/frontend.h"

#include <cstdint>

// Settings come for every camera of the unit, counted from 1: a driver takes those of its own.
// What a driver leaves out does nothing.
struct dmsd_ops {
    int (*init)(int decoder, int standard) = nullptr;

    void (*select_input)(int decoder, int input, dmsd_completion done, void *argument) = nullptr;
    // `done` may be null.
    void (*output_enable)(int decoder, int enable, dmsd_completion done, void *argument) = nullptr;
    void (*set_image_format)(int decoder, int standard, int input, const dmsd_format &format,
                             dmsd_completion done, void *argument) = nullptr;

    dmsd_handler (*int_attach)(int decoder, int event, dmsd_handler handler) = nullptr;
    int (*int_control)(int decoder, int event, int enable) = nullptr;
    int (*check_video_present)(int decoder, int input, int flag) = nullptr;
    void (*get_settling_details)(dmsd_settling &details) = nullptr;
    int (*get_max_res)(int decoder, int standard, int &width, int &height) = nullptr;
    std::uint32_t (*get_chan_mask)() = [] { return std::uint32_t{0}; };

    using setting = void (*)(int camera, int value);
    setting set_contrast = [](int, int) {};
    setting set_brightness = [](int, int) {};
    setting set_colour = [](int, int) {};
    setting set_cam_local = [](int, int) {};
    setting set_comb_filter = [](int, int) {};
    setting set_flip = [](int, int) {};
    setting set_mirror = [](int, int) {};
    setting set_white_balance = [](int, int) {};
    setting set_ae_mode = [](int, int) {};
    setting set_ae_target = [](int, int) {};
};

// What the lens control needs of a sensor. The calls wait for the I2C bus.
struct autoiris_ops {
    int (*get_brightness)() = nullptr; // null: it has to be measured in pictures
    void (*lens_fixed)() = nullptr;    // the sensor exposes as the light demands
    void (*lens_auto)() = nullptr;     // the lens does, and the sensor's exposure stays
    void (*set_gain)(int gain) = [](int) {};
    int (*get_gain)() = nullptr;
    // Which of seven exposure limits holds, from the longest exposure to the shortest; -1 unknown.
    int (*get_speed)() = [] { return -1; };
    void (*set_speed)(int speed) = [](int) {};
    void (*set_daynight)(int day) = nullptr; // 1: with the infrared-cut filter, 0: without
    // What makes the picture brighter once the lens is fully open.
    enum {
        CONTROL_SETS_GAIN,
        SENSOR_SETS_GAIN,
        SENSOR_SETS_EXPOSURE
    } when_open = CONTROL_SETS_GAIN;
    int night_in = 1500; // gains by which it is night, and day again
    int night_out = 600;
    int response = 15; // how gently the iris is driven, 10 to 50
};

// Resets the front end's chip, and waits until it answers again.
void dmsd_reset_chip();

// Gives the camera, counted from 0, to the driver. 0; 22 for bad arguments, -1 when there are too
// many drivers.
int dmsd_register(int camera, int board_type, const dmsd_ops *ops);
