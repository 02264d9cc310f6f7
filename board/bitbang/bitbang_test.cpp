#include "board/bitbang/bitbang.h"

#include "board/gpio/gpio.h"
#include "platform/chip/gpio.h"
#include "platform/chip/map.h"

#include <gtest/gtest.h>

TEST(Bitbang, ReadsAShiftRegister) {
    constexpr int clock = 29, data = 30, select = 31, load = 28, neighbour = 27;
    static chip::gpio_block pins;
    chip::attach_device(chip::gpio_base, 0x100, pins);
    static unsigned inputs = 0xa53c, shifting = 0;
    const auto show = [] { pins.drive(data, (shifting & 0x8000) != 0); };
    pins.listen(load, [=](bool high) {
        if (!high) shifting = inputs;
        show();
    });
    pins.listen(clock, [=](bool high) {
        if (high && !pins.level(select)) shifting <<= 1;
        show();
    });

    std::uint8_t first = 0, second = 0;
    EXPECT_EQ(bitbang_bus_transfer(0, &first, &second), -1);
    EXPECT_EQ(bitbang_bus_init(2, clock, data, select, load), -1);
    EXPECT_EQ(bitbang_bus_init(0, clock, data, select, 200), -1);
    ASSERT_EQ(bitbang_bus_init(0, clock, data, select, load), 0);
    gpio_write(neighbour, 1); // another driver's, in the same bank
    gpio_set_output(neighbour, 1);
    EXPECT_EQ(bitbang_bus_transfer(0, &first, &second), 0);
    EXPECT_EQ(first, 0xa5);
    EXPECT_EQ(second, 0x3c);
    inputs = 0x0180;
    EXPECT_EQ(bitbang_bus_transfer(0, nullptr, &second), 0);
    EXPECT_EQ(second, 0x80);
    EXPECT_EQ(gpio_read(neighbour), 1);
}
