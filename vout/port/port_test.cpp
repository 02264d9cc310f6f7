#include "vout/port/port.h"

#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "platform/videoout/videoout.h"
#include "vout/config/config.h"
#include "vout/port/testing/output.h"

#include <algorithm>
#include <array>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr int width = 720;
constexpr int line_bytes = 2 * width;
constexpr std::size_t frame_bytes = std::size_t{line_bytes} * 576;

using colour = std::array<std::uint8_t, 3>;

class Port : public testing::Test {
  protected:
    void SetUp() override {
        prepare_output();
        for (std::byte *&each : frames) {
            each = static_cast<std::byte *>(chip::arena_allocate(frame_bytes));
            std::fill_n(each, frame_bytes, std::byte{0});
        }
    }
    void TearDown() override {
        vo_stop_output(0);
        vo_set_frame_hook(0, nullptr);
        for (std::byte *each : frames) chip::arena_free(each);
    }

    // Fills lines with a grey of this luma.
    static void paint(std::byte *frame, int first, int step, std::uint8_t luma) {
        for (int y = first; y < 576; y += step)
            for (int x = 0; x < width; ++x) {
                frame[y * line_bytes + 2 * x] = std::byte{128};
                frame[y * line_bytes + 2 * x + 1] = std::byte{luma};
            }
    }
    static void put_pair(std::byte *frame, int x, int y, std::uint32_t word) {
        for (int n = 0; n < 4; ++n)
            frame[y * line_bytes + 2 * x + n] = static_cast<std::byte>(word >> 8 * n);
    }

    std::array<std::byte *, 3> frames{};
};

TEST_F(Port, ShowsBothFieldsUnderTheText) {
    auto *const picture = frames[0];
    auto *const text = frames[1];
    paint(picture, 0, 2, 40);
    paint(picture, 1, 2, 200);
    put_pair(text, 10, 100, 0xeb80eb80);
    put_pair(text, 718, 575, 0x01000100); // black, but no hole

    const videoout::viewer guard;
    EXPECT_EQ(guard.latest()->pixel(0, 0), (colour{16, 128, 128})) << "dark without a signal";
    static std::vector<int> fields;
    fields.clear();
    vo_set_frame_hook(0, [](int, int field) { fields.push_back(field); });
    ASSERT_EQ(
        vo_start_output_osd(0, picture, picture + line_bytes, 2 * line_bytes, text, line_bytes), 0);
    kernel::advance(81);
    EXPECT_EQ(fields, (std::vector<int>{0, 1, 0, 1}));
    const auto shown = guard.latest();
    ASSERT_NE(shown, nullptr);
    EXPECT_EQ(shown->width, 720U);
    EXPECT_EQ(shown->height, 576U);
    EXPECT_EQ(shown->pixel(0, 100), (colour{40, 128, 128}));
    EXPECT_EQ(shown->pixel(0, 101), (colour{200, 128, 128}));
    EXPECT_EQ(shown->pixel(11, 100), (colour{235, 128, 128}));
    EXPECT_EQ(shown->pixel(12, 100), (colour{40, 128, 128}));
    EXPECT_EQ(shown->pixel(719, 575), (colour{1, 0, 0}));

    ASSERT_EQ(vo_stop_output(0), 0);
    EXPECT_EQ(vo_stop_output(0), -4);
    kernel::advance(100);
    EXPECT_EQ(fields.size(), 4U);
    EXPECT_EQ(guard.latest()->pixel(0, 101), (colour{16, 128, 128}));
}

TEST_F(Port, AReplacedPictureIsGivenBackOnce) {
    static std::vector<std::byte *> done;
    done.clear();
    const auto note = [](void *, int, std::byte *buffer) { done.push_back(buffer); };
    const auto show = [&](std::byte *frame) {
        return enc422_vo_ops.switch_buffer(*vo_get_device(0), 0, frame, line_bytes, note, nullptr);
    };
    ASSERT_EQ(vo_initialise(0, VOUT_576P), 0);
    for (std::size_t n = 0; n < 3; ++n)
        paint(frames[n], 0, 1, static_cast<std::uint8_t>(50 * (n + 1)));
    const videoout::viewer guard;
    ASSERT_EQ(show(frames[0]), 0);
    kernel::advance(45);
    EXPECT_EQ(guard.latest()->pixel(0, 0)[0], 50);
    ASSERT_EQ(show(frames[1]), 0);
    EXPECT_TRUE(done.empty());
    kernel::advance(60);
    EXPECT_EQ(guard.latest()->pixel(0, 0)[0], 100);
    EXPECT_EQ(done, std::vector{frames[0]});
    ASSERT_EQ(show(frames[2]), 0);
    vo_stop_output(0);
    EXPECT_EQ(done, (std::vector{frames[0], frames[1], frames[2]}));
}

TEST_F(Port, RefusesWhatItCannotShow) {
    EXPECT_EQ(vo_initialise(1, VOUT_PAL), -1);
    EXPECT_EQ(vo_initialise(0, VOUT_SAFE), -1);
    EXPECT_EQ(vo_initialise(0, 14), -1);
    EXPECT_EQ(vo_start_output(0, frames[0], nullptr, 1442), -1);
    EXPECT_EQ(vo_start_output(0, frames[0], nullptr, 1436), -1);
    EXPECT_EQ(vo_start_output(0, frames[0] + 2, nullptr, 1440), -1);
    vo_register_ops(0, nullptr);
    EXPECT_EQ(vo_start_output(0, frames[0], nullptr, 1440), -5);
    EXPECT_FALSE(vo_get_device(0)->running);
}

TEST(PortTexts, Statuses) {
    EXPECT_STREQ(vo_decode_status_text(-6), "Invalid channel number");
    EXPECT_EQ(vo_decode_status_text(-7), nullptr);
    EXPECT_EQ(vo_decode_status_text(3), nullptr);
}

} // namespace
