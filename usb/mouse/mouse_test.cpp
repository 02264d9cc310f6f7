#include "usb/mouse/mouse.h"

#include "fs/devices/devices.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"
#include "usb/testing/played_device.h"

#include <gtest/gtest.h>

namespace {

using data = std::vector<std::uint8_t>;
using events = std::vector<std::pair<int, int>>; // code and value

events read_all(dte *device) {
    std::array<std::uint8_t, 400> buffer;
    const std::int64_t count = fs_device_read(device, 0, buffer.size(), buffer.data(), 0);
    events found;
    for (std::int64_t at = 0; at < count; at += 4) {
        const auto *const event = &buffer[static_cast<std::size_t>(at)];
        found.emplace_back(bytes::load_le16(event + 2),
                           static_cast<std::int16_t>(bytes::load_le16(event)));
    }
    return found;
}

// Longer reports than those of a PC's start: an id, eight buttons, x and y of 16 bits, a wheel.
const data gamer = {0x05, 0x01, 0x09, 0x02, 0xA1, 0x01, 0x85, 0x07, 0x05, 0x09, 0x19,
                    0x01, 0x29, 0x08, 0x15, 0x00, 0x25, 0x01, 0x75, 0x01, 0x95, 0x08,
                    0x81, 0x02, 0x05, 0x01, 0x09, 0x30, 0x09, 0x31, 0x16, 0x01, 0x80,
                    0x26, 0xFF, 0x7F, 0x75, 0x10, 0x95, 0x02, 0x81, 0x06, 0x09, 0x38,
                    0x15, 0x81, 0x25, 0x7F, 0x75, 0x08, 0x95, 0x01, 0x81, 0x06, 0xC0};

TEST(Mouse, MovementsAndButtonsAreRead) {
    timer_init();
    const data unreadable = {0x05, 0x01, 0xB4};
    const struct {
        const char *what;
        played_device::interface interface;
        data report;
        events told;
    } cases[] = {
        {"described",
         {3, 1, 2, {{0x81, 3, 16}}, gamer},
         {7, 0, 0xFE, 0xFF, 0x2C, 1, 0xFF},
         {{1, -2}, {2, 300}, {3, -1}}},
        {"another report", {3, 1, 2, {{0x81, 3, 16}}, gamer}, {6, 0, 1, 1, 1, 1, 1}, {}},
        {"half a report", {3, 1, 2, {{0x81, 3, 16}}, gamer}, {7, 0, 5, 0}, {{1, 5}}},
        {"unreadable",
         {3, 1, 2, {{0x81, 3, 4}}, unreadable},
         {0, 3, 0xFB, 1},
         {{1, 3}, {2, -5}, {3, 1}}},
        {"not for a PC's start",
         {3, 0, 0, {{0x81, 3, 16}}, gamer},
         {7, 0, 1, 0, 0, 0, 0},
         {{1, 1}}},
    };
    for (const auto &each : cases) {
        played_device played({.interfaces = {each.interface}});
        const usb_stay stay(played.plug_in(), 1, std::span(&mouse_driver, 1));
        const fs_open_device device(fs_device_open("MOUS_mouse0"));
        ASSERT_NE(device, nullptr) << each.what;
        played.report(each.report);
        EXPECT_EQ(read_all(device.get()), each.told) << each.what;
    }
}

TEST(Mouse, AButtonIsPressedClickedOrPressedTwice) {
    played_device played({.interfaces = {{3, 1, 2, {{0x81, 3, 16}}, gamer}}});
    const usb_stay stay(played.plug_in(), 1, std::span(&mouse_driver, 1));
    const fs_open_device device(fs_device_open("MOUS_mouse0"));
    const auto press = [&](std::uint8_t buttons) { played.report({7, buttons, 0, 0, 0, 0, 0}); };
    constexpr int third = 0x13, longest_click_ms = 1010;
    const auto after_a_second = [&] {
        kernel::advance(longest_click_ms);
        return read_all(device.get());
    };
    press(4);
    press(0);
    EXPECT_EQ(read_all(device.get()), events{});
    EXPECT_EQ(after_a_second(), (events{{third, 1}, {third, 0}}));
    press(4);
    EXPECT_EQ(after_a_second(), (events{{third, 1}}));
    press(0);
    EXPECT_EQ(read_all(device.get()), (events{{third, 0}}));
    press(4);
    press(0);
    press(4);
    press(0);
    EXPECT_EQ(read_all(device.get()), (events{{third, 2}, {third, 0}}));
    EXPECT_EQ(after_a_second(), events{});
}

} // namespace
