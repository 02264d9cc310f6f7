#include "usb/hid/hid.h"

#include <array>

#include <gtest/gtest.h>

namespace {

using bytes = std::vector<std::uint8_t>;

TEST(Hid, AMousesReportsAreFound) {
    const bytes mouse = {0x05, 0x01, 0x09, 0x02, 0xA1, 0x01, 0x85, 0x03,
                         0x09, 0x01, 0xA1, 0x00, // id 3, pointer
                         0x05, 0x09, 0x19, 0x01, 0x29, 0x03, 0x15, 0x00,
                         0x25, 0x01, 0x95, 0x03, 0x75, 0x01, 0x81, 0x02,
                         0x95, 0x01, 0x75, 0x05, 0x81, 0x03, // three buttons and five idle bits
                         0x05, 0x01, 0x09, 0x30, 0x09, 0x31, 0x16, 0x01,
                         0xF8, 0x26, 0xFF, 0x07, 0x75, 0x0C, 0x95, 0x02,
                         0x81, 0x06, 0xC0, 0xC0}; // x and y of 12 bits
    const auto found = hid_parse_run("TEST", mouse);
    ASSERT_TRUE(found);
    EXPECT_TRUE(hid_has_collection(*found, HID_POINTER));
    ASSERT_EQ(found->reports.size(), 1U);
    const hid_report &report = found->reports[0];
    EXPECT_EQ(report.id, 3);
    EXPECT_EQ(report.usage, HID_MOUSE);
    EXPECT_EQ(report.bytes(), 5U);
    EXPECT_EQ(hid_parse_find_usage(report, HID_BUTTON + 3)->position, 10U);
    const hid_field *const y = hid_parse_find_usage(report, HID_Y);
    ASSERT_NE(y, nullptr);
    EXPECT_EQ(y->position, 28U);
    EXPECT_EQ(y->minimum, -2047);
    EXPECT_EQ(y->maximum, 2047);
    EXPECT_TRUE(y->is_in(bytes(5)));
    EXPECT_FALSE(y->is_in(bytes(4)));
}

// A maximum without its sign, as some devices write it.
TEST(Hid, RangesOfTouchScreensAreRead) {
    struct {
        bytes range;
        std::int64_t minimum, maximum; // of a field that is usable
    } const cases[] = {
        {{0x15, 0x00, 0x26, 0xFF, 0xFF}, 0, 65535},
        {{0x15, 0x00, 0x27, 0xFF, 0xFF, 0xFF, 0xFF}, 0, 4294967295},
        {{0x15, 0x81, 0x25, 0x7F}, -127, 127},
        {{0x15, 0x00, 0x25, 0x00}, 0, 0},
        {{0x15, 0x20, 0x25, 0x10}, 0, -1},
        {{0x15, 0xF0, 0x25, 0xE0}, 0, -1},
    };
    for (const auto &each : cases) {
        bytes descriptor = {0x05, 0x01, 0x09, 0x30, 0x75, 0x10, 0x95, 0x01};
        descriptor.insert(descriptor.end(), each.range.begin(), each.range.end());
        descriptor.insert(descriptor.end(), {0x81, 0x02});
        const auto found = hid_parse_run("TEST", descriptor);
        ASSERT_TRUE(found);
        const hid_field *const x = hid_parse_find_usage(found->reports.at(0), HID_X);
        ASSERT_EQ(x != nullptr, each.maximum >= 0) << each.maximum;
        if (x == nullptr) continue;
        EXPECT_EQ(x->minimum, each.minimum);
        EXPECT_EQ(x->maximum, each.maximum);
    }
}

TEST(Hid, BrokenDescriptorsAreRefused) {
    bytes deep;
    for (int i = 0; i < 33; ++i) deep.insert(deep.end(), {0xA1, 0x01});
    bytes pushed(33, 0xA4);
    const bytes cases[] = {
        {0x05},                                        // too short
        {0x05, 0x01, 0x26, 0xFF},                      // ends inside an item
        {0x05, 0x01, 0xFE, 0x10, 0x00},                // and inside a long one
        {0x05, 0x01, 0xB4},                            // POP without PUSH
        {0x05, 0x01, 0xC0},                            // END COLLECTION without one
        {0x75, 0x08, 0x96, 0x01, 0x10, 0x81, 0x02},    // 4097 bytes
        {0x77, 0, 0, 0, 0x80, 0x95, 0x02, 0x81, 0x02}, // 2^32 bits
        {0x75, 0x00, 0x97, 0, 0, 0, 0x80, 0x81, 0x02}, // no bits, but for ever
        deep,
        pushed,
    };
    for (const bytes &each : cases) EXPECT_FALSE(hid_parse_run("TEST", each)) << each.size();
}

TEST(Hid, FieldsLieAcrossBytes) {
    std::array<std::uint8_t, 5> packet{0x80, 0x02, 0, 0, 0};
    EXPECT_EQ(bits_get8(packet, 6, 4), 0b1010);
    EXPECT_EQ(bits_get16s(packet, 6, 4), -6);
    EXPECT_TRUE(bits_get1(packet, 9));
    bits_set(packet, 7, 32, 0xFFFFFFFE);
    EXPECT_EQ(packet, (std::array<std::uint8_t, 5>{0x00, 0xFF, 0xFF, 0xFF, 0x7F}));
    EXPECT_EQ(bits_get32(packet, 7, 32), 0xFFFFFFFE);
}

} // namespace
