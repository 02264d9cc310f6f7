// Loads the coprocessor's firmware, starts its cores and brings up the ways to reach them: message
// rings, remote calls, its log and heap threads. Once, in a thread, in the start-up's second phase.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The image that the program carries.
std::span<const std::uint8_t> dsp_firmware();

// Where it goes, and where the coprocessor's memory ends.
inline constexpr std::uint32_t dsp_load_begin = 0x14001000;
inline constexpr std::uint32_t dsp_load_end = 0x17f00000;

// Clears the coprocessor's memory from `start` to `end` and copies the image to its beginning. 0.
int dsp_load_image(const void *image, std::size_t size, std::uint32_t start, std::uint32_t end);

// Returns when both cores run: 0, or -1 when their interface version isn't ours.
int dsp_start(std::uint32_t start);

// 1 once both cores have answered.
int dsp_started();
