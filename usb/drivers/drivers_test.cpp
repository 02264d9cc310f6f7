// Devices that say, answer and send whatever they like, with all drivers of the unit.
#include "usb/drivers/drivers.h"

#include "fs/devices/devices.h"
#include "runtime/timers/timers.h"
#include "usb/testing/played_device.h"

#include <optional>
#include <random>

#include <gtest/gtest.h>

namespace {

using data = std::vector<std::uint8_t>;

class stranger {
  public:
    explicit stranger(unsigned seed) : chance_(seed) {}

    unsigned below(unsigned limit) { return chance_() % limit; }
    template <typename list> auto one_of(const list &all) {
        return all[below(static_cast<unsigned>(all.size()))];
    }
    data noise(unsigned most) {
        data bytes(below(most + 1));
        for (std::uint8_t &each : bytes) each = static_cast<std::uint8_t>(chance_());
        return bytes;
    }
    // Items that mean something, in an order that needn't.
    data report_descriptor() {
        static const std::vector<data> items = {{0x05, 0x01},
                                                {0x05, 0x0D},
                                                {0x05, 0x09},
                                                {0x09, 0x01},
                                                {0x09, 0x02},
                                                {0x09, 0x04},
                                                {0x09, 0x30},
                                                {0x09, 0x31},
                                                {0x09, 0x32},
                                                {0x09, 0x38},
                                                {0x09, 0x42},
                                                {0x09, 0x52},
                                                {0x09, 0x55},
                                                {0x19, 0x01},
                                                {0x29, 0x08},
                                                {0xA1, 0x01},
                                                {0xA1, 0x00},
                                                {0xC0},
                                                {0x15, 0x00},
                                                {0x15, 0x81},
                                                {0x25, 0x01},
                                                {0x25, 0x7F},
                                                {0x26, 0xFF, 0xFF},
                                                {0x27, 0xFF, 0xFF, 0xFF, 0x7F},
                                                {0x17, 0, 0, 0, 0x80},
                                                {0x75, 0x01},
                                                {0x75, 0x08},
                                                {0x75, 0x10},
                                                {0x75, 0x20},
                                                {0x75, 0x40},
                                                {0x95, 0x01},
                                                {0x95, 0x03},
                                                {0x95, 0x08},
                                                {0x85, 0x01},
                                                {0x85, 0x02},
                                                {0x81, 0x02},
                                                {0x81, 0x06},
                                                {0x81, 0x00},
                                                {0xB1, 0x02},
                                                {0xA4},
                                                {0xB4}};
        data all = {0x05, 0x01, 0x09, 0x02, 0xA1, 0x01};
        for (unsigned left = below(60); left > 0; --left) {
            const data item = one_of(items);
            all.insert(all.end(), item.begin(), item.end());
        }
        return all;
    }
    played_device::description describe() {
        played_device::description own;
        own.vendor = one_of(std::vector<std::uint16_t>{0x1209, 0xD0D9, 0x0EEF, 0x03EB, 0x0451});
        own.product = one_of(std::vector<std::uint16_t>{1, 0x1708, 0x926B});
        for (unsigned i = 0; i <= below(3); ++i) {
            own.interfaces.push_back(
                {one_of(data{3, 3, 3, 0xFF, 0xFE, 8}),
                 one_of(data{0, 1, 0xFF}),
                 one_of(data{0, 1, 2}),
                 {{0x81, 3, static_cast<std::uint16_t>(below(100))}, {0x02, 2, 64}},
                 report_descriptor()});
        }
        own.texts = {"../..", std::string(120, '/'), "%s%n"};
        return own;
    }

  private:
    std::mt19937 chance_;
};

TEST(Drivers, StrangersDoNoHarm) {
    timer_init();
    const std::size_t threads = kernel::thread_list().size();
    for (unsigned round = 0; round < 2000; ++round) {
        stranger who(round);
        played_device played(who.describe());
        played.on_request = [&](const played_device::request &, data &answer) {
            answer = who.noise(40);
            return who.below(4) == 0 ? EPIPE : 0;
        };
        std::optional<usb_stay> stay(std::in_place, played.plug_in(), 1, usb_drivers());
        std::vector<fs_open_device> open;
        for (const fs_device_record &each : fs_get_device_list(0, true))
            open.emplace_back(fs_device_open(each.name.c_str()));
        for (int i = 0; i < 20; ++i) {
            data report = who.noise(100);
            if (!report.empty()) report[0] %= 3; // often an id that it has told
            played.report(report, 0x81, who.below(10) == 0 ? EPIPE : 0);
        }
        data buffer(600);
        for (const fs_open_device &each : open)
            if (each != nullptr) fs_device_read(each.get(), 0, buffer.size(), buffer.data(), 0);
        if (round % 2 == 0) stay.reset(); // while it is in use
    }
    EXPECT_TRUE(fs_get_device_list(0, true).empty());
    EXPECT_EQ(kernel::thread_list().size(), threads);
}

} // namespace
