// Sound in four bits a sample (IMA ADPCM), as recordings, viewers and other units have it. Any
// context.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Goes on from block to block.
struct adpcm_state {
    std::int16_t predicted = 0;
    std::uint8_t index = 0; // of the step, 0 to 88
};

// A block begins with the state before it, and holds two samples a byte.
constexpr std::size_t adpcm_block_size(std::size_t samples) {
    return 4 + (samples + 1) / 2;
}
// `block` has room for adpcm_block_size of the samples. The bytes written.
std::size_t adpcm_encode_block(std::span<const std::int16_t> samples, std::uint8_t *block,
                               adpcm_state &state);
// `samples` has room for two for each byte behind the header. Their count; -1 for what is no block.
int adpcm_decode_block(std::span<const std::uint8_t> block, std::int16_t *samples);

// Widens samples of the formats 1 and 2, which have ten bits.
void audio_pcm10_to_pcm16(std::span<std::int16_t> samples, int format);
