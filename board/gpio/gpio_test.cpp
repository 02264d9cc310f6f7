#include "board/gpio/gpio.h"

#include "platform/chip/gpio.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"

#include <string>

#include <gtest/gtest.h>

namespace {

struct Gpio : testing::Test {
    static void SetUpTestSuite() { chip::attach_device(chip::gpio_base, 0x100, pins); }
    static inline chip::gpio_block pins;
};

TEST_F(Gpio, DrivesAndReadsPins) {
    std::string edges;
    pins.listen(41, [&](bool high) { edges += high ? '/' : '\\'; });
    gpio_write(41, 0);
    EXPECT_EQ(gpio_read(41), 1); // still the board's
    gpio_set_output(41, 1);
    EXPECT_EQ(gpio_read(41), 0);
    gpio_write(41, 1);
    gpio_write(42, 0);
    gpio_write(41, 0);
    gpio_set_output(41, 0);
    EXPECT_EQ(edges, "\\/\\/");
    pins.listen(41, nullptr);
    pins.drive(41, false);
    EXPECT_EQ(gpio_read(41), 0);

    gpio_register place{};
    ASSERT_EQ(gpio_describe(41, &place), 0);
    EXPECT_EQ(chip::read32(place.address) & place.mask, 0u);
    EXPECT_EQ(gpio_describe(96, &place), -1);
    gpio_write(200, 1);
    EXPECT_EQ(gpio_read(200), 0);
}

TEST_F(Gpio, TheWantedEdgesInterrupt) {
    static int served = 0;
    pins.drive(39, false);
    EXPECT_TRUE(gpio_has_irq(39));
    EXPECT_EQ(gpio_irq_vector(96), -1);
    const int vector = gpio_irq_vector(39);
    ASSERT_GE(vector, 0);
    EXPECT_EQ(gpio_irq_vector(39), vector);
    EXPECT_NE(gpio_irq_vector(3), vector);
    kernel::interrupt_attach(
        static_cast<unsigned>(vector), [](unsigned, void *) { ++served; }, nullptr);
    kernel::vector_unmask(static_cast<unsigned>(vector));
    pins.drive(39, true);
    pins.drive(39, false);
    pins.drive(38, true);
    EXPECT_EQ(served, 1);

    const auto served_with = [](int edges) {
        gpio_irq_edges(39, edges);
        served = 0;
        pins.drive(39, true);
        const int rising = served;
        pins.drive(39, false);
        return 10 * rising + served;
    };
    EXPECT_EQ(served_with(GPIO_NO_EDGE), 0);
    EXPECT_EQ(served_with(GPIO_FALLING), 1);
    EXPECT_EQ(served_with(GPIO_RISING | GPIO_FALLING), 12);
}

// A chip holds its pin low until all of its events are served, which may take several rounds.
TEST_F(Gpio, InterruptsWhileItIsLow) {
    static int served = 0;
    constexpr int pin = 39;
    pins.drive(pin, true);
    const auto vector = static_cast<unsigned>(gpio_irq_vector(pin));
    kernel::interrupt_attach(
        vector,
        [](unsigned number, void *) {
            ++served;
            kernel::vector_mask(number);
        },
        nullptr);
    gpio_irq_low_level(pin);
    const auto ready_again = [&] {
        gpio_irq_low_level(pin);
        kernel::vector_unmask(vector);
        return served;
    };
    EXPECT_EQ(ready_again(), 0);
    pins.drive(pin, false);
    EXPECT_EQ(served, 1);
    EXPECT_EQ(ready_again(), 2) << "the cause is still there";
    pins.drive(pin, true);
    EXPECT_EQ(ready_again(), 2);
    kernel::interrupt_detach(vector);
}

TEST_F(Gpio, ShiftsBitsOut) {
    std::string bits;
    pins.listen(81, [&](bool high) {
        if (high) bits += pins.level(83) ? '1' : '0';
    });
    pins.listen(82, [&](bool high) {
        if (high) bits += '|';
    });
    gpio_shift_out_hex("A5");
    EXPECT_EQ(bits, "10100101|");
}

} // namespace
