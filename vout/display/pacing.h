// Keeps a segment's pictures as far apart as they were taken, although they come when the network
// brings them.
//
// Times are milliseconds. A segment's first picture begins its own time line, on which every later
// one has its place; that of pictures without a timestamp is 0.
#pragma once

#include <cstdint>

class picture_pacing {
  public:
    // A picture came while `queued` others waited. Its place; one without a timestamp ends the
    // line.
    std::int32_t arrive(std::uint32_t timestamp, int queued);

    // Whether the segment's next picture is to be shown now.
    bool is_due(int segment, std::int32_t place);
    // Whether it comes too late, since the next one has been due for the time of a frame.
    bool is_overtaken_by(std::int32_t next_place) const;
    void shown(std::int32_t place);

    // No picture waits: they are to be held back a little longer once one is missing.
    void ran_dry(int segment);

  private:
    std::int32_t clock() const;

    bool has_line_ = false;
    std::uint32_t first_ = 0; // timestamp
    std::int32_t drift_ = 0;
    int preferred_ = 0; // pictures that wait, 0 to 7
    int arrived_ = 0;

    bool is_running_ = false;  // some picture of the line was shown
    std::uint32_t origin_ = 0; // when its beginning was, or would have been
    std::int32_t last_place_ = 0;
    std::int32_t distance_ = 0; // between the last two
    std::int32_t last_clock_ = 0;
    int retries_ = 0;
};

// What the audio output plays, by which pictures go as long as it plays.
void pace_by_audio(std::uint32_t timestamp);
