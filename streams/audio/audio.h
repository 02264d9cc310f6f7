// The unit's sound: which inputs and outputs there are, whose they are, and the settings for them.
//
// The devices "/tool/aud/in0" and "/tool/aud/out0", and so on, carry 16-bit samples of one channel;
// "/tool/rem_aud/in0" has what comes over the network. Cameras count from 1. For threads.
#pragma once

#include "runtime/numbers/numbers.h"

#include <cstdint>

// The settings, before "stored settings".
void audio_create_settings();
// Once the cameras are there.
void init_audio();

inline constexpr int most_audio_channels = 36;

// ---------------------------------------------------------------- requests to an open device

enum audio_request : std::uint32_t {
    AUDIO_PURGE = 0x2000A000,
    AUDIO_PURGE_ALT = 0x2000A00F,
    AUDIO_COUNT = 0x2000A001, // samples that wait; see both devices
    AUDIO_SET_OUT_LEVEL = 0x4004A002,
    AUDIO_SET_OUT_DAMPING = 0x4004A003,
    AUDIO_SET_LEVEL = 0x4004A004,   // gain 0 to 15 of an input, volume 0 to 255 of an output
    AUDIO_SET_IN_MODE = 0x4004A005, // the microphone's boost
    AUDIO_SET_RATE = 0x4004A006,    // hertz, of the channel
    AUDIO_CTRL_265 = 0x4004A007,    // automatic level control
    AUDIO_CTRL_264 = 0x4004A008,    // the microphone's bias
    AUDIO_CTRL_262 = 0x4004A00A,
    AUDIO_CTRL_266 = 0x4004A00B,
    AUDIO_CTRL_263 = 0x4004A00C,
    AUDIO_SET_TEST_RATE = 0x4004A00E, // of this open device alone, whatever others set
    AUDIO_GET_RATE = 0x8004A00D,
};

// Outputs take plain samples, without any header. No read or write waits (streams/sounddev).

// ---------------------------------------------------------------- channels

// 1 when the unit has any input or output.
int audio_required();

// The physical channel behind a number, from 0, or -1. With a direction: of this unit's own use,
// kind 1 an input and 0 an output. Without one: of the network's use, an output for kind 0, and for
// kind 1 the input of the camera `number` + 1, or from 32 on those that no camera has.
int audio_channel_map(int direction, int number, int kind);
// Sets the output's rate to that of the payload type. The channel, or -1.
int audio_output_set_rate(int direction, int number, int payload_type);
// The camera's mode has changed, and so perhaps its input.
void audio_assoc_update(int camera);

// How sound is coded: ADPCM with the types 5, 16, 6, 17, 96, 97 and 98, plain 16-bit samples with
// 11 and 100 to 105.
int audio_rate_of(int payload_type); // hertz; 8000 for unknown ones
bool audio_is_adpcm(int payload_type);
// What the inputs are recorded and sent with: a payload type.
int audio_record_type();

// ---------------------------------------------------------------- messages

// They play a WAV file of the application drive on an output of this unit, one at a time, and
// return at once: its session, or -1. A message takes the place of a tone.
int audio_play_file(const char *path, const char *display_name, int volume, int output);
int audio_play_message(int number); // "messages/message05.wav"
int audio_play_tone(int number, bool loud);
int audio_play_style_message(int number, int volume);
void cancel_audio_message();
