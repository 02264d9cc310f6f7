#include "usb/module/module.h"

#include "fs/devices/devices.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "runtime/text/text.h"
#include "usb/module/hex.h"
#include "usb/testing/played_device.h"

#include <numeric>
#include <optional>

#include <gtest/gtest.h>

namespace {

using data = played_device::data;
const std::array drivers = {vehicle_module_driver, boot_loader_driver};

std::string record(std::vector<std::uint8_t> bytes) {
    bytes.push_back(static_cast<std::uint8_t>(-std::accumulate(bytes.begin(), bytes.end(), 0)));
    std::string line = ":";
    for (const int each : bytes) line += str_printf("%02X", static_cast<unsigned>(each));
    return line + "\r\n";
}
std::int64_t expected = 0; // of a thread's command
const std::string end_record = record({0, 0, 0, 1});

TEST(ModuleProgram, IsReadWholeOrNotAtAll) {
    const std::string good = record({2, 0x10, 0x00, 0, 0xAB, 0xCD});
    const struct {
        const char *what;
        std::string text, fault;
    } cases[] = {
        {"good", good + end_record, ""},
        {"cut off", good, "cut off"},
        {"cut off in a line", good + ":0000", "cut off"},
        {"a wrong checksum", ":021000000000FF\n" + end_record, "Error parsing"},
        {"a wrong length", record({3, 0, 0, 0, 1}) + end_record, "Error parsing"},
        {"another type", record({0, 0, 0, 9}), "Unsupported type. 9"},
        {"in the boot loader", record({1, 0xE0, 0, 0, 1}) + end_record, "@ (0xE000)"},
        {"into it", record({2, 0xDF, 0xFF, 0, 1, 2}) + end_record, "@ (0xE000)"},
        {"far behind it", record({2, 0, 0, 4, 0, 1}) + good + end_record, "@ (0x11000)"},
        {"nothing", "", "cut off"},
        {"an end alone", end_record, "no program"},
        {"half an extension", record({1, 0, 0, 4, 1}) + good + end_record, "Error parsing"},
    };
    for (const auto &each : cases) {
        std::string fault;
        const module_program program = hex_read(each.text, fault);
        EXPECT_EQ(program.empty(), !each.fault.empty()) << each.what;
        EXPECT_NE(fault.find(each.fault), std::string::npos) << each.what << ": " << fault;
    }
}

TEST(ModuleProgram, IsSentInBlocksWithoutGaps) {
    module_program program(module_program_size, -1);
    std::fill(program.begin() + 100, program.begin() + 3000, std::int16_t{7});
    program.back() = 9;
    std::vector<std::pair<std::uint32_t, std::size_t>> blocks;
    for (const program_block &each : hex_blocks(program))
        blocks.emplace_back(each.first, each.bytes.size());
    EXPECT_EQ(blocks, (decltype(blocks){{2048, 952}, {0xDFFF, 1}, {100, 1948}}));
}

TEST(VehicleModule, ReportsComeAndMessagesGo) {
    played_device played({.vendor = 0xD0D9,
                          .product = 0x1708,
                          .interfaces = {{3, 0, 0, {{0x81, 3, 28}, {0x02, 2, 64}}}}});
    std::vector<data> messages;
    played.on_write = [&](std::uint8_t, const data &sent) { return messages.push_back(sent), 0; };
    played.on_request = [](const auto &, data &) { return 0; };
    const usb_stay stay(played.plug_in(), 1, drivers);
    const fs_open_device device(fs_device_open("UIF0"));
    ASSERT_NE(device, nullptr);

    std::array<std::uint8_t, 28> report{};
    EXPECT_EQ(fs_device_read(device.get(), 0, report.size(), report.data(), 0), 0);
    played.report(data(28, 5));
    played.report(data(27, 6)); // no report of its
    EXPECT_EQ(fs_device_read(device.get(), 0, report.size(), report.data(), 0), 28);
    EXPECT_EQ(report[27], 5);
    EXPECT_EQ(fs_device_read(device.get(), 0, report.size(), report.data(), 0), 0);
    EXPECT_EQ(fs_device_read(device.get(), 0, 27, report.data(), 0), -OS_EIO);

    EXPECT_EQ(fs_device_write(device.get(), 0, 21, report.data()), 21);
    EXPECT_EQ(fs_device_write(device.get(), 0, 22, report.data()), -OS_EIO);
    EXPECT_EQ(messages, std::vector<data>(1, data(21, 5)));

    char wrong[] = "J1708";
    EXPECT_EQ(fs_device_ioctl(device.get(), USB_MODULE_BOOT, wrong), -OS_EINVAL);
    EXPECT_TRUE(played.asked.empty());
    char boot[] = "J1708_BOOT";
    EXPECT_EQ(fs_device_ioctl(device.get(), USB_MODULE_BOOT, boot), 0);
    EXPECT_EQ(played.asked.back().value, 0x0303);
}

TEST(BootLoader, ErasesOnlyForAWholeProgram) {
    played_device played({.vendor = 0x03EB, .product = 1, .interfaces = {{0xFE, 1, 2, {}}}});
    int erased = 0, blocks = 0;
    played.on_request = [&](const played_device::request &asked, data &answer) {
        if (asked.number == 3) answer = {0, 0, 0, 0, 2, 0};
        if (asked.sent == data{4, 0, 0xFF}) ++erased;
        if (asked.number == 1 && !asked.sent.empty() && asked.sent[0] == 1) ++blocks;
        return 0;
    };
    const usb_stay stay(played.plug_in(), 1, drivers);
    const fs_open_device device(fs_device_open("UATB0"));
    ASSERT_NE(device, nullptr);
    const auto command = [&](std::string_view text) {
        return fs_device_write(device.get(), 0, text.size(), text.data());
    };
    const std::string program = record({2, 0x10, 0x00, 0, 0xAB, 0xCD});
    ASSERT_EQ(memfs::mount("/mdd0"), 0);
    EXPECT_LT(command("FLASH"), 0);
    ASSERT_EQ(fs_store_text("/mdd0/usbJ1708.hex", program), 0);
    EXPECT_LT(command("FLASH"), 0);
    EXPECT_LT(command("DANCE"), 0);
    EXPECT_EQ(command("STATUS\n"), 7);
    EXPECT_EQ(erased, 0);
    ASSERT_EQ(fs_store_text("/mdd0/usbJ1708.hex", program + end_record), 0);
    EXPECT_EQ(command("FLASH"), 5);
    EXPECT_EQ(erased, 1);
    EXPECT_EQ(blocks, 1);
}

// Asked before its time is over, it fails.
TEST(BootLoader, ABusyDeviceIsLeftAloneUntilItIsDone) {
    played_device played({.vendor = 0x03EB, .product = 1, .interfaces = {{0xFE, 1, 2, {}}}});
    constexpr std::int64_t step_ms = 4000;
    std::int64_t next = 0;
    int steps = 0;
    bool has_failed = false;
    played.on_request = [&](const played_device::request &asked, data &answer) {
        if (asked.number != 3) return 0;
        has_failed |= kernel::now_ms() < next;
        next = kernel::now_ms() + step_ms;
        const bool is_busy = --steps > 0;
        answer = {has_failed,
                  step_ms & 0xFF,
                  step_ms >> 8,
                  0,
                  is_busy ? data::value_type{4} : data::value_type{2},
                  0};
        return 0;
    };
    const usb_stay stay(played.plug_in(), 1, drivers);
    const fs_open_device device(fs_device_open("UATB0"));
    const auto erase = [](void *loader) {
        const std::int64_t result = fs_device_write(static_cast<dte *>(loader), 0, 5, "ERASE");
        EXPECT_EQ(result, expected);
    };
    for (const auto &[its_steps, result] : {std::pair(3, 5), std::pair(100, -OS_EIO)}) {
        steps = its_steps;
        next = 0;
        expected = result;
        kernel::thread *const operating =
            kernel::thread_create("operator", erase, device.get(), 0, 20);
        for (int i = 0; i < 40; ++i) kernel::advance(1000);
        kernel::thread_join(operating);
        EXPECT_FALSE(has_failed);
    }
}

} // namespace
