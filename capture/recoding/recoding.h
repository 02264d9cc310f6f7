// Small pictures for analytics: keeps a stream of reduced size and rate open for each camera that
// somebody analyses, and passes on what comes of cameras that are in the network.
//
// Analytics get their pictures uncompressed, through analytics/feed, so nobody calls this.
//
// Cameras count from 1; those above 32 have none. Any thread.
#pragma once

#include <cstdint>

// What the analytics of a unit are set to do, in up to 128 channels. A type below 0 is off.
inline constexpr int most_analytics_channels = 128;
enum analytics_type : int {
    ANALYTICS_OFF = -1,
    ANALYTICS_PLATES = 1,
    ANALYTICS_SMOKE = 5,
    ANALYTICS_OWN_PLATES = 6,
};
void set_analytics_channel(int channel, int type, int camera);
// Opens the streams that the channels need.
void set_analytics_streams();
// Closes what no channel needs any more; until then such streams go on.
void close_analytics_streams();

// One more stream of a camera, for whatever use; or its end. 0 or -1.
int gen_analytics_streams_req(int camera, bool open);

// What other services do for this one. Each sets its own entry when it starts.
struct recoding_services {
    // Has the camera's stream run at this rate, 0 to end it. 0 or -1.
    int (*request_stream)(int camera, int rate, int resolution) = [](int, int, int) { return -1; };
    // Whether the camera is in the network.
    bool (*has_source)(int camera) = [](int) { return false; };
    // Pictures a second for smoke detection.
    int (*smoke_rate)(int camera) = [](int) { return 5; };
};
extern recoding_services recoding_calls;
