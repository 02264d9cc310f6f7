/*
 * Runs both transmitter drivers and the EDID parser against a simulated chip and monitor. The
 * tests build EDID bytes with correct checksums, plug them in, let the kernel settle and then
 * compare the chip's registers with what such a monitor needs. Chips and drivers keep their state
 * for the whole process, so the order of steps within a test matters.
 */
#include "vout/hdmi/hdmi.h"

#include "board/i2c/i2c.h"
#include "platform/chip/chip.h"
#include "platform/transmitter/transmitter.h"
#include "vout/hdmi/edid.h"
#include "vout/hdmi/internal.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace {

// Makes the block's 128 bytes add up to a multiple of 256. If the first 127 add up to 300, the
// last becomes 212, and the total is 512.
void set_checksum(std::uint8_t *block) {
    block[127] = static_cast<std::uint8_t>(-std::accumulate(block, block + 127, 0));
}

// A monitor that takes 720p at 50 Hz; with an extension it is an HDMI one and takes YCbCr 4:4:4.
std::vector<std::uint8_t> make_edid(bool is_hdmi, int further_blocks = 0) {
    std::vector<std::uint8_t> bytes(128 *
                                    static_cast<std::size_t>(is_hdmi ? 2 + further_blocks : 1));
    constexpr std::uint8_t header[] = {0, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0};
    constexpr std::uint8_t timing[] = {0x01, 0x1d, 0x00, 0xbc, 0x52, 0xd0, 0x1e, 0x20, 0xb8,
                                       0x28, 0x55, 0x40, 0,    0,    0,    0,    0,    0x1e};
    std::memcpy(bytes.data(), header, sizeof(header));
    std::memcpy(&bytes[54], timing, sizeof(timing));
    // The count leaves out the base block: with three further blocks there are five in all, so 4
    // is stored and the parser asks for segments 1 and 2 after segment 0.
    bytes[126] = static_cast<std::uint8_t>(bytes.size() / 128 - 1);
    set_checksum(bytes.data());
    if (!is_hdmi) return bytes;
    // Timings would begin at byte 10, where a zero says that there are none. 0x60 sets audio and
    // YCbCr 4:4:4, and 0x65 opens a vendor block of 5 bytes whose first three mark the monitor as
    // HDMI.
    constexpr std::uint8_t extension[] = {0x02, 3, 10, 0x60, 0x65, 0x03, 0x0c, 0, 0x10, 0};
    std::memcpy(&bytes[128], extension, sizeof(extension));
    set_checksum(&bytes[128]);
    for (int n = 0; n < further_blocks; ++n) {
        std::uint8_t *const block = &bytes[static_cast<std::size_t>(256 + 128 * n)];
        block[0] = 0x02;
        block[1] = 3;
        set_checksum(block);
    }
    return bytes;
}

// An empty EDID stands for pulling the plug. The driver follows the monitor in its own task, so
// the kernel has to settle before a test looks at the result.
void plug(const std::vector<std::uint8_t> &edid) {
    transmitter::plug_monitor(std::as_bytes(std::span(edid)));
    kernel::settle();
}

struct Hdmi : testing::Test {
    static void SetUpTestSuite() {
        chip::power_on();
        i2c_setup(1);
        i2c_start_queue(1);
    }
};

TEST_F(Hdmi, OtherTransmitter) {
    transmitter::attach("AD9889");
    plug(make_edid(false));
    // Calls the driver's own table. Going through hdmi_select_and_call would fix the choice of
    // driver for the process, and the next test needs it still open.
    EXPECT_EQ(hdmi_ad9889.initialise(), 1);
    for (const int further_blocks : {0, 3, 0}) {
        plug({});
        EXPECT_EQ(hdmi_ad9889.hotplug_state(), 0);
        plug(make_edid(true, further_blocks));
        EXPECT_EQ(hdmi_ad9889.hotplug_state(), 1);
        EXPECT_EQ(transmitter::register_value(0xaf) & 2, 2u);
    }
    EXPECT_EQ(transmitter::register_value(0xa1) & 0x38, 0u);
    EXPECT_EQ(hdmi_ad9889.set_audio_rate(44100), 0);
    plug({});
    plug(make_edid(false));
    EXPECT_EQ(transmitter::register_value(0xaf) & 2, 0u);
    // Code 0 belongs to 44.1 kHz, the rate set before this monitor came.
    EXPECT_EQ(transmitter::register_value(0x15) >> 4, 0u);
}

// The state of the chips lasts as long as the process, so everything that one goes through stands
// in one test.
TEST_F(Hdmi, FollowsTheMonitor) {
    transmitter::attach("AD7523");
    EXPECT_EQ(hdmi_set_audio_rate(32000), -1) << "nobody has looked for the chip";
    EXPECT_EQ(hdmi_select_and_call(), 0);
    kernel::settle();

    constexpr unsigned mode = 0xaf, power = 0xa1, colours = 0x16, sound = 0x15, muted = 0x4b;
    const auto is_on = [&] { return (transmitter::register_value(power) & 0x3c) == 0; };
    EXPECT_FALSE(is_on());
    // Repeated because a driver could handle the first monitor well and still carry something over
    // to the next.
    for (int round = 0; round < 3; ++round) {
        plug(make_edid(true, 3));
        EXPECT_EQ(hdmi_hotplug_state(), 1);
        EXPECT_TRUE(is_on());
        EXPECT_EQ(transmitter::register_value(muted) & 0xc0, 0x80u);
        EXPECT_EQ(transmitter::register_value(mode) & 2, 2u);
        EXPECT_EQ(transmitter::register_value(colours) & 0xc0, 0x40u) << "YCbCr 4:4:4";
        if (round == 0) {
            EXPECT_EQ(hdmi_set_audio_rate(88200), -1);
            EXPECT_EQ(hdmi_set_audio_rate(32000), 0);
        }
        EXPECT_EQ(transmitter::register_value(sound) >> 4, 3u) << "another monitor, the same rate";
        plug({});
        EXPECT_EQ(hdmi_hotplug_state(), 0);
        EXPECT_FALSE(is_on());
    }
    plug(make_edid(false));
    EXPECT_TRUE(is_on());
    EXPECT_EQ(transmitter::register_value(mode) & 2, 0u) << "DVI";
    EXPECT_EQ(transmitter::register_value(colours) & 0xc0, 0u) << "RGB";
    plug({});

    std::vector<std::uint8_t> newer = make_edid(true, 1);
    // The checksum needn't be renewed, as the parser checks it only for base and CEA blocks.
    newer[256] = 0x70;
    plug(newer);
    EXPECT_TRUE(is_on()) << "an extension of another kind doesn't matter";
    plug({});

    std::vector<std::uint8_t> damaged = make_edid(true);
    // The checksum stays as it was, so block 0 now adds up to 1 modulo 256.
    ++damaged[20];
    plug(damaged);
    EXPECT_FALSE(is_on());
}

// Whatever a monitor says, nothing outside its blocks is read. The sanitizers watch.
TEST_F(Hdmi, OffsetsStayInTheirBlock) {
    // Damage must not end the reading here: nearly every changed byte spoils the checksum, and the
    // parser would stop before it came to the offsets under test.
    constexpr hdmi::edid_rules rules = {"test", "\n", false, 8};
    const std::vector<std::uint8_t> sound = make_edid(true);
    for (std::size_t at = 128; at < 140; ++at)
        for (const int value : {0, 3, 31, 127, 128, 254, 255}) {
            std::array<std::uint8_t, 256> bytes;
            std::ranges::copy(sound, bytes.begin());
            // For example, 255 in byte 130 puts the timings beyond the block, and 31 in byte 132
            // announces a data block of 31 bytes where 5 have room.
            bytes[at] = static_cast<std::uint8_t>(value);
            hdmi::hdmi_sink_caps caps;
            EXPECT_LE(hdmi::parse_edid_segment(rules, bytes, 0, caps), 1);
            EXPECT_LE(caps.timings.size(), 8u);
        }
}

} // namespace
