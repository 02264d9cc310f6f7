// Where the unit is. A receiver's sentences make the position that stands in every picture, which
// is the present one or none, and may set the unit's clock.
//
// They come through the pipe "/tool/spipe/GPS", from a serial line, a TCP port or the network. Any
// thread may ask.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

// The settings: before the stored ones are read.
void gps_settings_init();
// Reads sentences from there as long as the unit runs.
void gps_init(const char *input_path);

struct gps_position {
    bool valid = false;
    double latitude = 0;    // degrees; south is negative
    double longitude = 0;   // degrees; west is negative
    double speed = 0;       // knots; 0 when the receiver doesn't tell
    double course = 0;      // degrees; 0 when the receiver doesn't tell
    std::uint32_t time = 0; // UTC since 1970; 0 when the receiver doesn't know
    std::string latitude_text;
    std::string longitude_text; // as pictures show them: "011:31:00.00E"
    std::string zone;           // of the chosen route, or empty
};
// True only while pictures show a position.
bool gps_present_position(gps_position &position);

// The console's command: a file of where the recorded pictures of the last hour were taken.
void gps_make_track(std::FILE *output);
