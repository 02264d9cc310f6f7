// The unit's sound chip, a WM8750 with one stereo input and output: levels, inputs and sample rate.
//
// A setting made before the chip runs holds from its start. Any thread may call.
#pragma once

// Starts the chip and the sound of the HDMI output. Once, after the video output.
void audio_codec_start();

// With `use_defaults` what was set before doesn't count. Channels that it has, or 0 without a chip.
int wm8750_init(bool use_defaults);

// The nearest rate that it knows, which it then uses.
int wm8750_set_sample_rate(int hertz);

// Channel 0 is the left side, 1 the right one. 0, -1 when the chip doesn't answer or for a bad
// value, -2 for a bad channel or source.
int wm8750_set_in_gain(int channel, int gain);      // 0 to 65535; 0 mutes
int wm8750_set_in_mode(int channel, int level);     // the microphone's boost, 0 to 3
int wm8750_set_out_volume(int channel, int volume); // 0 to 65535; 0 mutes
int wm8750_ctrl_in_262(int channel, int source);    // which input, 0 to 2
int wm8750_ctrl_in_263(int channel, int on);        // the high-pass filter of both sides
int wm8750_ctrl_in_264(int channel, int on);        // the microphone's bias, for both sides
int wm8750_ctrl_in_265(int channel, int on);        // automatic level control
int wm8750_ctrl_266(int channel, int mode);         // 0 or 1; 2: no level control, a fixed gain
