#include "streams/sounddev/sounddev.h"

#include "board/i2c/i2c.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "platform/soundchip/soundchip.h"
#include "streams/audio/audio.h"
#include "vout/audiocodec/audiocodec.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace {

using sound = std::vector<std::int16_t>;

TEST(SoundDevices, LocalChannelsAreFiles) {
    chip::power_on();
    i2c_setup(1);
    i2c_start_queue(1);
    soundchip::attach();
    wm8750_init(true);
    soundchip::plug(0, "tone 440");
    for (const char *name : {"aud/in2", "aud/in", "aud/in0x", "aud/out-1", "aud", "aud/speaker"})
        EXPECT_EQ(aud_open(name, posix::RDONLY), -1) << name;
    const int input = aud_open("AUD/in0", posix::RDONLY);
    const int output = aud_open("AUD/out1", posix::WRONLY);
    ASSERT_GT(input, 0);
    ASSERT_GT(output, 0);
    std::int32_t value = 16000;
    EXPECT_EQ(aud_ioctl(input, AUDIO_SET_RATE, &value), 0);
    kernel::advance(100);
    EXPECT_EQ(aud_ioctl(input, AUDIO_COUNT, &value), 0);
    EXPECT_NEAR(value, 1600, 1);
    sound samples(1000);
    EXPECT_EQ(aud_read(input, samples.data(), 2001), 2000);
    EXPECT_TRUE(std::ranges::any_of(samples, [](int each) { return each > 10000; }));
    EXPECT_EQ(aud_write(output, samples.data(), 2000), 2000);
    EXPECT_EQ(aud_ioctl(output, AUDIO_GET_RATE, &value), 0);
    EXPECT_EQ(value, 8000);
    EXPECT_EQ(aud_ioctl(output, AUDIO_SET_LEVEL, nullptr), -1);
    EXPECT_EQ(aud_ioctl(output, 12345, &value), -1);
    EXPECT_EQ(aud_close(input), 0);
    EXPECT_EQ(aud_close(input), -1);
    EXPECT_EQ(aud_read(input, samples.data(), 100), -1);
    aud_close(output);
}

sound read_remote(int reader, std::size_t most = 200000) {
    sound samples(most);
    const int count = rem_audio_read(reader, samples.data(), 2 * most);
    samples.resize(static_cast<std::size_t>(std::max(count, 0)) / 2);
    return samples;
}

TEST(SoundDevices, SoundFromTheNetworkReachesAllReaders) {
    EXPECT_EQ(rem_audio_open("REM_AUD/in0", posix::RDONLY), -1) << "nobody has started it";
    EXPECT_EQ(rem_audio_init(), 10);
    for (const char *name : {"REM_AUD/in10", "REM_AUD/out0", "REM_AUD"})
        EXPECT_EQ(rem_audio_open(name, posix::RDONLY), -1) << name;

    const int early = rem_audio_open("REM_AUD/in9", posix::RDONLY);
    EXPECT_EQ(read_remote(early).size(), 0u);
    const int writer = rem_audio_open("REM_AUD/IN9", posix::WRONLY);
    EXPECT_EQ(rem_audio_open("REM_AUD/in9", posix::WRONLY), -1) << "one writer at a time";
    sound sent(100000);
    std::iota(sent.begin(), sent.end(), std::int16_t{0});
    EXPECT_EQ(rem_audio_write(writer, sent.data(), 2 * sent.size()), 200000);
    const int late = rem_audio_open("REM_AUD/in9", posix::RDONLY);
    EXPECT_EQ(read_remote(early), sent);
    EXPECT_EQ(read_remote(late).size(), 0u);

    // Over the ring's end, and once more than it holds.
    EXPECT_EQ(rem_audio_write(writer, sent.data(), 2 * sent.size() + 1), 200000);
    EXPECT_EQ(rem_audio_ioctl(late, AUDIO_COUNT, nullptr), 100000);
    EXPECT_EQ(read_remote(late), sent);
    rem_audio_write(writer, sent.data(), 2 * sent.size());
    const sound rest = read_remote(early);
    EXPECT_EQ(rest.size(), 131072u) << "the oldest are lost";
    EXPECT_TRUE(std::equal(sent.rbegin(), sent.rend(), rest.rbegin()));

    EXPECT_EQ(rem_audio_read(writer, sent.data(), 2), -1);
    EXPECT_EQ(rem_audio_write(late, sent.data(), 2), -1);
    EXPECT_EQ(rem_audio_close(writer), 0);
    EXPECT_EQ(rem_audio_close(writer), -1);
    EXPECT_EQ(read_remote(late).size(), 0u);

    std::vector<int> readers;
    while (readers.size() < 20 && (readers.empty() || readers.back() >= 0))
        readers.push_back(rem_audio_open("REM_AUD/in9", posix::RDONLY));
    EXPECT_EQ(readers.size(), 15u) << "sixteen readers with the two above";
    for (const int unknown : {0x0a, 0xfff0009, -1})
        EXPECT_EQ(rem_audio_read(unknown, sent.data(), 2), -1) << unknown;
}

} // namespace
