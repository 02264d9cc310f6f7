// What the sources of the profiles share.
#pragma once

#include "store/profiles/profiles.h"

#include <cstdint>

namespace profiles {

// One camera's pictures, as they are wanted now.
struct collection_profile {
    int bit_rate = 0;
    int quality = 0;
    int mpeg_interval = 0;
    int gov_length = 0;
    int jpeg_size = 0;
    int jpeg_interval = 0;
    int resolution = 0;
    int compression = PROFILE_JPEG;

    int interval() const { return compression == PROFILE_JPEG ? jpeg_interval : mpeg_interval; }
    // Bytes of a JPEG picture, or bits a second of a stream.
    int target() const { return compression == PROFILE_JPEG ? jpeg_size : bit_rate; }
};

// The scheduler's name for a profile's compression.
int compression_type_of(int compression);

// Cameras from 0. The indexes must be right.
collection_profile transmission_profile(int camera, int level);
collection_profile record_profile(int camera, int state);
collection_profile current_record_profile(int camera);

// The settings, in settings.cpp and recording.cpp.
void create_transmission_settings();
void create_record_settings();
void create_channel_settings();
void create_pretrigger_settings();
void create_descriptions();

// What the camera's channel profile of this half hour, if it has one, says instead.
void apply_channel_profile(int camera, int state, bool in_override, collection_profile &profile);
// For the buffer with pictures from before an event.
collection_profile pretrigger_profile(int camera);
bool shares_record_streams();
bool may_transcode();

// ---------------------------------------------------------------- requesters (requests.cpp)

// Streams of the codecs. Those of viewers have the number of their level.
inline constexpr int record_stream = 6;
inline constexpr int pretrigger_stream = 9;

void create_requesters();
// -1 for a camera that there isn't.
int live_requester(int camera, int level);
int record_requester(int camera);
int pretrigger_requester(int camera);
// The camera's recording is the video of a network camera.
bool has_video(int camera);
// All that a network camera sends is in the recording, also from before each event. One that is
// recorded at events only goes on with single pictures: the next event may follow soon.
bool is_recorded_as_video(int camera);
// Its recording begins with the network camera's next key picture, which may take seconds.
bool waits_for_video(int camera);

} // namespace profiles
