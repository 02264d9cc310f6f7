/*
 * Compares the coder with known bytes, for a fresh state and for one carried over, and checks that
 * the decoder ends where the coder did. A second test gives the decoder a header with an index
 * beyond the table and a block shorter than a header.
 */
#include "runtime/adpcm/adpcm.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <string>

namespace {

std::string hex(std::span<const std::uint8_t> bytes) {
    std::string text;
    for (const std::uint8_t each : bytes) {
        char two[3];
        std::snprintf(two, sizeof two, "%02x", each);
        text += two;
    }
    return text;
}

// What another coder of this kind makes of the same samples.
TEST(Adpcm, CodesAsOthersDo) {
    const std::array<std::int16_t, 17> wave = {0,     3963,   7494,   10208,  11811, 12129,
                                               10933, 8736,   5583,   1826,   -2116, -6008,
                                               -9037, -11067, -11869, -11352, -9567};
    std::array<std::uint8_t, adpcm_block_size(17)> block;
    adpcm_state state;
    // 17 samples need 4 + 9 bytes; the last four bits are filler, so decoding gives 18 samples and
    // heard[16] is the last real one.
    EXPECT_EQ(adpcm_encode_block(wave, block.data(), state), block.size());
    EXPECT_EQ(hex(block), "00000000077777777cbcaa8020");
    EXPECT_EQ(state.predicted, -9385);
    EXPECT_EQ(state.index, 62);

    std::array<std::int16_t, 18> heard;
    EXPECT_EQ(adpcm_decode_block(block, heard.data()), 18);
    EXPECT_EQ(heard[16], -9385) << "what the coder ended with";

    const std::array<std::int16_t, 4> jumps = {32767, -32768, 0, 5};
    // The header shows this state: -1234 is fb2e and 80 is 50.
    state = {-1234, 80};
    EXPECT_EQ(adpcm_encode_block(jumps, block.data(), state), 6U);
    EXPECT_EQ(hex(std::span(block).first(6)), "fb2e50007f48");
}

TEST(Adpcm, BlocksOfOthersStayWithinTheTables) {
    // Index 255 is beyond the 89 steps, and the codes push the prediction past its upper limit.
    std::array<std::uint8_t, 8> block = {0x7f, 0xff, 0xff, 0, 0x77, 0x77, 0xff, 0xff};
    std::array<std::int16_t, 8> heard;
    EXPECT_EQ(adpcm_decode_block(block, heard.data()), 8);
    EXPECT_EQ(adpcm_decode_block(std::span(block).first(3), heard.data()), -1);
}

} // namespace
