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
// belong to the foreground, or show what is known beside the background, have none.
void add_samples(const std::uint8_t *source, const std::uint8_t *previous,
                 const std::uint8_t *foreground, const std::uint8_t *known, std::size_t count,
                 int threshold, std::uint16_t *sums, std::uint16_t *counts);
// Takes the mean of the runs that are long enough.
void take_means(const std::uint16_t *sums, const std::uint16_t *counts, std::size_t count,
                int least, std::uint8_t *background);

// 1 where the source differs from the background.
void differ(const std::uint8_t *source, const std::uint8_t *background, std::size_t count,
            int threshold, std::uint8_t *map);
// Leaves come back where they were, people don't: each pixel has a grey level that it often has
// beside its background. `counts` rise while it is there, and fall by a third of that otherwise.
struct known_level {
    std::uint8_t *levels;
    std::uint8_t *counts;
    std::uint8_t *seen; // 1 where it is there now, and known well
};
// Takes what is known out of the map.
void know_again(const std::uint8_t *source, std::size_t count, int threshold, int gain,
                const known_level &known, std::uint8_t *map);
// Keeps what at least five of nine neighbours share: the count of pixels that are set.
std::size_t keep_majority(const std::uint8_t *from, std::uint8_t *to, int width, int height);

// What has rested for long enough becomes background, and that becomes what is known beside it.
void absorb_resting(const std::uint8_t *source, const std::uint8_t *previous,
                    std::uint8_t *foreground, const known_level &known, std::size_t count,
                    int threshold, int pictures, std::uint8_t *resting, std::uint8_t *background);

// 1 where two backgrounds differ by more than the light around does, which a cloud may have
// changed.
void compare(const std::uint8_t *older, const std::uint8_t *newer, int width, int height,
             int threshold, std::uint8_t *map);

} // namespace pixels
