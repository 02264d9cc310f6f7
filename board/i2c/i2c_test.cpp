#include "board/i2c/i2c.h"

#include "board/hwconfig/hwconfig.h"
#include "platform/chip/gpio.h"
#include "platform/chip/i2c.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/assertions/assertions.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <array>
#include <numeric>
#include <vector>

#include <gtest/gtest.h>

namespace {

// 256 bytes behind an 8-bit address, as most small chips have them.
struct memory_chip : chip::i2c_chip {
    std::array<std::uint8_t, 256> bytes{};
    std::uint8_t place = 0;
    bool place_comes = false;
    int transfers = 0;

    void start(bool read) override { place_comes = !read; }
    bool take(std::uint8_t byte) override {
        if (std::exchange(place_comes, false))
            place = byte;
        else
            bytes[place++] = byte;
        return true;
    }
    std::uint8_t give() override { return bytes[place++]; }
    void stop() override { ++transfers; }
};

constexpr std::uint32_t memory = 0xa0;
constexpr std::uint32_t nobody = 0x42;

memory_chip small_chip;

// The transfers that work in every mode, over every kind of bus.
void check_transfers(std::uint32_t device) {
    std::array<std::uint8_t, 100> written{};
    std::iota(written.begin(), written.end(), 1);
    std::array<std::uint8_t, 100> read{};
    small_chip.transfers = 0;
    EXPECT_EQ(i2c_put_wait(device, 1, 0x10, written.size(), written.data()), 0);
    EXPECT_EQ(small_chip.bytes[0x10], 1);
    EXPECT_EQ(i2c_get_wait(device, 1, 0x10, read.size(), read.data()), 0);
    EXPECT_EQ(read, written);
    EXPECT_EQ(i2c_put_wait(device, 2, 0x2077, 0, nullptr), 0); // only the sub-address
    EXPECT_EQ(small_chip.bytes[0x20], 0x77);
    EXPECT_EQ(i2c_get_wait(device, 0, 0, 1, read.data()), 0); // goes on behind it
    EXPECT_EQ(read[0], small_chip.bytes[0x21]);
    EXPECT_EQ(small_chip.transfers, 4);

    EXPECT_EQ(i2c_get_wait(device, 1, 0, 0, read.data()), I2C_ERR_BADPARM);
    EXPECT_EQ(i2c_put_wait(device, 1, 0, 1, nullptr), I2C_ERR_BADPARM);
    EXPECT_EQ(i2c_put_wait((device & ~0xffU) | nobody, 1, 0, 1, read.data()), I2C_ERR_ABORT);
    EXPECT_EQ(i2c_get_wait((device & ~0xffU) | nobody, 1, 0, 1, read.data()), I2C_ERR_ABORT);
    EXPECT_EQ(i2c_get_wait(device, 1, 0x10, 1, read.data()), 0); // and goes on
}

// One driver a process, polled first and queued from its second test on.
class I2c : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        bus.attach(memory, small_chip);
        chip::attach_device(chip::i2c_base, 0x100, controller);
        set_exception_hooks({.restart = [] {}});
        timer_init();
        i2c_setup(1);
    }
    static void use_queue() { ASSERT_EQ(i2c_start_queue(1), 0); }

    static inline chip::i2c_bus bus;
    // Fewer bytes than a transfer has, so that it takes several interrupts.
    static inline chip::i2c_controller controller{bus, chip::i2c_vector, 24};
};

TEST_F(I2c, Polled) {
    check_transfers(memory);
    std::uint8_t byte = 1;
    controller.jammed = true;
    EXPECT_EQ(i2c_put_wait(memory, 1, 0, 1, &byte), I2C_ERR_POLL);
    controller.jammed = false;
    EXPECT_EQ(i2c_put_nowait(
                  memory, 1, 0x30, 1, &byte,
                  [](i2c_request *request) { EXPECT_EQ(request->user_word, 5u); }, nullptr, 5),
              0);
    EXPECT_EQ(small_chip.bytes[0x30], 1);
}

TEST_F(I2c, Queued) {
    use_queue();
    check_transfers(memory);
}

TEST_F(I2c, AStoppedControllerFailsOneRequestAfterTheOther) {
    use_queue();
    static std::vector<int> results;
    static const std::uint8_t byte = 9;
    const auto put = [] {
        return i2c_put_nowait(
            memory, 1, 0, 1, &byte,
            [](i2c_request *request) { results.push_back(request->status); }, nullptr, 0);
    };
    controller.jammed = true;
    for (int n = 0; n < 32; ++n) ASSERT_EQ(put(), 0);
    EXPECT_EQ(put(), I2C_ERR_BUSY);
    kernel::advance(19);
    EXPECT_TRUE(results.empty());
    kernel::advance(1 + 4 * 20);
    EXPECT_EQ(results, std::vector<int>(5, I2C_ERR_TIMEOUT));
    EXPECT_EQ(get_system_exception(), 0u);
    kernel::advance(20);
    EXPECT_EQ(get_system_exception(), 0x2000u);
    controller.jammed = false;
    kernel::advance(20); // the seventh was under way
    EXPECT_EQ(results.size(), 32u);
    EXPECT_EQ(results.back(), 0);
}

TEST_F(I2c, OnlyThreadsMayWait) {
    use_queue();
    static int status = 0;
    kernel::deferred_routine routine{[](std::uint32_t, void *) {
        std::uint8_t byte = 0;
        status = i2c_get_wait(memory, 1, 0, 1, &byte);
    }};
    kernel::deferred_post(routine);
    kernel::settle();
    EXPECT_EQ(status, I2C_ERR_TASK_CONTEXT);
}

// The driver writes into the caller's buffer as long as the transfer lasts.
TEST_F(I2c, ACancelledCallerStaysUntilItsTransferIsDone) {
    use_queue();
    static std::atomic<bool> left{false};
    controller.jammed = true;
    kernel::thread *const caller = kernel::thread_create(
        "caller",
        [](void *) {
            struct leaving {
                ~leaving() { left = true; }
            } note;
            std::uint8_t byte = 0;
            i2c_get_wait(memory, 1, 0, 1, &byte);
        },
        nullptr, 0, 10);
    kernel::settle();
    kernel::thread_cancel(caller);
    kernel::settle();
    EXPECT_FALSE(left);
    kernel::advance(20);
    EXPECT_TRUE(left);
    controller.jammed = false;
    EXPECT_TRUE(kernel::thread_join(caller));
}

// ---------------------------------------------------------------- buses on pins

// The board's end of a data and a clock line: turns their edges into what the chips see.
class wires {
  public:
    wires(chip::gpio_block &pins, chip::i2c_bus &bus, unsigned data, unsigned clock)
        : pins_(pins), bus_(bus), data_(data), clock_(clock) {
        pins.listen(data, [this](bool high) { data_changed(high); });
        pins.listen(clock, [this](bool high) { high ? rise() : fall(); });
    }

  private:
    void data_changed(bool high) {
        if (!pins_.level(clock_) || answering_) return;
        bits_ = 0;
        reading_ = false;
        addressed_ = !high;
        if (high) bus_.stop();
        started_ = !high;
    }
    void rise() {
        if (bits_ < 8 && !reading_) shifted_ = shifted_ << 1 | (pins_.level(data_) ? 1 : 0);
        if (bits_ == 8 && reading_ && pins_.level(data_)) reading_ = started_ = false; // enough
        ++bits_;
    }
    void fall() {
        if (!started_) return drive(true);
        if (bits_ == 8 && !reading_) return drive(!take(static_cast<std::uint8_t>(shifted_)));
        if (bits_ == 9) {
            bits_ = 0;
            if (next_is_read_) reading_ = true;
            if (reading_) shifted_ = bus_.read();
        }
        drive(!reading_ || bits_ == 8 || (shifted_ >> (7 - bits_) & 1) != 0);
    }
    bool take(std::uint8_t byte) {
        if (!std::exchange(addressed_, false)) return bus_.write(byte);
        next_is_read_ = (byte & 1) != 0;
        return bus_.start(byte);
    }
    void drive(bool high) {
        answering_ = true;
        pins_.drive(data_, high);
        answering_ = false;
    }

    chip::gpio_block &pins_;
    chip::i2c_bus &bus_;
    const unsigned data_, clock_;
    unsigned bits_ = 0, shifted_ = 0;
    bool started_ = false, addressed_ = false, next_is_read_ = false, reading_ = false;
    bool answering_ = false;
};

TEST_F(I2c, OverPins) {
    static chip::gpio_block pins;
    static wires lines(pins, bus, 40, 41);
    chip::attach_device(chip::gpio_base, 0x100, pins);
    EXPECT_EQ(i2c_put_wait(0x1a0, 1, 0, 0, nullptr), I2C_ERR_BADPARM); // no such bus
    hw_config.i2c_data_pins[1] = 40;
    hw_config.i2c_clock_pins[1] = 41;
    i2c_setup(2);
    check_transfers(0x100 | memory);
    EXPECT_EQ(i2c_start_queue(2), 0);
    check_transfers(0x100 | memory);

    pins.drive(41, false); // a chip that holds the clock for ever
    std::uint8_t byte = 0;
    EXPECT_EQ(i2c_get_wait(0x100 | memory, 1, 0, 1, &byte), I2C_ERR_TIMEOUT);
}

} // namespace
