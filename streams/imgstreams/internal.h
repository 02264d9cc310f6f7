// What the sources of the stream manager share.
#pragma once

#include "runtime/numbers/numbers.h"
#include "streams/imgstreams/imgstreams.h"

#include <cstdint>
#include <cstdio>
#include <span>
#include <vector>

namespace imgstreams {

inline constexpr int most_cameras = 32;

// The streams that are read, and which cameras come with each.
void follow_wishes(mask64 begin);
// All packets that wait. False when there were none.
bool read_packets();
void list_streams(std::FILE *output);

// ---------------------------------------------------------------- packets.cpp

struct stream_counts {
    std::uint32_t pictures = 0, sounds = 0, errors = 0;
    std::uint64_t picture_bytes = 0, sound_bytes = 0;
};
// One packet of a stream that brings these cameras. The camera whose picture it was, or 0.
int take_packet(std::span<const std::uint8_t> packet, mask64 cameras, stream_counts &counts);

// Once a minute: what was wrong with signed video.
void report_signatures();

} // namespace imgstreams
