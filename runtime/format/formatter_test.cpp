#include "runtime/format/format.h"

#include "tests/support/printed.h"

#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// The tests also pass formats that the compiler would rather refuse.
std::string formatted(std::size_t limit, const char *format, ...) {
    std::string text;
    std::va_list arguments;
    va_start(arguments, format);
    const int count = xformat(
        format, [](int c, void *to) { *static_cast<std::string *>(to) += static_cast<char>(c); },
        &text, arguments, limit);
    va_end(arguments);
    EXPECT_EQ(static_cast<std::size_t>(count), text.size()) << format;
    return text;
}

template <typename... Arguments> std::string text(const char *format, Arguments... arguments) {
    return formatted(0, format, arguments...);
}

TEST(Formatter, Integers) {
    EXPECT_EQ(text("%5d|%05d|%-5d|%+d|% d|%.3d", -42, -42, 42, 7, 7, 7),
              "  -42|-0042|42   |+7| 7|007");
    EXPECT_EQ(text("%#x %#x %#X %#o %x %X", 0, 255, 255, 8, 0xab, 0xab), "0 0xff 0XFF 010 ab AB");
    EXPECT_EQ(text("%#06x", 255), "0x00ff");
    EXPECT_EQ(text("%p", reinterpret_cast<void *>(0x1abc)), "1ABC");
    EXPECT_EQ(text("%hd %hu %hhx", 65535, 65536, 0x1ff), "-1 0 ff");
    EXPECT_EQ(text("%lld %ld %zu %u", -(1LL << 40), INT64_MIN, SIZE_MAX, ~0U),
              "-1099511627776 -9223372036854775808 18446744073709551615 4294967295");
    EXPECT_EQ(text("%*d|%-*d|%*d|%.*d", 4, 1, 4, 1, -4, 1, 3, 1), "   1|1   |1   |001");
}

TEST(Formatter, TextAndOddities) {
    EXPECT_EQ(text("%.3s|%5s|%-5s|%+s|%s", "abcdef", "ab", "ab", "a", nullptr),
              "abc|   ab|ab   |+a|(null pointer)");
    EXPECT_EQ(text("100%% %c %q%d %", 'x', 5), "100% x ???5 ???");
    int count = 0;
    std::int64_t wide = 0;
    EXPECT_EQ(text("abc%nde%lln", &count, &wide), "abcde");
    EXPECT_EQ(count, 3);
    EXPECT_EQ(wide, 5);
}

TEST(Formatter, FloatingValues) {
    EXPECT_EQ(text("%.0f %.0f %.2f %.0f %.1f", 0.5, 2.5, 0.125, 1234.5, 0.25), "1 3 0.13 1235 0.3");
    EXPECT_EQ(text("%.2f %.2f %.2f", 1.005, 2.675, 1.995), "1.00 2.67 2.00");
    EXPECT_EQ(text("%e %.0e %.1e", 0.0, 25.0, 9.95e10), "0.000000e+00 3e+01 1.0e+11");
    EXPECT_EQ(text("%g %g %g %g %#g", 100000.0, 1e6, 0.0001, 0.5, 1.0),
              "100000 1e+06 0.0001 0.5 1.00000");
    EXPECT_EQ(text("%08.2f|%8.1f|%-8.1f|%+.1f", -3.14159, 2.0, 2.0, 2.0),
              "-0003.14|     2.0|2.0     |+2.0");
    EXPECT_EQ(text("%.1f %05f %f", 1e300, HUGE_VAL, -HUGE_VAL).substr(300), "0.0   inf -inf");
}

TEST(Formatter, LongTextIsCutVisibly) {
    const std::string cut = formatted(192, "%s", std::string(300, 'a').c_str());
    EXPECT_EQ(cut, std::string(187, 'a') + "...\n");
    EXPECT_EQ(formatted(192, "%300d%s", 1, "b"), std::string(187, ' ') + "...\n");
    EXPECT_EQ(formatted(192, "%s", cut.substr(0, 186).c_str()), cut.substr(0, 186));
}

TEST(Formatter, BufferIsNeverOverrun) {
    char buffer[8] = "1234567";
    EXPECT_EQ(xsprintf(std::span(buffer, 6), "cam%05d", 12), 5);
    EXPECT_STREQ(buffer, "cam00");
    EXPECT_EQ(buffer[6], '7');
}

TEST(HexDump, LinesAndUnits) {
    std::uint8_t data[20];
    for (std::uint8_t i = 0; i < 20; ++i) data[i] = static_cast<std::uint8_t>('0' + i * 5);
    const std::string text = printed([&](std::FILE *stream) {
        stream_hex_dump(stream, data, 0x100, sizeof data);
        stream_hex_dump(stream, data, 0xffff0, 5, hex_unit::words32);
        stream_hex_dump(stream, data, 0, 5, hex_unit::bytes2);
    });
    EXPECT_EQ(text, "0100  30 35 3A 3F 44 49 4E 53 58 5D 62 67 6C 71 76 7B  05:?DINSX]bglqv{\r\n"
                    "0110  80 85 8A 8F  ....\r\n"
                    "000FFFF0  3F3A3530 44  05:?D\r\n"
                    "0000  3035 3A3F 44  05:?D\r\n");
}

} // namespace
