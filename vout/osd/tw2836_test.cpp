#include "vout/osd/tw2836.h"

#include "platform/chip/chip.h"

#include <array>
#include <string>

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t base = 0x00130000;

// As much of the chip as draws text.
class display_chip : public chip::device {
  public:
    std::array<std::array<std::uint8_t, 720>, 576> screen{};
    std::array<std::uint8_t, 0x300> registers{};
    int commands = 0;
    bool is_dead = false;

    std::uint32_t read(std::uint32_t offset, unsigned) override {
        return registers[offset / 2 * 256 + number_];
    }
    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        if (offset % 2 == 0) {
            number_ = value;
            return;
        }
        const std::uint32_t which = offset / 2 * 256 + number_;
        registers[which] = static_cast<std::uint8_t>(value);
        if (is_dead || (value & 0x80) == 0) return;
        if (which == 0x204)
            std::copy_n(&registers[0x200], 4, &window_[(value & 0x7f) * 4]);
        else if (which == 0x20a)
            carry_out(value);
        else
            return;
        registers[which] &= 0x7f;
    }

  private:
    void carry_out(std::uint32_t command) {
        ++commands;
        const auto at = [this](int number) {
            return unsigned{registers[static_cast<std::size_t>(number)]};
        };
        const unsigned line = (at(0x207) | (at(0x209) & 4) << 6) * 2;
        const unsigned x = at(0x205) * 4;
        if ((command & 0x40) == 0) {
            const unsigned entries = (at(0x209) >> 4) + 1;
            std::copy_n(window_.begin(), entries * 4, &screen[line + (at(0x209) >> 3 & 1)][x]);
            return;
        }
        const unsigned last = (at(0x208) | (at(0x209) & 1) << 8) * 2 + 1;
        for (unsigned y = line; y <= last; ++y)
            for (unsigned n = x; n < at(0x206) * 4 + 4; ++n)
                screen[y][n] = registers[0x200 + n % 4];
    }

    std::uint32_t number_ = 0;
    std::array<std::uint8_t, 64> window_{};
};

TEST(DisplayChip, ShowsWhatIsDrawn) {
    static display_chip chip_there;
    static constexpr std::array<tw2836_page, 3> pages = {
        {{base, base + 1}, {base + 2, base + 3}, {base + 4, base + 5}}};
    chip::attach_device(base, 6, chip_there);
    EXPECT_EQ(tw2836_reg_write(0, 0x200, 1), -1) << "no chip yet";
    tw2836_set_bus(pages.data(), 1);
    ASSERT_EQ(tw2836_osd.initialise(0), 0);
    EXPECT_EQ(chip_there.screen[575][719], 255);

    const std::u32string letter = U"I";
    const osd_text text{.x = 2, .row = 1, .bg = OSD_TRANSPARENT, .count = 1, .text = letter.data()};
    EXPECT_EQ(tw2836_osd.cwtext_draw_char(0, text), 0);
    const auto &row = chip_there.screen[2 * 16 + 5];
    const auto lit = std::count(row.begin() + 48, row.begin() + 60, 255 >> 2);
    EXPECT_GT(lit, 0);
    EXPECT_LT(lit, 12);
    const int before = chip_there.commands;
    tw2836_osd.cwtext_draw_char(0, text);
    EXPECT_EQ(chip_there.commands, before) << "the chip shows it already";

    constexpr osd_run runs[] = {{0x10801080, 2}, {0, 1}};
    tw2836_osd.cwt_general_cmd(0, OSD_SCREEN_POSITION, 701, 301, 0, 0);
    EXPECT_EQ(tw2836_osd.cwtext_draw_rl_graphic(0, runs, 0, 0, 6, 1), 0);
    EXPECT_EQ(chip_there.screen[301][700], 4);
    EXPECT_EQ(tw2836_osd.cwtext_draw_rl_graphic(0, runs, 16, 0, 6, 1), -1);
    tw2836_osd.cwt_general_cmd(0, OSD_SCREEN_POSITION, 0, 0, 0, 0);
    EXPECT_EQ(tw2836_osd.draw_box(0, true, 1, 235, 0, 0, 100, 100, 200, 200), 0);
    EXPECT_EQ(chip_there.screen[150][96], 0x3c);
    EXPECT_EQ(chip_there.screen[150][150], 255);
    EXPECT_EQ(tw2836_osd.draw_box(0, true, 1, 235, 0, 0, 700, 100, 800, 200), -1);
    EXPECT_EQ(tw2836_osd.clear_all(0), 1);
    EXPECT_EQ(chip_there.screen[150][96], 255);

    chip_there.is_dead = true;
    EXPECT_EQ(tw2836_osd.cwtext_draw_char(0, text), -1) << "and it doesn't wait for ever";
}

} // namespace
