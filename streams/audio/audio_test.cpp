/*
 * Checks which physical channel serves whom, which payload type a recording gets, which WAV files
 * are played, and which of several sounds is heard. Small helpers build WAV files byte by byte, so
 * that single fields can be wrong. The last test plays a tone of two seconds through a simulated
 * sound chip and reads the volume register to learn whose sound is on. Its steps build on each
 * other: most cancel what plays and wait before the next begins.
 */
#include "streams/audio/audio.h"

#include "alarms/services/services.h"
#include "board/hwconfig/hwconfig.h"
#include "board/i2c/i2c.h"
#include "cameras/vidfncs/vidfncs.h"
#include "fs/testing/memfs.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "platform/soundchip/soundchip.h"
#include "runtime/turn/turn.h"
#include "streams/audio/internal.h"
#include "streams/audio/wavfile.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"
#include "vout/audiocodec/audiocodec.h"

#include <algorithm>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;

class Audio : public testing::Test {
  protected:
    // Runs once for the whole suite, so a setting that one test changes is still changed in the
    // next.
    static void SetUpTestSuite() {
        hw_config.cameras = 4;
        core_variables_init();
        vidfncs_init();
        audio_create_settings();
        memfs::mount("/appdrive");
    }
};

// Two inputs and two outputs: the inputs belong to the first two cameras, output 0 is the unit's
// own and output 1 the network's. Numbers beyond these, negative ones and an unknown kind give -1.
TEST_F(Audio, EveryChannelHasItsUse) {
    struct {
        int direction, number, kind, expected;
    } const cases[] = {
        {1, 0, 0, 0},  {1, 1, 0, -1},  {0, 0, 0, 1},  {0, 1, 0, -1}, {0, 0, 1, 0},   {0, 1, 1, 1},
        {0, 2, 1, -1}, {0, 32, 1, -1}, {1, 0, 1, -1}, {1, 0, 2, -1}, {0, 36, 1, -1}, {0, -1, 0, -1},
    };
    for (const auto &each : cases)
        EXPECT_EQ(audio_channel_map(each.direction, each.number, each.kind), each.expected)
            << each.direction << " " << each.number << " " << each.kind;

    // The second camera is now another unit's: its input belongs to nobody.
    set_sysvar("cam_mode[1]", "4");
    EXPECT_EQ(audio_channel_map(0, 1, 1), -1);
    // From 32 on, numbers count the inputs without a camera, so 32 is the first of them: channel
    // 1.
    EXPECT_EQ(audio_channel_map(0, 32, 1), 1);
    set_sysvar("aud_input_mode[1]", "1");
    EXPECT_EQ(audio_channel_map(0, 32, 1), -1);
    // Now the unit itself uses the input, so it is its first own one and no longer among the free
    // ones.
    EXPECT_EQ(audio_channel_map(1, 0, 1), 1);
}

// The setting needn't be a rate that exists: 11000 becomes 11025, but 47999 becomes 44100 although
// 48000 is nearer. Whatever is above the highest gets 48000.
TEST_F(Audio, TheRecordedTypeFollowsRateAndCoding) {
    struct {
        const char *rate;
        int adpcm, plain, hertz;
    } const cases[] = {{"0", 5, 100, 8000},       {"11000", 16, 101, 11025},
                       {"16000", 6, 102, 16000},  {"22050", 17, 103, 22050},
                       {"32000", 96, 104, 32000}, {"47999", 97, 11, 44100},
                       {"48000", 98, 105, 48000}, {"2147483647", 98, 105, 48000}};
    for (const auto &each : cases) {
        set_sysvar("aud_record_fs", each.rate);
        set_sysvar("aud_record_L16", "0");
        EXPECT_EQ(audio_record_type(), each.adpcm) << each.rate;
        EXPECT_TRUE(audio_is_adpcm(each.adpcm));
        set_sysvar("aud_record_L16", "1");
        EXPECT_EQ(audio_record_type(), each.plain) << each.rate;
        EXPECT_FALSE(audio_is_adpcm(each.plain));
        EXPECT_EQ(audio_rate_of(each.plain), each.hertz);
        EXPECT_EQ(audio_rate_of(each.adpcm), each.hertz);
    }
    EXPECT_EQ(audio_rate_of(1000), 8000);
}

// Lowest byte first, as WAV files have it: little(16000, 4) gives 80 3E 00 00 in hex. The size
// must not exceed 4, the bytes of the value.
std::string little(std::uint32_t value, int size) {
    std::string bytes;
    for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> 8 * i);
    return bytes;
}
// The size is that of the body as given; no byte is added behind an odd one.
std::string chunk(const std::string &name, const std::string &body) {
    return name + little(static_cast<std::uint32_t>(body.size()), 4) + body;
}
// The 16 bytes of a plain format chunk. The bytes of a sample frame are fixed at 2, whatever
// channels and bits say.
std::string format(int tag, int channels, std::uint32_t rate, std::uint32_t bytes_a_second,
                   int bits) {
    return little(static_cast<std::uint32_t>(tag), 2) +
           little(static_cast<std::uint32_t>(channels), 2) + little(rate, 4) +
           little(bytes_a_second, 4) + little(2, 2) + little(static_cast<std::uint32_t>(bits), 2);
}

void store(const char *path, const std::string &file) {
    // TRUNC matters, as the same path is used for each case: the end of a longer file would
    // otherwise remain behind a shorter one.
    const int made = posix::open(path, posix::WRONLY | posix::CREAT | posix::TRUNC);
    posix::write(made, file.data(), file.size());
    posix::close(made);
}

// How many samples are played; -1 for a file that is refused.
int play(const std::string &file) {
    store("/appdrive/a.wav", file);
    audio::wav_file wav("/appdrive/a.wav");
    EXPECT_TRUE(wav.is_open());
    if (!wav.find_samples()) return -1;
    // Seven doesn't divide the 20 samples of most cases, so the reads give 7, 7, 6 and then 0,
    // which ends the loop.
    std::vector<std::int16_t> samples(7);
    std::size_t all = 0;
    while (const std::size_t count = wav.read(samples)) all += count;
    return static_cast<int>(all);
}

TEST_F(Audio, OnlySoundFilesArePlayedAndAllOfThemEnds) {
    const std::string head = "RIFF\xff\xff\xff\xffWAVE";
    const std::string good = chunk("fmt ", format(1, 1, 8000, 16000, 16));
    // 40 bytes are 20 samples of 16 bits. A second such chunk in a file isn't played, so the count
    // stays 20.
    const std::string sound = chunk("data", std::string(40, 'x'));
    struct {
        const char *what;
        std::string file;
        // Half samples are dropped: 9 bytes give 4 and a size of 7 gives 3. A size beyond the end
        // of the file is cut for sound, but for a chunk to be skipped it leads to a refusal.
        int samples;
    } const cases[] = {
        {"a plain one", head + good + sound, 20},
        {"texts before and behind", head + chunk("LIST", "abc\0"s) + good + sound + sound, 20},
        {"a longer format", head + chunk("fmt ", format(1, 1, 8000, 16000, 16) + "\0\0"s) + sound,
         20},
        {"no bytes a second", head + chunk("fmt ", format(1, 1, 8000, 0, 16)) + sound, 20},
        {"sound without a format", head + sound + good, -1},
        {"more sound than there is", head + good + "data\xff\xff\xff\xff" + std::string(9, 'x'), 4},
        {"an odd size", head + good + "data\x07\0\0\0"s + std::string(40, 'x'), 3},
        {"a huge chunk", head + good + "junk\xff\xff\xff\xff" + sound, -1},
        {"a short format", head + chunk("fmt ", "\1\0\1\0"s) + sound, -1},
        {"coded", head + chunk("fmt ", format(17, 1, 8000, 4000, 4)) + sound, -1},
        {"stereo", head + chunk("fmt ", format(1, 2, 8000, 32000, 16)) + sound, -1},
        {"eight bits", head + chunk("fmt ", format(1, 1, 8000, 8000, 8)) + sound, -1},
        {"an unknown rate", head + chunk("fmt ", format(1, 1, 12000, 24000, 16)) + sound, -1},
        {"no WAV file", "RIFFabcdAVI " + good + sound, -1},
        {"nothing", "", -1},
        {"a head", head + good, -1},
    };
    for (const auto &each : cases) EXPECT_EQ(play(each.file), each.samples) << each.what;
}

TEST_F(Audio, OneMessageAtATimeWithAVolumeOfItsOwn) {
    chip::power_on();
    i2c_setup(1);
    i2c_start_queue(1);
    soundchip::attach();
    wm8750_init(true);
    set_sysvar("aud_play_volume", "32");
    kernel::settle();
    // The low seven bits of the register are the level.
    const auto volume = [] { return soundchip::register_value(3) & 0x7f; }; // of the second output
    const int usual = volume();
    const std::string second(16000, 'x');
    // 32000 bytes at 16000 a second last two seconds, the measure for all the waits below.
    const std::string tone = "RIFF\0\0\0\0WAVE"s + chunk("fmt ", format(1, 1, 8000, 16000, 16)) +
                             chunk("data", second + second);
    store("/appdrive/b.wav", tone);
    const int session = audio_play_file("b.wav", nullptr, 50, 0);
    EXPECT_GT(session, 0);
    kernel::advance(1000);
    EXPECT_GT(volume(), usual);
    EXPECT_EQ(audio_play_file("b.wav", nullptr, 0, 0), -1) << "another one is heard";
    // 1000 + 1300 ms is past the two seconds, so the message has ended by itself.
    kernel::advance(1300);
    EXPECT_EQ(volume(), usual) << "that of the setting";

    EXPECT_GT(audio_play_file("b.wav", nullptr, 50, 0), session);
    kernel::advance(500);
    cancel_audio_message();
    kernel::advance(200);
    EXPECT_EQ(volume(), usual);
    std::vector<std::int16_t> heard(100);
    // The last 100 samples up to now, from the second output: after a cancel they must be silence,
    // not a rest of the tone.
    soundchip::hear(1, soundchip::now() - std::ssize(heard), heard);
    EXPECT_EQ(std::ranges::count(heard, 0), std::ssize(heard));

    // A program's music is no reason for an alarm to be silent.
    {
        // While this object lives, calls count as a program's. What it starts gives way to the
        // next message, but it can't take the place of one.
        const program_turn program;
        EXPECT_GT(audio_play_file("b.wav", nullptr, 50, 0), 0);
    }
    kernel::advance(200);
    EXPECT_GT(audio_play_file("b.wav", nullptr, 80, 0), 0);
    kernel::advance(300);
    const int loud = volume();
    EXPECT_GT(loud, usual);
    {
        const program_turn program;
        EXPECT_EQ(audio_play_file("b.wav", nullptr, 0, 0), -1);
    }
    // 300 + 1500 ms into the alarm's two seconds, which therefore must still be heard at its own
    // level.
    kernel::advance(1500);
    EXPECT_EQ(volume(), loud) << "it is cut";
    cancel_audio_message();
    kernel::advance(200);
    EXPECT_EQ(volume(), usual);

    // Nor is a test by hand. The alarm names a file that isn't there, with its number.
    posix::mkdir("/appdrive/messages", 0);
    store("/appdrive/messages/message07.wav", tone);
    EXPECT_GT(audio::play_test_message(7), 0);
    kernel::advance(200);
    EXPECT_EQ(volume(), usual);
    alarm_calls.play_file("none", 0, 0, 0);
    // The first call takes the place of the test message. The seven that follow at level 0 must
    // neither replace it nor change its volume.
    for (const int level : {80, 0, 0, 0, 0, 0, 0, 0}) alarm_calls.play_file("7", 7, 0, level);
    kernel::advance(300);
    EXPECT_EQ(volume(), loud) << "the first alarm's";
    EXPECT_EQ(audio::play_test_message(7), -1);
    cancel_audio_message();
    kernel::advance(200);

    // A session is given before the file is looked for, so even a missing one gets a number.
    EXPECT_GT(audio_play_file("missing.wav", nullptr, 0, 0), 0);
    kernel::advance(100);
    EXPECT_GT(audio_play_file("b.wav", nullptr, 0, 0), 0) << "a missing one doesn't block others";
    cancel_audio_message();
    kernel::advance(200);

    // Somebody enters, and the next alarm has something to say.
    set_sysvar("aud_output_mode", "2,2");
    posix::mkdir("/appdrive/dravom", 0);
    store("/appdrive/dravom/tone02.wav", tone);
    EXPECT_GT(audio_play_tone(2, true), 0);
    kernel::advance(200);
    EXPECT_EQ(audio_play_tone(2, true), -1) << "it begins anew with each";
    // The file takes the place of the tone, which then has to wait until the message is over.
    EXPECT_GT(audio_play_file("b.wav", nullptr, 50, 0), 0);
    kernel::advance(200);
    EXPECT_EQ(audio_play_tone(2, true), -1) << "it still speaks";
    // With the 200 ms before, past the end of the message, so a tone is accepted again.
    kernel::advance(2000);
    EXPECT_GT(audio_play_tone(2, true), 0);
    cancel_audio_message();
}

} // namespace
