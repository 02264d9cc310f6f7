#include "usb/tscreen/tscreen.h"

#include "fs/devices/devices.h"
#include "usb/pointers/pointers.h"
#include "usb/testing/played_device.h"
#include "usb/tscreen/decode.h"

#include <gtest/gtest.h>

namespace {

using data = std::vector<std::uint8_t>;
using events = std::vector<std::pair<int, std::uint32_t>>;

// A finger with a tip switch; x and y of 16 bits, whose last place is written without its sign. A
// feature of two bits chooses how it reports.
const data screen = {0x05, 0x0D, 0x09, 0x04, 0xA1, 0x01, 0x85, 0x01, 0x09, 0x42, 0x15, 0x00,
                     0x25, 0x01, 0x75, 0x01, 0x95, 0x01, 0x81, 0x02, 0x95, 0x07, 0x81, 0x03,
                     0x05, 0x01, 0x09, 0x30, 0x09, 0x31, 0x26, 0xFF, 0xFF, 0x75, 0x10, 0x95,
                     0x02, 0x81, 0x02, 0x05, 0x0D, 0x85, 0x05, 0x25, 0x0A, 0x75, 0x08, 0x95,
                     0x01, 0x09, 0x53, 0xB1, 0x02, 0x09, 0x52, 0xB1, 0x02, 0xC0};

TEST(TouchScreen, CornersAndTheFingerAreTold) {
    const auto description = hid_parse_run("TEST", screen);
    ASSERT_TRUE(description);
    const auto formats = find_touch_formats(*description);
    events told;
    touch_decoder decoder([&](int event, std::uint32_t value) { told.emplace_back(event, value); });
    const struct {
        data report;
        events told;
    } cases[] = {
        {{1, 1, 0, 0, 0, 0}, {{POINTER_AT, 0}, {POINTER_BUTTON, 1}}},
        {{1, 1, 0xFF, 0xFF, 0xFF, 0xFF}, {{POINTER_AT, 16383U << 16 | 16383}}},
        {{1, 0, 7, 7, 7, 7}, {{POINTER_BUTTON, 0}}}, // lifted: it is nowhere
        {{2, 1, 7, 7, 7, 7}, {}},
        {{1}, {}},
        {{}, {}},
    };
    for (const auto &each : cases) {
        told.clear();
        decoder.decode(each.report, formats);
        EXPECT_EQ(told, each.told) << each.report.size();
    }
}

TEST(TouchScreen, OldScreensCountFromTheFarCorner) {
    events told;
    touch_decoder decoder([&](int event, std::uint32_t value) { told.emplace_back(event, value); });
    decoder.decode_legacy(data{0x07, 0x10, 0x00, 0x08, 0x00});
    decoder.decode_legacy(data{0x87, 0x10, 0x00, 0x08});
    EXPECT_EQ(told, events{});
    decoder.decode_legacy(data{0x87, 0x10, 0x00, 0x08, 0x00});
    EXPECT_EQ(told, (events{{POINTER_AT, 15359U << 16 | 14335}, {POINTER_BUTTON, 1}}));
    decoder.decode_legacy(data{0x80, 0xFF, 0xFF, 0xFF, 0xFF});
    EXPECT_EQ(told.at(2), std::pair(int{POINTER_AT}, 0U));
}

TEST(TouchScreen, ItIsToldToReportTouches) {
    played_device played({.interfaces = {{3, 0, 0, {{0x81, 3, 64}}, screen}}});
    played.on_request = [](const played_device::request &, data &answer) {
        answer = {5, 1, 0};
        return 0;
    };
    const usb_stay stay(played.plug_in(), 1, std::span(&tscreen_driver, 1));
    const fs_open_device device(fs_device_open("TSCREEN_tscreen0"));
    ASSERT_NE(device, nullptr);
    EXPECT_EQ(played.asked.back().value, 0x0305);
    EXPECT_EQ(played.asked.back().sent, (data{5, 0, 2}));
}

} // namespace
