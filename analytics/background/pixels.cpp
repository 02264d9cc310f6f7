// GCC 12 makes vectors of these loops only at this level.
#pragma GCC optimize("O3")

#include "analytics/background/pixels.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace pixels {

namespace {

// A line of the picture with its ends repeated, in 16 bits.
constexpr int edge = 2;

// Fills width + 2 * edge values: pixel x lands at x + edge, so a filter that needs column x - 2
// reads index x. The pixels 7 8 9 become 7 7 7 8 9 9 9. The width must be at least 1, as the first
// and last pixel are read in any case.
void widen(const std::uint8_t *from, std::uint16_t *to, int width) {
    for (int x = 0; x < width; ++x) to[x + edge] = from[x];
    for (int x = 0; x < edge; ++x) {
        to[x] = from[0];
        to[width + edge + x] = from[width - 1];
    }
}

// Lines of a picture around the present one, each widened once.
class lines {
  public:
    lines(const std::uint8_t *from, int stride, int width, int height)
        : from_(from), stride_(stride), width_(width), height_(height),
          size_(static_cast<std::size_t>(width + 2 * edge)), memory_(5 * size_) {}

    const std::uint16_t *at(int y) {
        const int inside = std::clamp(y, 0, height_ - 1);
        const int place = inside % 5;
        std::uint16_t *const line = &memory_[static_cast<std::size_t>(place) * size_];
        if (kept_[place] != inside) {
            widen(from_ + static_cast<std::ptrdiff_t>(inside) * stride_, line, width_);
            kept_[place] = inside;
        }
        return line;
    }

  private:
    const std::uint8_t *from_;
    int stride_, width_, height_;
    std::size_t size_;
    std::vector<std::uint16_t> memory_;
    // The line held in each place; -1 matches no line, so the first request for a place widens.
    int kept_[5] = {-1, -1, -1, -1, -1};
};

int difference(int a, int b) {
    return a > b ? a - b : b - a;
}

// All bits, or none: branches keep the compiler from making vectors.
std::uint8_t mask_of(bool is_so) {
    // True becomes -1, which is 255 as a byte; false stays 0. So masks can be joined with & and |,
    // and ~ turns them round.
    return static_cast<std::uint8_t>(-static_cast<int>(is_so));
}
std::uint8_t choose(std::uint8_t mask, std::uint8_t one, std::uint8_t other) {
    return static_cast<std::uint8_t>((one & mask) | (other & ~mask));
}
std::uint8_t apart(std::uint8_t one, std::uint8_t other) {
    // The larger minus the smaller stays within 0 to 255, so the distance needs no sign and no
    // wider type.
    return static_cast<std::uint8_t>(std::max(one, other) - std::min(one, other));
}

// Adds the bytes up, which counts pixels only because keep_majority writes nothing but 0 and 1.
std::size_t count_set(const std::uint8_t *map, int width) {
    std::uint32_t all = 0;
    for (int x = 0; x < width; ++x) all += map[x];
    return all;
}

} // namespace

// Weights that come near to a bell, 256 in all.
void smooth5(const std::uint8_t *from, int stride, std::uint8_t *to, int width, int height) {
    lines source(from, stride, width, height);
    std::vector<std::uint16_t> outer(static_cast<std::size_t>(width + 2 * edge));
    std::vector<std::uint16_t> inner(outer.size());
    for (int y = 0; y < height; ++y) {
        const std::uint16_t *const above2 = source.at(y - 2);
        const std::uint16_t *const above1 = source.at(y - 1);
        const std::uint16_t *const middle = source.at(y);
        const std::uint16_t *const below1 = source.at(y + 1);
        const std::uint16_t *const below2 = source.at(y + 2);
        // Lines at the same distance from the middle have the same weights, so they are added
        // first and multiplied once. Two bytes make at most 510, which fits in 16 bits.
        for (std::size_t x = 0; x < outer.size(); ++x) {
            outer[x] = static_cast<std::uint16_t>(above2[x] + below2[x]);
            inner[x] = static_cast<std::uint16_t>(above1[x] + below1[x]);
        }
        const std::uint16_t *const o = outer.data();
        const std::uint16_t *const i = inner.data();
        std::uint8_t *const line = to + static_cast<std::ptrdiff_t>(y) * width;
        for (int x = 0; x < width; ++x) {
            // The two outer lines weigh 26 each, the two inner ones 62 and the middle one 80: 52 +
            // 124 + 80 = 256. The largest sum is 256 * 255 = 65280, which still fits in 16 bits,
            // and the shift by 8 divides by the total weight. An even grey therefore keeps its
            // value.
            const auto sum = static_cast<std::uint16_t>(
                3 * (o[x] + o[x + 4]) + 6 * (o[x + 1] + o[x + 3]) + 8 * o[x + 2] +
                6 * (i[x] + i[x + 4]) + 15 * (i[x + 1] + i[x + 3]) + 20 * i[x + 2] +
                8 * (middle[x] + middle[x + 4]) + 20 * (middle[x + 1] + middle[x + 3]) +
                24 * middle[x + 2]);
            line[x] = static_cast<std::uint8_t>(sum >> 8);
        }
    }
}

void smooth3(const std::uint8_t *from, std::uint8_t *to, int width, int height) {
    // This source has no gaps between its lines: the stride is the width.
    lines source(from, width, width, height);
    for (int y = 0; y < height; ++y) {
        const std::uint16_t *const above = source.at(y - 1);
        const std::uint16_t *const middle = source.at(y);
        const std::uint16_t *const below = source.at(y + 1);
        std::uint8_t *const line = to + static_cast<std::ptrdiff_t>(y) * width;
        for (int x = 0; x < width; ++x) {
            const int sum = above[x + 1] + above[x + 2] + above[x + 3] + middle[x + 1] +
                            middle[x + 2] + middle[x + 3] + below[x + 1] + below[x + 2] +
                            below[x + 3];
            // 28 / 256 stands for a ninth and is a little less: nine pixels of 255 make 2295, and
            // 2295 * 28 >> 8 is 251.
            line[x] = static_cast<std::uint8_t>((sum * 28) >> 8);
        }
    }
}

void add_samples(const std::uint8_t *source, const std::uint8_t *previous,
                 const std::uint8_t *foreground, const std::uint8_t *known, std::size_t count,
                 int threshold, std::uint16_t *sums, std::uint16_t *counts) {
    for (std::size_t i = 0; i < count; ++i) {
        const bool is_stable = difference(source[i], previous[i]) <= threshold;
        // A changed pixel drops its old sum and length, and its present sample is the first of the
        // new run.
        const int sum = (is_stable ? sums[i] : 0) + source[i];
        const int length = (is_stable ? counts[i] : 0) + 1;
        const bool is_background = (foreground[i] | known[i]) == 0;
        // Foreground or known pixels lose their run, so their next sample starts from nothing. The
        // sum fits in 16 bits for runs of up to 257 samples: 257 * 255 = 65535.
        sums[i] = static_cast<std::uint16_t>(is_background ? sum : 0);
        counts[i] = static_cast<std::uint16_t>(is_background ? length : 0);
    }
}

void take_means(const std::uint16_t *sums, const std::uint16_t *counts, std::size_t count,
                int least, std::uint8_t *background) {
    for (std::size_t i = 0; i < count; ++i) {
        // A pixel without a run has a count of 0; the 1 avoids dividing by it. With a least of 1
        // or more, that mean isn't used.
        const float mean =
            static_cast<float>(sums[i]) / static_cast<float>(std::max<int>(counts[i], 1));
        const int old = background[i];
        // Adding a half before cutting rounds to the nearest level: a sum of 302 over 3 samples is
        // 100.67 and gives 101. Shorter runs leave the old background as it is.
        background[i] =
            static_cast<std::uint8_t>(counts[i] >= least ? static_cast<int>(mean + 0.5F) : old);
    }
}

void differ(const std::uint8_t *source, const std::uint8_t *background, std::size_t count,
            int threshold, std::uint8_t *map) {
    // As a byte, the limit can be compared with many distances at once. A negative threshold works
    // as 0, and one of 255 or more leaves the map empty, since no distance is greater.
    const auto limit = static_cast<std::uint8_t>(std::clamp(threshold, 0, 255));
    for (std::size_t i = 0; i < count; ++i) {
        map[i] = apart(source[i], background[i]) > limit ? 1 : 0;
    }
}

void know_again(const std::uint8_t *source, std::size_t count, int threshold, int gain,
                const known_level &known, std::uint8_t *map) {
    // Below a count of 10 a level may still be replaced; from 64 on it is known. In between it
    // stays, even while something else is seen there.
    constexpr std::uint8_t hardly = 10, well = 64, most = 255;
    const auto limit = static_cast<std::uint8_t>(std::clamp(threshold, 0, 255));
    // The gain has to fit in a byte. The division cuts: a gain of 3 falls by 1, but a gain of 2
    // never falls.
    const auto more = static_cast<std::uint8_t>(gain), less = static_cast<std::uint8_t>(gain / 3);
    std::uint8_t *const levels = known.levels, *const counts = known.counts;
    std::uint8_t *const seen = known.seen;
// Planes don't overlap; there are too many of them for the compiler to ask.
#pragma GCC ivdep
    for (std::size_t i = 0; i < count; ++i) {
        // The old values are read before anything is written, so a level is judged by its count
        // before this picture: one that rises from 62 to 65 now is known only from the next
        // picture on.
        const std::uint8_t level = levels[i], now = source[i], times = counts[i];
        const std::uint8_t is_other = mask_of(map[i] != 0);
        // Only pixels that differ from the background can be there. Where the background itself
        // shows, the count falls.
        const std::uint8_t is_there = is_other & mask_of(apart(now, level) <= limit);
        const std::uint8_t is_known = is_there & mask_of(times >= well);
        const std::uint8_t is_news = is_other & ~is_there & mask_of(times < hardly);
        const std::uint8_t room = most - times;
        // Counts stop at the ends instead of wrapping: with a gain of 6, 253 rises to 255, and 1
        // falls to 0.
        counts[i] = choose(is_there, times + std::min(more, room), times - std::min(less, times));
        // A new level doesn't reset the count, which has just fallen; it rises once the new level
        // is seen again.
        levels[i] = choose(is_news, now, level);
        // Known pixels leave the map in the next step, so this is what tells absorb_resting about
        // them.
        seen[i] = is_known & 1;
        map[i] = is_other & ~is_known & 1;
    }
}

std::size_t keep_majority(const std::uint8_t *from, std::uint8_t *to, int width, int height) {
    // The loops below don't write the outermost lines and columns, so those stay 0 from here. As
    // this clears the whole result, and the source is read afterwards, the two must be different
    // planes.
    std::memset(to, 0, static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
    // The sum of three pixels one above the other, for each column. Neighbouring results share
    // these sums, so nine pixels cost two additions. The map has to hold 0 and 1 only.
    std::vector<std::uint8_t> columns(static_cast<std::size_t>(width));
    std::size_t kept = 0;
    for (int y = 1; y + 1 < height; ++y) {
        const std::uint8_t *const line = from + static_cast<std::ptrdiff_t>(y) * width;
        std::uint8_t *const result = to + static_cast<std::ptrdiff_t>(y) * width;
        for (int x = 0; x < width; ++x)
            columns[static_cast<std::size_t>(x)] =
                static_cast<std::uint8_t>(line[x - width] + line[x] + line[x + width]);
        const std::uint8_t *const c = columns.data();
        // The pixel itself is just one of the nine votes: an empty one with five set neighbours is
        // set, and a set one with three is cleared.
        for (int x = 1; x < width - 1; ++x)
            result[x] = static_cast<std::uint8_t>(c[x - 1] + c[x] + c[x + 1]) >= 5 ? 1 : 0;
        kept += count_set(result, width);
    }
    return kept;
}

void absorb_resting(const std::uint8_t *source, const std::uint8_t *previous,
                    std::uint8_t *foreground, const known_level &known, std::size_t count,
                    int threshold, int pictures, std::uint8_t *resting, std::uint8_t *background) {
    const auto stable = static_cast<std::uint8_t>(std::clamp(threshold, 0, 255));
    // At least 1, since a length of 0 would otherwise be enough and absorb every pixel. At most
    // 254, so that the length reaches the limit and goes back to 0 before its byte can wrap.
    const auto enough = static_cast<std::uint8_t>(std::clamp(pictures, 1, 254));
    std::uint8_t *const levels = known.levels;
    const std::uint8_t *const seen = known.seen;
#pragma GCC ivdep
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint8_t now = source[i], behind = background[i];
        const std::uint8_t is_known = mask_of(seen[i] != 0);
        // know_again took the known pixels out of its map, so they are asked for separately. A
        // pixel that moved on from the previous picture's level, or is neither foreground nor
        // known, gets 0 and its length starts again.
        const std::uint8_t rests =
            (mask_of(foreground[i] != 0) | is_known) & mask_of(apart(now, previous[i]) <= stable);
        const std::uint8_t length = (resting[i] + 1) & rests;
        const std::uint8_t is_over = mask_of(length >= enough);
        // For a known pixel, level and background change places: with a background of 100, a level
        // of 160 and 158 seen for long enough, the background becomes 158 and the level 100. The
        // count stays, so the old background is known at once. Other pixels keep their level.
        levels[i] = choose(is_over & is_known, behind, levels[i]);
        background[i] = choose(is_over, now, behind);
        // An absorbed pixel leaves the foreground in the same picture, and its length begins at 0
        // again.
        foreground[i] &= ~is_over;
        resting[i] = length & ~is_over;
    }
}

} // namespace pixels
