/*
 * Sends tones through the sound streams and measures what comes out. The small functions in front
 * make a tone, write or read it, and reduce a recording to its peak and its count of rises, which
 * stand for level and pitch. The tests move time on with kernel::advance, in milliseconds, and so
 * know how many samples to expect. They share one powered chip and a limited set of streams, so
 * each test closes what it opened.
 */
#include "vout/aci/aci.h"

#include "board/i2c/i2c.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "platform/soundchip/soundchip.h"
#include "vout/audiocodec/audiocodec.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include <gtest/gtest.h>

namespace {

using sound = std::vector<std::int16_t>;

// The sine starts at zero, and the length is cut to whole samples: 22050 hertz for 500 ms gives
// 11025.
sound make_tone(int hertz, int rate, int ms, double level = 8000) {
    sound samples(static_cast<std::size_t>(rate * ms / 1000));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = static_cast<std::int16_t>(
            level * std::sin(2 * std::numbers::pi * hertz * static_cast<double>(i) / rate));
    return samples;
}

// Behind the first tenth, where a converter begins.
int loudest(const sound &samples) {
    const auto begin = samples.begin() + std::ssize(samples) / 10;
    // Only peaks above zero count, and an empty recording gives 0.
    return begin == samples.end() ? 0 : *std::max_element(begin, samples.end());
}

// Rises through zero, which are the tone's hertz in a second.
int rises(const sound &samples) {
    int count = 0;
    // A rise needs a sample below zero before it, so a tone that begins at zero counts one less
    // than its periods.
    for (std::size_t i = 1; i < samples.size(); ++i)
        count += samples[i - 1] < 0 && samples[i] >= 0 ? 1 : 0;
    return count;
}

// Has room for more than the four seconds at 8000 hertz that an input keeps. A refused read looks
// like an empty one here.
sound read_all(int stream) {
    sound samples(100000);
    const int count = aci_read_stream(stream, samples.data(), static_cast<int>(samples.size()));
    samples.resize(static_cast<std::size_t>(std::max(count, 0)));
    return samples;
}

int write(int stream, const sound &samples) {
    return aci_write_stream(stream, samples.data(), static_cast<int>(samples.size()));
}

// What an output has played in the last milliseconds.
sound heard(int output, int ms) {
    sound samples(static_cast<std::size_t>(soundchip::hertz / 1000 * ms));
    soundchip::hear(output, soundchip::now() - std::ssize(samples), samples);
    return samples;
}

class Aci : public testing::Test {
  protected:
    // Runs once for all tests. The bus must be up and the chip attached before wm8750_init, whose
    // reset would otherwise get no answer.
    static void SetUpTestSuite() {
        chip::power_on();
        i2c_setup(1);
        i2c_start_queue(1);
        soundchip::attach();
        ASSERT_EQ(wm8750_init(true), 2);
    }
};

TEST_F(Aci, ReadersOfOneInputHearItAtTheirOwnRates) {
    soundchip::plug(0, "tone 1000");
    const int slow = aci_open_stream(0, ACI_INPUT);
    const int fast = aci_open_stream(0, ACI_INPUT);
    EXPECT_EQ(aci_control(slow, ACI_GET_RATE, 0), 8000);
    EXPECT_EQ(aci_control(fast, ACI_SET_OWN_RATE, 44100), 0);
    EXPECT_EQ(read_all(slow).size(), 0u) << "what comes from now on";
    kernel::advance(1000);
    EXPECT_NEAR(aci_stream_control(slow, ACI_COUNT, 0), 8000, 1);
    // Both get the whole second, so what one reader takes isn't lost for the other.
    for (const auto &[stream, rate] : {std::pair(slow, 8000), std::pair(fast, 44100)}) {
        const sound samples = read_all(stream);
        EXPECT_NEAR(static_cast<double>(samples.size()), rate, rate / 100.0);
        EXPECT_NEAR(rises(samples), 1000, 10);
        EXPECT_NEAR(loudest(samples), 16384, 200);
    }

    EXPECT_EQ(aci_stream_control(slow, ACI_LEVEL, 1), 0);
    kernel::advance(200);
    const int quiet = loudest(read_all(slow));
    EXPECT_TRUE(quiet > 1000 && quiet < 5000) << quiet;
    EXPECT_EQ(aci_stream_control(slow, ACI_AUTOMATIC_LEVEL, 1), 0);
    kernel::advance(200);
    // 32768 * 10^(-12/20) is 8231.
    EXPECT_NEAR(loudest(read_all(slow)), 8231, 200) << "12 dB below the loudest";

    // A minute makes 480000 samples at 8000 hertz, of which the last 32000 remain.
    kernel::advance(60'000);
    EXPECT_NEAR(static_cast<double>(read_all(slow).size()), 4 * 8000, 100) << "older ones are gone";
    EXPECT_EQ(aci_close_stream(slow), 0);
    EXPECT_EQ(aci_close_stream(fast), 0);
    EXPECT_LT(aci_read_stream(slow, nullptr, 0), 0);
}

TEST_F(Aci, WhatSeveralWriteIsMixedAndPlayedToTheEnd) {
    const int low = aci_open_stream(1, ACI_OUTPUT);
    const int high = aci_open_stream(1, ACI_OUTPUT);
    aci_stream_control(low, ACI_LEVEL, 64);
    aci_control(high, ACI_SET_OWN_RATE, 22050);
    EXPECT_EQ(write(low, make_tone(500, 8000, 1000)), 8000);
    EXPECT_EQ(write(high, make_tone(500, 22050, 500)), 11025);
    EXPECT_EQ(aci_write_stream(low, nullptr, 0), 0);
    // The half second just written still plays. Both tones run in step, so 8000 and 8000 add up to
    // 16000.
    EXPECT_EQ(aci_close_stream(high), 0);
    kernel::advance(500);
    EXPECT_NEAR(loudest(heard(1, 200)), 16000, 50);
    kernel::advance(599);
    // After 1099 ms one millisecond of the 1000 is left, so playing began 100 ms after the write.
    EXPECT_EQ(aci_stream_control(low, ACI_COUNT, 0), 8);
    EXPECT_NEAR(loudest(heard(1, 200)), 8000, 50);
    // In 999 ms 500 periods of 2 ms begin, and the first follows silence, which is no rise.
    EXPECT_EQ(rises(heard(1, 1000)), 499) << "nothing is missing between the pieces";
    EXPECT_EQ(loudest(heard(0, 200)), 0);
    kernel::advance(300);
    EXPECT_EQ(loudest(heard(1, 200)), 0);

    EXPECT_LT(write(low, make_tone(500, 8000, 5000)), 5 * 8000) << "it takes what has room";
    aci_stream_control(low, ACI_PURGE, 0);
    kernel::advance(300);
    EXPECT_EQ(loudest(heard(1, 200)), 0);
    aci_close_stream(low);
}

// Its clock runs one per cent fast: after an hour it would lag half a minute.
TEST_F(Aci, LiveSoundNeverLagsForGood) {
    const int stream = aci_open_stream(0, ACI_OUTPUT);
    aci_stream_control(stream, ACI_OUT_LEVEL, 800);
    const sound piece = make_tone(400, 8000, 50);
    int longest = 0;
    for (int sent = 0; sent < 2000; ++sent) {
        write(stream, piece);
        // 100 ms of sound for 99 ms of time: 2000 pieces would leave 8000 samples waiting if none
        // were dropped.
        kernel::advance(sent % 2 == 0 ? 50 : 49);
        longest = std::max(longest, aci_stream_control(stream, ACI_COUNT, 0));
    }
    EXPECT_LT(longest, 2400);

    // What comes by the second loses nothing.
    aci_stream_control(stream, ACI_PURGE, 0);
    const sound half = make_tone(400, 8000, 500);
    for (int second = 0; second < 60; ++second) {
        // These 8000 waiting samples exceed the 2400 from above, yet none may be dropped, as they
        // are played before the next ones come.
        EXPECT_EQ(write(stream, half) + write(stream, half), 8000);
        EXPECT_GT(aci_stream_control(stream, ACI_COUNT, 0), 8000 - 10);
        kernel::advance(1000);
    }
    aci_close_stream(stream);
}

TEST_F(Aci, RefusesWhatThereIsNot) {
    EXPECT_LT(aci_open_stream(2, ACI_INPUT), 0);
    EXPECT_LT(aci_open_stream(-1, ACI_OUTPUT), 0);
    const int stream = aci_open_stream(0, ACI_OUTPUT);
    EXPECT_LT(aci_control(stream, ACI_SET_RATE, 0), 0);
    EXPECT_LT(aci_stream_control(stream, ACI_BOOST, 1), 0);
    EXPECT_LT(read_all(stream).size(), 1u);
    std::vector<int> others;
    // Ends with the first refusal, which is kept too: 14 open ones and the refusal make 15, and
    // together with the first stream fifteen are open.
    while (others.size() < 20 &&
           (others.push_back(aci_open_stream(0, ACI_OUTPUT)), others.back() > 0)) {
    }
    EXPECT_EQ(others.size(), 15u) << "fifteen at once";
    for (const int each : others) aci_close_stream(each);
    aci_close_stream(stream);
}

} // namespace
