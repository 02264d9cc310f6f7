// The camera front ends: the image sensor or the video decoder that the board's cameras come
// through. One driver is installed while the board is detected; these calls reach the driver of a
// camera, and the settings reach every driver.
//
// Decoders count from 0, cameras of the settings from 1. Any thread after start-up; completions run
// exactly once, also when nothing could be done, and must not wait.
#pragma once

#include <array>
#include <cstdint>

// ---------------------------------------------------------------- the board

// Which front end the board has; the numbers are those of its production data.
enum dmsd_board_type {
    DMSD_BOARD_UNKNOWN = -1,
    DMSD_BOARD_MT9D131 = 3,
    DMSD_BOARD_TW9910 = 8,
    DMSD_BOARD_MT9V136 = 13,
    DMSD_BOARD_OV10633 = 17,
};

// Installs the driver of the board's front end when called first.
int board_get_hw_type();

// 1 on boards whose pictures come through the camera grab service (board/grab), 0 where the grab
// engines (cameras/grab) take them.
int vid_get_board_type();

// Starts the driver of the decoder. `standard` is 0 for PAL, 1 for NTSC. 0, or an error.
int dmsd_probe(int decoder, int standard);

// ---------------------------------------------------------------- what a front end delivers

// The largest picture: of one field where the front end sends fields. 0 or -1.
int dmsd_get_max_res(int decoder, int standard, int *width, int *height);

// 1 while the input has a signal, 0 without one, -1 when there is no such decoder.
int dmsd_check_video_present(int decoder, int input, int flag);

// Bit n: camera n + 1 is delivered through the camera grab service.
std::uint32_t dmsd_get_chan_mask();

// Milliseconds.
struct dmsd_settling {
    int settle_ms = 0;  // from another input to a picture that stands still
    int timeout_ms = 0; // without a field for so long there is no signal
    int field_ms = 0;   // from the begin of a field, or of a sensor's picture, to its end
};
void dmsd_get_settling_details(dmsd_settling *details);

// ---------------------------------------------------------------- switching

// `status` is 0, or an error when the front end was left as it was.
using dmsd_completion = void (*)(void *argument, int status);

void dmsd_select_input_cb(int decoder, int input, dmsd_completion done, void *argument);
void dmsd_decoder_output_enable(int decoder, int enable);
void dmsd_decoder_output_enable_cb(int decoder, int enable, dmsd_completion done, void *argument);

// Which part of the signal becomes the picture, in lines and pixels, and how it is scaled.
struct dmsd_format {
    int vertical_start = 0;
    int vertical_active = 0;
    int horizontal_start = 0;
    int horizontal_active = 0;
    int vertical_scale = 0;
    int horizontal_scale = 0;
    bool operator==(const dmsd_format &) const = default;
};
void dmsd_set_image_format(int decoder, int standard, int input, const dmsd_format *format);
void dmsd_set_image_format_cb(int decoder, int standard, int input, const dmsd_format *format,
                              dmsd_completion done, void *argument);

// ---------------------------------------------------------------- events

enum dmsd_event {
    DMSD_FIELD = 0,    // a field's or frame's picture begins
    DMSD_DATA_END = 2, // ... and ends
};

// With interrupts masked.
using dmsd_handler = void (*)(int decoder);

// The handler before, or null.
dmsd_handler dmsd_int_attach(int decoder, int event, dmsd_handler handler);
// 1, 0 for an event that there isn't, -1 without a driver.
int dmsd_int_control(int decoder, int event, int enable);

// ---------------------------------------------------------------- picture settings

void dmsd_set_contrast(int camera, int level);
void dmsd_set_colour(int camera, int level);
void dmsd_set_comb_filter(int camera, int one, int on);
void dmsd_set_flip(int camera, int on);
void dmsd_set_mirror(int camera, int on);
void dmsd_set_white_balance(int camera, int mode);
void dmsd_set_ae_mode(int camera, int mode);
void dmsd_set_ae_target(int camera, int target);
// `local` is 1 while the camera's mode is that of an input of this unit.
void dmsd_set_cam_local(int camera, int local);
