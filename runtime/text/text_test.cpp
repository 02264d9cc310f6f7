#include "runtime/text/text.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

TEST(Text, ComparesAndFindsWithoutCase) {
    EXPECT_LT(stricmp("abc", "ABD"), 0);
    EXPECT_EQ(stricmp("Hdd0", "HDD0"), 0);
    EXPECT_GT(stricmp("hdd01", "HDD0"), 0);
    EXPECT_GT(stricmp("_", "a"), 0);     // letters compare as upper case
    EXPECT_GT(strnicmp("a", "B", 1), 0); // the characters as they stand
    EXPECT_EQ(strnicmp("camera1", "CAMERA2", 6), 0);
    const char *const text = "Say Hello; hello";
    EXPECT_EQ(stristr(text, "HELLO"), text + 4);
    EXPECT_EQ(stristr(text, ""), text);
    EXPECT_EQ(stristr(text, "hellos"), nullptr);
    EXPECT_EQ(str_find_nocase(text, "hello", 'H'), nullptr);
    const char bytes[] = {'a', 0, 'b', 'c'};
    EXPECT_EQ(mem_search(bytes, 4, "\0b", 2), bytes + 1);
    EXPECT_EQ(mem_search(bytes, 2, "\0b", 2), nullptr);
}

TEST(Text, FieldsAreNeverOverrun) {
    char field[6] = "xxxxx";
    strncpy_term(std::span(field, 5), "abcdefg");
    EXPECT_STREQ(field, "abcd");
    strncpy_upper(std::span(field, 5), "vwxyz");
    EXPECT_EQ(std::string_view(field, 6), std::string_view("VWXYZ\0", 6));
    strncpy_lower(field, "AB");
    EXPECT_STREQ(field, "ab");
}

TEST(Text, TrimsAndSplits) {
    EXPECT_EQ(str_trim(" \t a b\r\n"), "a b");
    EXPECT_EQ(str_trim("  "), "");
    EXPECT_EQ(str_strip_chars("--a-b--", "-"), "a-b");
    EXPECT_EQ(str_count_trailing_set("a...", "."), 3U);
    EXPECT_EQ(str_split("a,,bc,", ','), (std::vector<std::string>{"a", "", "bc"}));
    EXPECT_EQ(str_pad_right("ab", '.', 4) + str_pad_right("abcde", '.', 4), "ab..abcde");
}

TEST(Text, Numbers) {
    EXPECT_EQ(int_to_dec_str(-42, 5) + int_to_dec_str(-42, -5) + int_to_dec_str(123, 2),
              "-0042-42  123");
    EXPECT_EQ(uint_to_hex_str(255, 4) + uint_to_hex_str(~0U, 0), "00FFFFFFFFFF");
    EXPECT_EQ(u64_to_dec_grouped(1234567, ','), "1,234,567");
    EXPECT_EQ(u64_to_dec_grouped(123, ',') + u64_to_dec_grouped(1234, 0), "1231234");
    std::tm built{};
    built.tm_year = 124;
    built.tm_mday = 6;
    EXPECT_EQ(version_date_str(0x12340056, "b", "karto", built),
              "1.2 (34.0056b) karto 2024-01-06 00:00");
    EXPECT_EQ(version_date_str(0x12350056, "b", "karto", built),
              "1.2 (35.0056 dev) karto 2024-01-06 00:00");
}

TEST(Text, ListsOfNumbers) {
    const struct {
        const char *list;
        std::uint64_t set;
        int largest;
    } cases[] = {
        {"1,3-5,64", 0x800000000000001D, 64},
        {"0,65", 0, 65},
        {"60-70", 0xF800000000000000, 70},
        {"1-64", ~std::uint64_t{0}, 64},
        {"5-3,x,, 2 - 3,-4,99999999999", 0x6, 2147483647},
        {"", 0, 0},
    };
    for (const auto &each : cases) {
        EXPECT_EQ(list_string_to_mask64(each.list), each.set) << each.list;
        EXPECT_EQ(list_string_max(each.list), each.largest) << each.list;
    }
    EXPECT_TRUE(list_string_contains("1,70-80", 75));
    EXPECT_FALSE(list_string_contains("1,70-80", 7));

    EXPECT_EQ(mask64_to_list_string(0x17), "1-3,5");
    EXPECT_EQ(mask64_to_list_string(~std::uint64_t{0}), "1-64");
    char list[10];
    mask64_to_list_string_n(list, 0x5555, sizeof list);
    EXPECT_STREQ(list, "1,3,5,7,9");
    mask64_to_list_string_n(list, 0x5515, sizeof list);
    EXPECT_STREQ(list, "1,3,5,9");
    mask64_to_list_string_n(list, 0x0FF1, 4);
    EXPECT_STREQ(list, "1");
    mask64_to_list_string_n(list, 0x0FF0, 4);
    EXPECT_STREQ(list, "");
}

TEST(Text, Utf8) {
    const std::string text = "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x8E\xA5";
    const std::u32string characters = U"a\u00E9\u20AC\U0001F3A5";
    EXPECT_EQ(utf8_to_codepoints(text), characters);
    std::string back;
    for (const char32_t each : characters) utf8_append(back, each);
    EXPECT_EQ(back, text);

    const std::size_t whole[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10};
    for (std::size_t size = 0; size < std::size(whole); ++size)
        EXPECT_EQ(utf8_cut(text, size).size(), whole[size]) << size;

    // A lone continuation, a cut character, a long form of '/', half of a pair, and beyond the
    // last.
    for (const char *malformed :
         {"\x80", "\xE2\x82", "\xC0\xAF", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\xFF"}) {
        const std::u32string got = utf8_to_codepoints(malformed);
        EXPECT_EQ(got, std::u32string(std::strlen(malformed), utf8_replacement)) << malformed;
    }
}

} // namespace
