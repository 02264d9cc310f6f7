#include "usb/keyboard/keyboard.h"

#include "fs/devices/devices.h"
#include "runtime/bytes/bytes.h"
#include "usb/testing/played_device.h"

#include <optional>

#include <gtest/gtest.h>

namespace {

using bytes_list = std::vector<std::uint8_t>;
using events = std::vector<std::uint32_t>;

const std::array drivers = {keyboard_driver, own_keyboard_driver};

played_device::description keyboard() {
    return {.interfaces = {{3, 1, 1, {{0x81, 3, 8}}}}};
}

int accept_all(const played_device::request &, played_device::data &answer) {
    answer = {0};
    return 0;
}

// What can be read at once.
events read_all(dte *device) {
    std::array<std::uint8_t, 400> buffer;
    const std::int64_t count = fs_device_read(device, 0, buffer.size(), buffer.data(), 0);
    events found;
    for (std::int64_t at = 0; at < count; at += 4)
        found.push_back(bytes::load_le32(&buffer[static_cast<std::size_t>(at)]));
    return found;
}

TEST(Keyboard, KeysArePressedAndReleased) {
    played_device played(keyboard());
    played.on_request = accept_all;
    const usb_stay stay(played.plug_in(), 1, drivers);
    const fs_open_device device(fs_device_open("KBD0"));
    ASSERT_NE(device, nullptr);
    const struct {
        const char *what;
        bytes_list report;
        events told;
    } cases[] = {
        {"left shift alone", {2, 0, 0, 0, 0, 0, 0, 0}, {}},
        {"A with it", {2, 0, 4, 0, 0, 0, 0, 0}, {30 | 0x10000}},
        {"too many keys", {0, 0, 1, 1, 1, 1, 1, 1}, {}},
        {"B, too", {2, 0, 5, 4, 0, 0, 0, 0}, {48 | 0x10000}},
        {"A is released", {2, 0, 5, 0, 0, 0, 0, 0}, {30 | 0x80010000}},
        {"a short report", {0, 0, 0}, {48 | 0x80000000}},
        {"left meta", {8, 0, 0, 0, 0, 0, 0, 0}, {125}},
        {"still", {8, 0, 0, 0, 0, 0, 0, 0}, {}},
        {"Enter on the keypad", {0, 0, 0x58, 0, 0, 0, 0, 0}, {125 | 0x80000000, 96}},
        {"keys that no keyboard has", {0, 0, 0x58, 0xF0, 0x86, 0, 0, 0}, {}},
        {"keys of other countries", {0, 0, 0x58, 0x87, 0x89, 0x94, 0, 0}, {89, 124, 85}},
        {"nothing at all", {}, {}},
    };
    for (const auto &each : cases) {
        played.report(each.report);
        EXPECT_EQ(read_all(device.get()), each.told) << each.what;
    }
    constexpr std::uint8_t caps_lock = 2;
    EXPECT_EQ(fs_device_write(device.get(), 0, 1, &caps_lock), 1);
    EXPECT_EQ(played.asked.back().sent, bytes_list{caps_lock});
}

// Whoever reads hears at once that it was pulled out, and the next one can be opened.
TEST(Keyboard, AReaderLeavesWhenItIsPulledOut) {
    played_device played(keyboard());
    std::optional<usb_stay> stay(std::in_place, played.plug_in(), 1, drivers);
    struct reader {
        dte *device;
        std::int64_t result = 0;
    } waiting{fs_device_open("KBD0")};
    kernel::thread *thread = kernel::thread_create(
        "reader",
        [](void *argument) {
            auto &own = *static_cast<reader *>(argument);
            std::uint32_t event = 0;
            own.result = fs_device_read(own.device, 0, sizeof event, &event);
        },
        &waiting, 0, 20);
    kernel::settle();
    stay.reset();
    kernel::thread_join(thread);
    EXPECT_EQ(waiting.result, -OS_ENODEV);
    const usb_stay next(played.plug_in(), 1, drivers);
    const fs_open_device again(fs_device_open("KBD0"));
    EXPECT_NE(again, nullptr);
    fs_device_close(waiting.device);
    played.report({0, 0, 4, 0, 0, 0, 0, 0});
    EXPECT_EQ(read_all(again.get()), events{30});
}

TEST(Keyboard, TheMakersKeysAreReadAsTheyCome) {
    played_device played(
        {.vendor = 0xD0D9, .product = 7, .interfaces = {{3, 1, 1, {{0x81, 3, 9}}}}});
    const usb_stay stay(played.plug_in(), 1, drivers);
    const fs_open_device device(fs_device_open("UQVKBD0"));
    ASSERT_NE(device, nullptr);
    played.report({1, 0x10, 1, 0, 0, 0x20, 2, 0, 0});
    played.report({2, 0x30, 3, 0x40, 4});
    played.report({1, 0x50});
    std::array<std::uint8_t, 10> keys{};
    EXPECT_EQ(fs_device_read(device.get(), 0, keys.size(), keys.data(), 0), 6);
    EXPECT_EQ(keys, (std::array<std::uint8_t, 10>{0x10, 1, 0x20, 2, 0x30, 3}));
}

} // namespace
