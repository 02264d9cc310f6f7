#include "sysvars/forms/files.h"
#include "sysvars/registry/internal.h"

#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

using forms::apply_to;

std::vector<forms::kept_line> kept;

std::string written() {
    std::string text = forms::build_master(1700000000, kept);
    EXPECT_EQ(text.size(), forms::file_size);
    return text.substr(0, text.find('\0'));
}

std::string line_of(const std::string &text, const std::string &name) {
    const std::size_t begin = text.find("\n" + name) + 1;
    return begin == 0 ? "" : text.substr(begin, text.find("\r\n", begin) - begin);
}

std::string full_value(const char *name) {
    char text[256];
    sv_full_value(name, text, sizeof text, false, false, false);
    return text;
}

TEST(FormText, EveryTypeReadsBackAsItWas) {
    static std::int32_t numbers[3] = {1, -2, 3};
    static std::uint8_t address[4] = {192, 168, 0, 1};
    static std::uint8_t addresses[2][4] = {{10, 0, 0, 1}, {10, 0, 0, 2}};
    static char letters[4] = {'a', 0, '\r', 'd'};
    static char note[40] = "first \"line\"\r\nsecond = line";
    char **titles = sv_create_string_array(SV_SYSTEM, "f_titles", 5, 20, 0, nullptr, nullptr);
    constexpr const char *texts[] = {"5\" pipe", "a\",\"b", "end\"", "", "two\nlines"};
    for (int i = 0; i < 5; ++i) std::strcpy(titles[i], texts[i]);
    sysvar_entry *key = sv_create_hexstr(SV_SYSTEM, "f_key", 2, 3, 0, nullptr, nullptr);
    std::memcpy(key->value, "\x01\xab\xff\x00\x00\x02", 6);
    static const sv_definition table[] = {
        {"f_numbers", SV_SIGNED | SV_INDEXED, numbers, 4, 3},
        {"f_address", SV_IP, address, 4},
        {"f_addresses", SV_IP_STRING | SV_INDEXED, addresses, 4, 2},
        {"f_letters", SV_CHAR | SV_INDEXED, letters, 1, 4},
        {"f_note", SV_STRING, note, sizeof note},
        {"f_passing", SV_SIGNED | SV_NO_STORE, numbers, 4},
        {"f_measured", SV_SIGNED | SV_READ_ONLY, numbers, 4},
    };
    ASSERT_EQ(sv_register(SV_SYSTEM, table), 0);
    forms::start(); // "frm_write_time"

    const std::string text = written();
    EXPECT_EQ(text.substr(0, text.find('\n') + 1), "frm_write_time=1700000000\r\n");
    EXPECT_EQ(line_of(text, "f_numbers"), "f_numbers[0]=1,-2,3");
    EXPECT_EQ(line_of(text, "f_address="), "f_address=3232235521");
    EXPECT_EQ(line_of(text, "f_addresses"), "f_addresses[0]=\"10.0.0.1\",\"10.0.0.2\"");
    EXPECT_EQ(line_of(text, "f_key"), "f_key[0]=\"01ABFF\",\"000002\"");
    EXPECT_EQ(line_of(text, "f_note"), "f_note=first \"line\"");
    EXPECT_EQ(line_of(text, "f_passing") + line_of(text, "f_measured"), "");

    constexpr const char *names[] = {"f_numbers", "f_address", "f_addresses", "f_key"};
    std::vector<std::string> before;
    for (const char *name : names) before.push_back(full_value(name));
    std::memset(numbers, 0, sizeof numbers);
    std::memset(address, 0, sizeof address);
    std::memset(addresses, 0, sizeof addresses);
    std::memset(key->value, 0, 6);
    std::memset(letters, 'x', sizeof letters);
    for (int i = 0; i < 5; ++i) std::strcpy(titles[i], "other");
    EXPECT_EQ(forms::apply(text, "test", {}, nullptr).refused, 0);
    for (std::size_t i = 0; i < before.size(); ++i) EXPECT_EQ(full_value(names[i]), before[i]);
    EXPECT_EQ(std::memcmp(letters, "a\0\0d", 4), 0);
    // What a line can't hold is cut, and its neighbours stay in their places.
    constexpr const char *after[] = {"5\" pipe", "a", "end\"", "", "two"};
    for (int i = 0; i < 5; ++i) EXPECT_STREQ(titles[i], after[i]);
}

TEST(FormText, ALongArrayTakesSeveralLines) {
    char **texts = sv_create_string_array(SV_SYSTEM, "f_many", 600, 100, 0, nullptr, nullptr);
    for (int i = 0; i < 600; ++i) std::memset(texts[i], 'a' + i % 26, 99);
    const std::string text = written();
    std::size_t longest = 0;
    for (std::size_t at = 0, end; (end = text.find('\n', at)) != text.npos; at = end + 1)
        longest = std::max(longest, end - at + 1);
    EXPECT_LE(longest, 32U * 1024);
    for (int i = 0; i < 600; ++i) std::memset(texts[i], '?', 99);
    forms::apply(text, "test", {}, nullptr);
    for (int i = 0; i < 600; ++i)
        ASSERT_EQ(texts[i], std::string(99, static_cast<char>('a' + i % 26)));
    for (int i = 0; i < 600; ++i) texts[i][0] = '\0';
}

TEST(FormText, KeepsEveryGoodLineOfADamagedForm) {
    constexpr int good_lines = 3000;
    static std::int32_t numbers[good_lines];
    std::string text = "frm_write_time=1\r\n  # a comment\r\n    \r\n";
    for (int i = 0; i < good_lines; ++i) {
        const std::string name = "g_" + std::to_string(i);
        sv_create_sysvar(name.c_str(), SV_SIGNED, &numbers[i], 4, 1, nullptr, nullptr);
        text += (i % 2 == 0 ? "  \t" : "") + name + "=" + std::to_string(i + 1) + "\r\n";
        if (i % 100 == 0) text += "\x01\xff garbage\r\ng_1=word\r\ng_2[7]=7\r\n=5\r\n";
        if (i % 500 == 0) text += "g_3=" + std::string(40'000, '9') + "\nstranger[0]=1,2\n";
    }
    text += "g_0=77"; // the last line has no end
    std::vector<forms::kept_line> unknown;
    const forms::outcome result = forms::apply(text, "test", {}, &unknown);
    EXPECT_EQ(result.set, good_lines + 2) << "with the time and the first one again";
    EXPECT_EQ(result.refused, 30 * 4 + 6);
    EXPECT_EQ(numbers[0], 77);
    for (int i = 1; i < good_lines; ++i) ASSERT_EQ(numbers[i], i + 1);
    EXPECT_EQ(unknown.size(), 6U);
}

TEST(FormText, KeepsTheLinesOfVariablesThatHaveNoValueYet) {
    kept.clear();
    forms::apply("late[0]=5,6\r\nnever=text\r\n", "test", {}, &kept);
    EXPECT_EQ(line_of(written(), "late") + line_of(written(), "never"), "late[0]=5,6never=text");

    // A service that starts later registers its variable with the default in it.
    sysvars::master_form_read = true;
    std::int32_t *late = sv_create_numeric(SV_SYSTEM, "late", 2, 0);
    sysvars::master_form_read = false;
    EXPECT_EQ(line_of(written(), "late"), "late[0]=5,6");
    std::string lines;
    for (const forms::kept_line &line : kept) lines += line.text + "\n";
    EXPECT_EQ(forms::apply(lines, "test", {apply_to::late}, nullptr).set, 1);
    EXPECT_EQ(late[1], 6);
    set_sysvar_changed("late", "9");
    const std::string text = written();
    EXPECT_EQ(line_of(text, "late"), "late[0]=9,6");
    EXPECT_EQ(text.find("late[0]=5"), text.npos);
    EXPECT_EQ(line_of(text, "never"), "never=text");
}

} // namespace
