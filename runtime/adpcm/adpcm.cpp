/*
 * Packs 16-bit samples into 4-bit codes, unpacks them, and widens ten-bit samples. Both directions
 * go through one codec, which holds the predicted sample and an index into the step table. The
 * encoder runs the decoder on each code it makes, so both sides reach the same state. Each block
 * starts with the state before its first sample and can be decoded alone, while adpcm_state
 * carries the encoder from block to block.
 */
#include "runtime/adpcm/adpcm.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace {

constexpr std::array<std::int16_t, 89> steps = {
    7,     8,     9,     10,    11,    12,    13,    14,    16,    17,    19,   21,    23,
    25,    28,    31,    34,    37,    41,    45,    50,    55,    60,    66,   73,    80,
    88,    97,    107,   118,   130,   143,   157,   173,   190,   209,   230,  253,   279,
    307,   337,   371,   408,   449,   494,   544,   598,   658,   724,   796,  876,   963,
    1060,  1166,  1282,  1411,  1552,  1707,  1878,  2066,  2272,  2499,  2749, 3024,  3327,
    3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845,  8630,  9493, 10442, 11487,
    12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};
// Looked up by a code's lower three bits: small changes make the step finer by one index, large
// ones coarser by up to 8.
constexpr std::array<int, 8> adjustments = {-1, -1, -1, -1, 2, 4, 6, 8};
constexpr std::size_t header = 4;

class codec {
  public:
    // The index may come from a received block, where a byte can hold up to 255; the limit keeps
    // it within the table.
    explicit codec(const adpcm_state &state)
        : predicted_(state.predicted), index_(std::min<int>(state.index, steps.size() - 1)) {}

    int encode(int sample) {
        const int step = steps[static_cast<std::size_t>(index_)];
        int difference = sample - predicted_;
        int code = difference < 0 ? 8 : 0;
        difference = std::abs(difference);
        // Halves the step three times and takes off what fits. With step 16 and difference 30: 16
        // fits, then 8, then 4, which gives code 7 and leaves 2.
        for (int bit = 4, part = step; bit > 0; bit >>= 1, part >>= 1) {
            if (difference < part) continue;
            code |= bit;
            difference -= part;
        }
        // Moves on by what the decoder will hear, not by the true sample; otherwise rounding
        // errors would add up between the two sides.
        decode(code);
        return code;
    }

    std::int16_t decode(int code) {
        const int step = steps[static_cast<std::size_t>(index_)];
        // The eighth of a step makes up for half of the finest part. Code 7 at step 16 gives 2 +
        // 16 + 8 + 4 = 30.
        int change = step >> 3;
        for (int bit = 4, part = step; bit > 0; bit >>= 1, part >>= 1)
            if ((code & bit) != 0) change += part;
        predicted_ = std::clamp(predicted_ + ((code & 8) != 0 ? -change : change), -32768, 32767);
        index_ = std::clamp(index_ + adjustments[static_cast<std::size_t>(code & 7)], 0,
                            static_cast<int>(steps.size()) - 1);
        return static_cast<std::int16_t>(predicted_);
    }

    adpcm_state state() const {
        return {static_cast<std::int16_t>(predicted_), static_cast<std::uint8_t>(index_)};
    }

  private:
    int predicted_, index_;
};

} // namespace

std::size_t adpcm_encode_block(std::span<const std::int16_t> samples, std::uint8_t *block,
                               adpcm_state &state) {
    codec own(state);
    // Read before any sample is encoded, and from the codec, so that the header gets the limited
    // index.
    const auto before = static_cast<std::uint16_t>(own.state().predicted);
    block[0] = static_cast<std::uint8_t>(before >> 8);
    block[1] = static_cast<std::uint8_t>(before);
    block[2] = own.state().index;
    block[3] = 0;
    for (std::size_t i = 0; i < samples.size(); i += 2) {
        const int first = own.encode(samples[i]);
        // An odd last sample shares its byte with a 0 that never went through the codec, so the
        // state stays that of the real sample. The decoder still returns a sample for it.
        const int second = i + 1 < samples.size() ? own.encode(samples[i + 1]) : 0;
        block[header + i / 2] = static_cast<std::uint8_t>(first << 4 | second);
    }
    state = own.state();
    return adpcm_block_size(samples.size());
}

int adpcm_decode_block(std::span<const std::uint8_t> block, std::int16_t *samples) {
    if (block.size() < header) return -1;
    // The cast brings back the sign: 0xfb2e becomes -1234.
    codec own({static_cast<std::int16_t>(block[0] << 8 | block[1]), block[2]});
    for (const std::uint8_t each : block.subspan(header)) {
        *samples++ = own.decode(each >> 4);
        *samples++ = own.decode(each & 15);
    }
    return static_cast<int>((block.size() - header) * 2);
}

void audio_pcm10_to_pcm16(std::span<std::int16_t> samples, int format) {
    if (format != 1 && format != 2) return;
    // Moves the middle from 512 to 0 and fills 16 bits: 0 becomes -32768 and 1023 becomes 32704.
    // Samples of other formats stay as they are.
    for (std::int16_t &each : samples) each = static_cast<std::int16_t>((each - 512) * 64);
}
