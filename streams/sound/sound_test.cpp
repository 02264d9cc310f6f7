/*
 * Feeds hand-made packets to the RTP reader, then puts microphones that make a tone in place of
 * the real inputs and checks that the sound comes back without gaps, and last asks which channel a
 * viewer of a camera hears. The tone grows only as kernel::advance moves the clock, and
 * open_inputs counts the microphones that exist, which shows when an input is opened and closed.
 */
#include "streams/sound/sound.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "delivery/live/live.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "streams/audio/audio.h"
#include "streams/sound/internal.h"
#include "streams/sound/packets.h"
#include "streams/sound/samples.h"
#include "sysvars/core/core.h"
#include "web/http/http.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

// ---------------------------------------------------------------- packets

TEST(SoundPackets, TellWhatCameWhole) {
    using bytes = std::vector<std::uint8_t>;
    // Twelve bytes of header: 0x85 is a set marker with type 5, and 1, 2 is the sequence 0x102.
    // The first byte holds the version in its top two bits, then padding (0x20), extension (0x10)
    // and the count of sources.
    const auto packet = [](std::uint8_t first, bytes rest) {
        bytes made = {first, 0x85, 1, 2, 0, 0, 0, 3, 9, 0, 0, 0};
        made.insert(made.end(), rest.begin(), rest.end());
        return made;
    };
    // With 0x82 two sources of four bytes come before the payload; with 0xA0 the last byte tells
    // how much padding to cut, itself included, so {7, 8, 0, 2} leaves {7, 8}.
    const struct {
        const char *what;
        bytes datagram;
        bytes payload; // empty: refused
    } cases[] = {
        {"plain", packet(0x80, {7, 8}), {7, 8}},
        {"two sources", packet(0x82, {0, 0, 0, 1, 0, 0, 0, 2, 7}), {7}},
        {"an extension of a word", packet(0x90, {0, 0, 0, 1, 5, 5, 5, 5, 7}), {7}},
        {"padding", packet(0xA0, {7, 8, 0, 2}), {7, 8}},
        {"nothing", {}, {}},
        {"half a header", {0x80, 5, 0}, {}},
        {"no payload", packet(0x80, {}), {}},
        {"another version", packet(0x40, {7}), {}},
        {"sources beyond the end", packet(0x8F, {7, 7, 7, 7}), {}},
        {"half an extension", packet(0x90, {0, 0}), {}},
        {"an extension beyond the end", packet(0x90, {0, 0, 0xFF, 0xFF, 7}), {}},
        {"all padding", packet(0xA0, {0, 0, 3}), {}},
        {"padding beyond the beginning", packet(0xA0, {7, 200}), {}},
        {"no padding at all", packet(0xA0, {7, 0}), {}},
    };
    for (const auto &each : cases) {
        // Where the sanitizer sees each byte behind the end.
        const bytes exact(each.datagram);
        const auto found = sound::read_packet(exact);
        EXPECT_EQ(found.has_value(), !each.payload.empty()) << each.what;
        if (found) {
            EXPECT_TRUE(std::ranges::equal(found->payload, each.payload)) << each.what;
        }
        if (found) {
            EXPECT_EQ(found->type, 5);
            EXPECT_EQ(found->sequence, 0x102);
        }
    }
    // take_report tells the two apart by their lengths alone.
    EXPECT_EQ(sound::make_report(1).size(), 52U);
    EXPECT_EQ(sound::make_bye(1).size(), 44U);
}

// ---------------------------------------------------------------- inputs

constexpr int rate = 8000;

std::int16_t tone(std::int64_t sample) {
    return static_cast<std::int16_t>(std::lround(
        8000 * std::sin(2 * std::numbers::pi * 440 * static_cast<double>(sample) / rate)));
}

// A microphone that hears a tone from now on, in lumps as a chip delivers them.
int open_inputs = 0;
class microphone : public sound::input {
  public:
    microphone() { ++open_inputs; }
    ~microphone() override { --open_inputs; }
    std::size_t read(std::span<std::int16_t> room) override {
        constexpr std::int64_t lump = 256;
        // Whole lumps only: 1500 ms make 12000 samples, of which 46 lumps or 11776 are there. read
        // gives what is new, also nothing, and doesn't wait.
        const std::int64_t there = (kernel::now_ms() - begin_) * rate / 1000 / lump * lump;
        std::size_t count = 0;
        for (; count < room.size() && at_ < there; ++count) room[count] = tone(at_++);
        return count;
    }
    int type() override { return 5; }

  private:
    const std::int64_t begin_ = kernel::now_ms();
    std::int64_t at_ = 0;
};

TEST(SoundInputs, AreReadOnceAndOnlyWhileSomebodyListens) {
    hw_config.cameras = 4;
    timer_init();
    timer_set_wall_seconds(1'800'000'000);
    ASSERT_EQ(imgrequest_init(), 0);
    vidfncs_set_live_cameras(3);
    sound::open_input = [](int) -> std::unique_ptr<sound::input> {
        return std::make_unique<microphone>();
    };
    sound::start_inputs();
    kernel::advance(5000);
    EXPECT_EQ(open_inputs, 0);
    {
        // As masks, one hears channel 0 and other hears channels 0 and 1. Two open inputs, not
        // three, show that channel 0 is shared.
        sound_listener one(1), other(3);
        kernel::advance(1500);
        EXPECT_EQ(open_inputs, 2);
        std::vector<std::int16_t> heard;
        std::int64_t next = 0;
        while (const img_ref record = one.read(0)) {
            const auto part = sound_samples_of(*record);
            ASSERT_TRUE(part);
            EXPECT_EQ(part->channel, 0);
            const auto begin = static_cast<std::int64_t>(part->wall_ms);
            if (next != 0) {
                EXPECT_LE(std::abs(begin - next), 5) << "a gap";
            }
            // Where the next record has to begin: 400 samples are 50 ms.
            next = begin + std::ssize(part->samples) * 1000 / rate;
            heard.insert(heard.end(), part->samples.begin(), part->samples.end());
        }
        // 1.5 seconds are 12000 samples; more than 10400 must have come, which leaves room for the
        // last ones still on their way.
        ASSERT_GT(heard.size(), rate * 1.3);
        // What four bits a sample make of a tone.
        for (std::size_t i = 400; i < heard.size(); ++i)
            ASSERT_NEAR(heard[i], tone(static_cast<std::int64_t>(i)), 1200) << i;
        bool hears_second = false;
        while (const img_ref record = other.read(0))
            hears_second |= sound_samples_of(*record)->channel == 1;
        EXPECT_TRUE(hears_second);
    }
    // Both listeners are gone with the block above, so the inputs have to close within this
    // second.
    kernel::advance(1000);
    EXPECT_EQ(open_inputs, 0);
}

TEST(SoundViewers, OfANetworkCameraHearTheFirstInputWithoutCamera) {
    sound::serve_viewers();
    // Bit 3 asks for the same camera both times. As a camera of the unit it's heard at channel 3,
    // as a network camera at 32.
    for (const auto &[mode, channel] :
         {std::pair(CAMERA_ON, 3), {CAMERA_IP, first_other_channel}}) {
        safe_config.camera_types[3] = static_cast<std::uint32_t>(mode);
        // Held until is_heard is asked, since a channel is heard only while somebody listens.
        const auto heard = live_calls.audio({.channels = mask64{1} << 3,
                                             .is_inline = true,
                                             .peer = {},
                                             .visit = {"", http_no_user}});
        EXPECT_TRUE(sound::is_heard(channel)) << mode;
    }
}

} // namespace
