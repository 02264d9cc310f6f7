/*
 * Tests the port functions against simulated chips, whose far ends take what is sent and give what
 * is to be received. The fixture opens ports 0 and 2 for each test and closes them afterwards;
 * port 1 stays out of it, as log output goes there. Time moves through kernel::advance, and
 * kernel::settle lets other threads run until they wait. Line settings, the port mask and the far
 * ends outlast a test, so each has to be put back.
 */
#include "board/uart/uart.h"

#include "board/hwconfig/hwconfig.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "tests/support/far_end.h"

#include <array>
#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

// Printable characters from '!' to 'z', without a line end that could be converted. The period of
// 90 doesn't divide the ring or FIFO sizes, so lost or shifted pieces show.
std::string counting(std::size_t size) {
    std::string text(size, 0);
    for (std::size_t n = 0; n < size; ++n) text[n] = static_cast<char>('!' + n % 90);
    return text;
}

class Uart : public testing::Test {
  protected:
    static void SetUpTestSuite() { ends = start_serial_ports(); }
    void SetUp() override {
        ASSERT_EQ(uart_open("com1", 0), 0);
        ASSERT_EQ(uart_open("COM3", 0), 2);
    }
    void TearDown() override {
        for (const int port : {0, 2}) {
            // Closing keeps the line settings, so they are reset here for the next test.
            uart_line plain{0, 8, 1, "none", "none"};
            uart_ioctl(port, UART_SET_LINE, &plain);
            // A test may have opened the port more than once; closing goes on until it fails.
            while (uart_close(port) == 0) {
            }
            ends[static_cast<std::size_t>(port)]->take();
        }
    }

    static std::string read(int port, std::size_t length = 40000) {
        std::string text(length, 0);
        // An error and an empty ring both give an empty text; tests that need the difference call
        // uart_read themselves.
        text.resize(static_cast<std::size_t>(std::max(0, uart_read(port, text.data(), length))));
        return text;
    }
    static int write(int port, std::string_view text) {
        return uart_write(port, text.data(), text.size());
    }
    static int set(int port, std::uint32_t command, std::uint32_t word) {
        return uart_ioctl(port, command, &word);
    }

    static inline std::array<far_end *, 3> ends;
};

TEST_F(Uart, CarriesBytesBothWays) {
    for (const int port : {0, 2}) {
        far_end &far = *ends[static_cast<std::size_t>(port)];
        EXPECT_EQ(write(port, "one\n"), 4);
        set(port, UART_SET_LINE_END, 1);
        // The added '\r' isn't counted: the result tells how many of the caller's bytes were
        // taken.
        EXPECT_EQ(write(port, "two\n"), 4);
        EXPECT_EQ(far.take(), "one\ntwo\r\n");
        EXPECT_EQ(far.give("hello"), 5u);
        // The interrupt routine drops a character with a parity error, so the reads below find
        // only "hello".
        far.model.give_broken('?', chip::uart::parity);
        EXPECT_EQ(read(port, 3), "hel");
        EXPECT_EQ(read(port), "lo");
        EXPECT_EQ(read(port), "");
    }
}

TEST_F(Uart, AFullPortTakesLess) {
    const std::string text = counting(40000);
    const int taken = write(0, text);
    // The ring has 31744 places, two of which stay free. 123 pieces of 256 bytes make 31488, and
    // the next piece gets in 254 more.
    EXPECT_EQ(taken, 31742);
    std::string arrived = ends[0]->take();
    EXPECT_EQ(write(0, std::string_view(text).substr(31742)), 40000 - 31742);
    arrived += ends[0]->take();
    EXPECT_EQ(arrived, text);

    // A line end goes whole or not at all. The first 64 bytes lie in the chip.
    set(0, UART_SET_LINE_END, 1);
    // After 64 bytes have moved to the chip, 31677 wait. The next 64 make 31741, which leaves one
    // place: too little for "\r\n", enough for "x".
    EXPECT_EQ(write(0, text.substr(0, 31741)), 31741);
    EXPECT_EQ(write(0, text.substr(0, 64)), 64);
    EXPECT_EQ(write(0, "\n"), 0);
    EXPECT_EQ(write(0, "x"), 1);
    EXPECT_EQ(ends[0]->take().size(), 31741u + 65);
}

TEST_F(Uart, KnowsItsPorts) {
    // A second opening of port 0, under another name; TearDown closes both.
    EXPECT_EQ(uart_open("tty", 0), 0);
    EXPECT_EQ(uart_open("/com2/x", 0), 1);
    EXPECT_EQ(uart_close(1), 0);
    EXPECT_EQ(uart_close(1), -1);
    EXPECT_EQ(os_error(), OS_EBADF);
    char byte = 0;
    EXPECT_EQ(uart_read(1, &byte, 1), -1);
    EXPECT_EQ(uart_write(7, &byte, 1), -1);
    // Takes port 2 away. The three paths fail for different reasons: a port outside the mask, no
    // number at all, and a number out of range.
    hw_config.serial_ports_mask = 3;
    for (const char *path : {"com3", "other", "serial/9"}) {
        EXPECT_EQ(uart_open(path, 0), -1) << path;
        EXPECT_EQ(os_error(), OS_ENODEV);
    }
    // Put back before the end, because the fixture needs port 2 again.
    hw_config.serial_ports_mask = 7;
    EXPECT_EQ(uart_ioctl(0, 0x12345678, nullptr), -1);
    EXPECT_EQ(os_error(), OS_ENOTSUP);
}

TEST_F(Uart, LineSettingsOutliveAnOpening) {
    const struct {
        uart_line line;
        unsigned control, bytes_per_second;
    } cases[] = {
        {{9600, 7, 2, "even", "none"}, 0x1e, 958},
        {{0, 8, 1, "odd", "sware"}, 0x0b, 11538},
        {{4'000'000'000, 8, 1, "", ""}, 0x03, 300000},
        {{10, 8, 1, "none", "none"}, 0x03, 4},
    };
    for (auto each : cases) {
        ASSERT_EQ(uart_ioctl(0, UART_SET_LINE, &each.line), 0);
        // The only opening ends here, so the next one programs the chip anew from what the port
        // has kept.
        uart_close(0);
        ASSERT_EQ(uart_open("com1", 0), 0);
        EXPECT_EQ(chip::read32(chip::uart_base[0] + 0x0c), each.control) << each.line.baud;
        EXPECT_EQ(ends[0]->model.bytes_per_second(), each.bytes_per_second);
    }
}

TEST_F(Uart, FlowControlLosesNothing) {
    for (const int port : {0, 2}) {
        far_end &far = *ends[static_cast<std::size_t>(port)];
        uart_line line{115200, 8, 1, "none", "hware"};
        uart_ioctl(port, UART_SET_LINE, &line);
        // More than three times the ring's size, so the receiver has to be stopped and restarted
        // on the way.
        const std::string text = counting(100'000);
        std::string arrived;
        for (std::string_view rest = text; !rest.empty();) {
            const std::size_t before = rest.size();
            while (const std::size_t count = far.give(rest.substr(0, 16)))
                rest.remove_prefix(count);
            // Each round must get something across; a receiver that never restarts would otherwise
            // keep the loop going for ever.
            ASSERT_LT(rest.size(), before);
            // Reads until all that was given so far has arrived. The last part is left to the read
            // after the loop.
            while (!rest.empty() && arrived.size() + rest.size() < text.size())
                arrived += read(port, 5000);
        }
        arrived += read(port);
        EXPECT_EQ(arrived, text) << port;
    }
}

// Two consoles look at a port.
TEST_F(Uart, OnlookersTakeNothingFromItsService) {
    far_end &far = *ends[0];
    const auto see = [](uart_onlooker &console) {
        std::string text(1000, 0);
        text.resize(console.read(text.data(), text.size()));
        return text;
    };
    // Two more openings, one for each console. With the fixture's own, which plays the service,
    // three stand against two onlookers.
    ASSERT_EQ(uart_open("com1", 0), 0);
    ASSERT_EQ(uart_open("com1", 0), 0);
    far.give("one ");
    uart_onlooker console(0);
    far.give("two ");
    uart_onlooker other(0);
    EXPECT_EQ(see(console), "one two ");
    EXPECT_EQ(read(0), "one two ");
    far.give("three");
    // The service has already taken "one two ", but the bytes still lie in the ring and are copied
    // from there.
    EXPECT_EQ(see(other), "one two three") << "it was slower than the service";
    EXPECT_EQ(see(console), "three");
    EXPECT_EQ(read(0), "three");

    // Nobody reads: the newest is seen nevertheless, and little of the oldest is lost.
    const std::string line = counting(60);
    // 60000 characters go into a ring of 31744. Once more than 29696 are unread, each look drops
    // the oldest down to that number, which is what the read below finds.
    for (int n = 0; n < 1000; ++n) {
        far.give(line);
        ASSERT_EQ(see(console), line) << n;
    }
    EXPECT_GT(read(0).size(), 29000u);

    // The service leaves; who comes next hears nothing old.
    uart_close(0);
    far.give("for nobody");
    EXPECT_EQ(see(console), "for nobody");
    // The consoles keep the port open, so this isn't a first opening that clears the ring. It is
    // empty because the console's look dropped what it had seen.
    ASSERT_EQ(uart_open("com1", 0), 0);
    EXPECT_EQ(read(0), "");
}

TEST_F(Uart, AWaitingReaderIsWokenByDataAbortAndClose) {
    // Static, since the thread's function is a lambda without captures.
    static std::string seen;
    set(0, UART_SET_NONBLOCK, 0);
    kernel::thread *const reader = kernel::thread_create(
        "reader",
        [](void *) {
            for (;;) {
                char byte = 0;
                const int count = uart_read(0, &byte, 1);
                seen += count == 1 ? byte : count == 0 ? '0' : '-';
                if (count < 0) return;
            }
        },
        nullptr, 0, 10);
    // Lets the reader reach its wait before anything happens, so that each event really has to
    // wake it.
    kernel::settle();
    ends[0]->give("ab");
    kernel::settle();
    uart_ioctl(0, UART_ABORT_READ, nullptr);
    kernel::settle();
    uart_close(0);
    EXPECT_FALSE(kernel::thread_join(reader));
    EXPECT_EQ(seen, "ab0-");
}

TEST_F(Uart, RepeatsABlock) {
    uart_repeat request{10, 3, 5};
    uart_ioctl(0, UART_REPEAT_NEXT, &request);
    EXPECT_EQ(write(0, "too short"), -1);
    // The failed write has used up the request, so this one goes out once, without a length check.
    EXPECT_EQ(write(0, "once."), 5);
    EXPECT_EQ(ends[0]->take(), "once.");

    uart_ioctl(0, UART_REPEAT_NEXT, &request);
    EXPECT_EQ(write(0, "0123456789"), 10);
    std::string times;
    for (int ms = 0; ms < 20; ++ms) {
        times += ends[0]->take() == "0123456789" ? 'x' : '.';
        kernel::advance(1);
    }
    // Sent at 0, 5 and 10 ms; the pause after the third ends without another block.
    EXPECT_EQ(times, "x....x....x.........");

    request.times = 0xffff;
    uart_ioctl(0, UART_REPEAT_NEXT, &request);
    write(0, "for ever! ");
    std::string all = ends[0]->take();
    for (int ms = 0; ms < 500; ++ms) {
        kernel::advance(1);
        all += ends[0]->take();
    }
    // Once at the start and then every 5 ms for 500 ms makes 101 blocks of 10 bytes.
    EXPECT_EQ(all.size(), 101u * 10);
}

TEST_F(Uart, DrivesThePairOnlyWhileItSends) {
    constexpr unsigned transmitter = 90;
    std::array<std::uint8_t, 100> bytes;
    write(2, "x");
    EXPECT_TRUE(serial_pins.level(transmitter));
    // Empties the FIFO without reporting the last bits as sent, so the tick must leave the
    // transmitter on.
    ends[2]->model.take(bytes);
    kernel::advance(1);
    EXPECT_TRUE(serial_pins.level(transmitter)); // the last bits are on their way
    ends[2]->model.sent();
    kernel::advance(1);
    EXPECT_FALSE(serial_pins.level(transmitter));
    write(2, "y");
    EXPECT_EQ(ends[2]->take(), "y");
    kernel::advance(1);
    EXPECT_FALSE(serial_pins.level(transmitter));

    set(2, UART_SET_RS485, UART_TRANSMITTER_ON | UART_DISCARD_INPUT);
    EXPECT_TRUE(serial_pins.level(transmitter));
    ends[2]->give("echo");
    EXPECT_EQ(read(2), "");

    EXPECT_EQ(set(2, UART_USE_RS422, 1), 0);
    EXPECT_TRUE(serial_pins.level(93));
    EXPECT_FALSE(serial_pins.level(91));
    EXPECT_EQ(set(0, UART_USE_RS422, 1), -1);
}

TEST_F(Uart, TellsTheModemLines) {
    ends[0]->model.set_inputs(chip::uart::carrier | chip::uart::cts);
    const std::pair<std::uint32_t, std::uint32_t> lines[] = {
        {UART_GET_DSR, 0}, {UART_GET_CARRIER, 1}, {UART_GET_RING, 0}, {UART_GET_CTS_TOO, 1}};
    for (const auto &[command, expected] : lines) {
        // No line has the level 7, so a result of 0 shows that the word was really written.
        std::uint32_t level = 7;
        EXPECT_EQ(uart_ioctl(0, command, &level), 0);
        EXPECT_EQ(level, expected) << std::hex << command;
    }
}

TEST_F(Uart, FirstWordsNeedNoInterrupts) {
    static std::atomic<bool> said{false};
    static const std::string text = counting(200);
    ends[1]->take(); // what was logged before
    // The write returns only when the text is out, so it needs a thread of its own while this one
    // empties the far end. Nothing has opened port 1 here.
    kernel::thread *const speaker = kernel::thread_create(
        "speaker",
        [](void *) {
            uart_diagnostic_write(text.data(), text.size());
            said = true;
        },
        nullptr, 0, 10);
    std::string heard;
    while (!said) heard += ends[1]->take();
    kernel::thread_join(speaker);
    EXPECT_EQ(heard, text);
}

} // namespace
