/*
 * Tests the text server at two levels: the filter alone, fed byte by byte, and the running server,
 * fed through simulated serial ports or directly through text_feed and read from its pipes. The
 * server tests share one server that is started once for the suite, so each of them sets the
 * variables it needs and TearDown puts the sources back. Nothing happens there until kernel time
 * is advanced, which is why set and the tests advance it before they look.
 */
#include "alarms/rstext/rstext.h"

#include "alarms/rstext/source.h"
#include "board/hwconfig/hwconfig.h"
#include "board/uart/uart.h"
#include "fs/posix/posix.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "sysvars/serialset/serialset.h"
#include "tests/support/far_end.h"
#include "tests/support/home.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <random>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

namespace {

using namespace std::string_literals;
using namespace rstext;

// A line end is "|"; empty lines don't count.
std::string filtered(std::uint32_t number, std::string_view bytes) {
    // One filter for all the bytes, since a command spans several calls of take.
    text_filter filter(number);
    std::string text;
    for (const char each : bytes) {
        const int result = filter.take(static_cast<std::uint8_t>(each));
        // Results below 0 are the marks drop_character and end_line, so bytes from 0x80 on count
        // as text.
        if (result >= 0) text += static_cast<char>(result);
        // "\r\n" yields two line ends but one "|", and a line end before any text leaves no trace.
        if (result == end_line && !text.empty() && text.back() != '|') text += '|';
    }
    return text;
}

TEST(TextFilter, MakesLinesOfWhatTillsSend) {
    // The suffix s keeps zero bytes inside the strings, and split literals keep a hex escape from
    // taking in the letter after it. In the picture of two columns, mode 0x21 means three bytes a
    // column, so 2 * 3 = 6 bytes are skipped, which are the three line ends; one byte too few
    // would show as "|".
    const struct {
        std::uint32_t number;
        std::string bytes, text;
    } cases[] = {
        {1, "a\x1b@\r\nb"s, "a\x1b@\r|b"},
        {4, "a\tb\r\n\x01"s, "a\tb|\x01"},
        {5, "abc\r\n"s, ""},
        {9, "a\tb\x7f\x02\r\n\r\n\x80"s, "a b|\x80"},

        {0, "\x1b@\x1b!\x30SHOP\x1b!\0\n"s, "SHOP|"},
        {0,
         "TEA\x1b$\x40\x01"
         "1.20\x1b"
         "d\x05"
         "SUM"s,
         "TEA 1.20|SUM"},
        {0, "a\x1b*\x21\x02\0\r\n\r\n\r\nb"s, "ab"},      // a picture of two columns
        {0, "a\x1dv0\0\x02\0\x02\0\x1b\x1b\n\nb"s, "ab"}, // one of two lines
        {0,
         "a\x1dk\x04"
         "4711\0b\x1dk\x49\x03{A1c"s,
         "abc"}, // barcodes
        {0,
         "a\x1dV\x42\x03"
         "b\x1dV\x01"
         "c"s,
         "a|b|c"}, // the paper is cut
        {0,
         "a\x1b\nb\x10"
         "c\x1b\x1b@d"s,
         "a|bcd"}, // damaged
        {28, "a\x1b@b"s, "ab"},
        {4'000'000'000, "a\x1b@b"s, "ab"},

        {20,
         "\x1b@\x1b"
         "C\0\x0b\x1b"
         "E12\x1b"
         "F\x1b-\x01"
         "3\x1bK\x02\0\n\n\n"s,
         "123|"},
        {20,
         "a\x1b"
         "D\x08\x10\0b"s,
         "ab"},
    };
    for (const auto &each : cases)
        EXPECT_EQ(filtered(each.number, each.bytes), each.text) << each.number;
}

// Whatever came before, text is text again after the longest picture.
TEST(TextFilter, RecoversFromNoise) {
    // A fixed seed, so each run sees the same noise.
    std::minstd_rand random(7);
    for (std::uint32_t number = 0; number < 28; ++number) {
        std::string bytes(50'000, '\0');
        for (char &each : bytes) each = static_cast<char>(random() >> 8);
        // More than the longest picture, 256 * 1024 = 262'144 bytes, so that a command left open
        // by the noise ends within them and at least one line feed counts as text again.
        bytes.append(300'000, '\n');
        const std::string text = filtered(number, bytes + "end");
        // Filters 5 and 8 drop each character, so "end" can't appear.
        const bool passes_text = number != 5 && number != 8;
        EXPECT_EQ(text.ends_with("|end"), passes_text) << number;
    }
}

// ---------------------------------------------------------------- the server

class TextServer : public testing::Test {
  protected:
    // The order counts: the home, the log and the ports come first, the debug port is chosen
    // before ser_init, and the variables exist before the servers that read them.
    static void SetUpTestSuite() {
        static test_home home;
        log_init("/tool/nil"); // nobody takes what COM2 sends
        ends = start_serial_ports();
        eeprom_default_boot(&eeprom_boot);
        hw_config.debug_port = 2;
        ser_init();
        rs_create_variables();
        rs_init();
    }
    // The variables outlive a test, so a source left on would feed the next one. The time lets the
    // server let go of its ports.
    void TearDown() override {
        set_sysvar("ti_input_port_type", "0,0,0,0");
        set_sysvar("port_type", "5,1,5");
        kernel::advance(1'000);
    }

    // Reading empties the pipe, so a second call gives only what came since. One call takes at
    // most 40'000 bytes, and a failed read gives an empty text; input must be a single digit.
    static std::string lines(int input) {
        const std::string path = "/tool/pipe/text0" + std::to_string(input);
        const int pipe = posix::open(path.c_str(), posix::RDONLY);
        std::string text(40'000, '\0');
        const int count = posix::read(pipe, text.data(), text.size());
        posix::close(pipe);
        text.resize(count > 0 ? static_cast<std::size_t>(count) : 0);
        return text;
    }
    static void set(const char *name, const char *text) {
        ASSERT_EQ(set_sysvar(name, text), 0);
        // Gives the server time to take up the new setting.
        kernel::advance(300);
    }

    static inline std::array<far_end *, 3> ends;
};

// Inputs 0 and 1 share the first port but not the filter: input 0 strips printer commands, input 1
// passes everything but the line feed that ends a line.
TEST_F(TextServer, SerialTextReachesEveryInputThatWantsIt) {
    set("ti_input_port_type", "1,1,1");
    set("ti_input_port", "0,0,1");
    set("ti_text_filter", "0,1");
    EXPECT_EQ(ser_owner(0), serial_owner::nobody); // it isn't for text
    set("port_type", "8,8");
    EXPECT_EQ(ser_owner(0), serial_owner::text);
    EXPECT_EQ(ser_owner(1), serial_owner::nobody); // the log and the console are there

    ends[0]->give("\x1b@TEA\r");
    kernel::advance(300);
    // The line end is split over two deliveries. Input 0 must not make an empty line of it, while
    // input 1 keeps the "\r" as text.
    ends[0]->give("\nSUGAR\nhalf");
    kernel::advance(300);
    EXPECT_EQ(lines(0), "TEA\nSUGAR\n");
    EXPECT_EQ(lines(1), "\x1b@TEA\r\nSUGAR\n");

    set("port_type", "5");
    EXPECT_EQ(ser_owner(0), serial_owner::nobody);
    // The unfinished line is completed with a line end when the port is taken away.
    EXPECT_EQ(lines(0), "half\n");
    set("port_type", "11");
    EXPECT_EQ(ser_owner(0), serial_owner::text);
}

TEST_F(TextServer, SourcesOfOneInputDontMix) {
    set("ti_input_port_type", "2");
    set("ti_input_port", "0"); // refused: no such port
    const source till{source_kind::ethernet, 0};
    const auto give = [](text_feed &feed, std::string_view text) {
        feed.take({reinterpret_cast<const std::uint8_t *>(text.data()), text.size()});
    };
    {
        // Two connections to the same input. "TE" has to wait in its own feed while the other one
        // writes, and comes out as "TEA" once its line ends.
        text_feed one(till);
        text_feed other(till);
        give(one, "TE");
        give(other, "COFFEE\n" + std::string(5'000, 'x'));
        give(one, "A\n");
    }
    const std::string text = lines(0);
    EXPECT_TRUE(text.starts_with("COFFEE\nxxx"));
    // Only counted, so the long line may be broken up but must lose nothing.
    EXPECT_EQ(std::ranges::count(text, 'x'), 5'000);
    EXPECT_NE(text.find("\nTEA\n"), std::string::npos);
}

TEST_F(TextServer, WhatATillKeptArrivesWhole) {
    set("ti_input_port_type", "2");
    set("ti_input_port", "0");
    std::string kept, got;
    // 58'890 bytes in all, more than one call of lines can read.
    for (int i = 0; i < 5'000; ++i) kept += "REFUND " + std::to_string(i) + "\n";
    in_task([&] {
        text_feed till({source_kind::ethernet, 0});
        till.take({reinterpret_cast<const std::uint8_t *>(kept.data()), kept.size()});
    });
    // Reads in turns with the kernel, so that what is still waiting can move up into the emptied
    // pipe.
    for (int i = 0; i < 20; ++i) {
        got += lines(0);
        kernel::advance(100);
    }
    EXPECT_EQ(got, kept);
}

} // namespace
