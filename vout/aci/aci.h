// The unit's sound as streams of 16-bit samples: inputs that are read and outputs that are written,
// each by up to fifteen at once. What several write to an output is mixed.
//
// No call waits, and nothing runs while nobody asks. Any thread. Channels count from 0.
#pragma once

#include <cstdint>

enum aci_direction : int { ACI_INPUT = 0, ACI_OUTPUT = 1 };

// Negative results are failures: an unknown stream, channel or request, or a chip that doesn't
// answer.

// A stream's handle, above 0. Readers hear what comes from now on.
int aci_open_stream(int channel, aci_direction direction);
// What was written is still played.
int aci_close_stream(int handle);
// The samples that there are, up to `count`. An input keeps those of four seconds.
int aci_read_stream(int handle, std::int16_t *samples, int count);
// The samples taken: the stream holds those of four seconds that are still to be played. After the
// last ones a count of 0 has them played to the very end.
int aci_write_stream(int handle, const std::int16_t *samples, int count);

enum aci_request : int {
    ACI_LEVEL = 256,     // an input's gain, 0 to 15; an output's volume, 0 to 64
    ACI_BOOST = 257,     // a microphone's, 0 to 3
    ACI_PURGE = 258,     // forgets what waits in the stream
    ACI_COUNT = 259,     // the samples that wait: to be read, or to be played
    ACI_OUT_LEVEL = 260, // see below
    ACI_OUT_DAMPING = 261,
    ACI_SOURCE = 262, // of the chip's inputs, 0 to 2; from here on for inputs
    ACI_HIGH_PASS = 263,
    ACI_BIAS = 264, // of microphones
    ACI_AUTOMATIC_LEVEL = 265,
    ACI_ADC_MODE = 266,
};
// Live sound comes unevenly, and by the clock of whoever sends it. A stream with an output level
// begins to play so many samples late. When more than twice as many waited at each of the last
// writes (40, or as the damping says), some are left out, so that it never lags behind for good.
int aci_stream_control(int handle, int request, int value);

enum aci_rate_request : int {
    ACI_SET_RATE = 0,     // of the channel, also for streams that are opened later; 8000 at first
    ACI_GET_RATE = 1,     // the stream's
    ACI_SET_OWN_RATE = 2, // of this stream alone; 0: the channel's again
};
// Rates from 4000 to 192000 hertz.
int aci_control(int handle, int request, int hertz);
