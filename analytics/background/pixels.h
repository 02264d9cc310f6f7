// The loops over all pixels of a picture. They are built for speed: no branches, and types that the
// processor handles many at a time.
#pragma once

#include <cstddef>
#include <cstdint>

namespace pixels {

// Smooth a picture; its edges are repeated outwards.
void smooth5(const std::uint8_t *from, int stride, std::uint8_t *to, int width, int height);
void smooth3(const std::uint8_t *from, std::uint8_t *to, int width, int height);

// Adds each pixel to its run of stable samples, or begins a new run where it changed. Pixels that
// belong to the foreground have none.
void add_samples(const std::uint8_t *source, const std::uint8_t *previous,
                 const std::uint8_t *foreground, std::size_t count, int threshold,
                 std::uint16_t *sums, std::uint16_t *counts);
// Takes the mean of the runs that are long enough.
void take_means(const std::uint16_t *sums, const std::uint16_t *counts, std::size_t count,
                int least, std::uint8_t *background);

// 1 where the source differs from the background.
void differ(const std::uint8_t *source, const std::uint8_t *background, std::size_t count,
            int threshold, std::uint8_t *map);
// Keeps what at least five of nine neighbours share: the count of pixels that are set.
std::size_t keep_majority(const std::uint8_t *from, std::uint8_t *to, int width, int height);

// Foreground that has rested for long enough becomes background.
void absorb_resting(const std::uint8_t *source, const std::uint8_t *previous,
                    std::uint8_t *foreground, std::size_t count, int threshold, int pictures,
                    std::uint8_t *resting, std::uint8_t *background);

// 1 where two backgrounds differ, the older one in the newer one's light (256 is the same).
void compare(const std::uint8_t *older, const std::uint8_t *newer, std::size_t count, int light,
             int threshold, std::uint8_t *map);

std::uint64_t sum(const std::uint8_t *values, std::size_t count);

} // namespace pixels
