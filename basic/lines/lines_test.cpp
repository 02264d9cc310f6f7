/*
 * Checks how a line's text is taken apart, how elements and ranges are read from it, and how the
 * store keeps lines by number. The first two parts work on plain strings. The store is shared by
 * the process, so its test empties it before and after. Wrong input is expected to throw
 * bas_fault.
 */
#include "basic/errors/errors.h"
#include "basic/lines/program.h"
#include "basic/lines/scan.h"
#include "basic/processes/statements.h"

#include <gtest/gtest.h>

namespace {

TEST(Lines, AreTakenApart) {
    struct example {
        const char *text;
        int number;
        const char *statement; // null for none
        const char *arguments;
    };
    // The number -1 means that the line has none. A line without a keyword that assigns is a LET,
    // whose arguments begin with the variable's name, and a number alone counts as REM.
    for (const example &each : std::initializer_list<example>{
             {"100 X=5", 100, "LET", "X=5"},
             {"10 print\"A=B\"", 10, "PRINT", "\"A=B\""},
             {"10\tGOTO100", 10, "GOTO", "100"},
             {"DEFINT A-C", -1, "DEFINT", " A-C"},
             {"DEF FNA(X)=X", -1, "DEF", " FNA(X)=X"},
             {"NAME$ = \"x\"", -1, "LET", "NAME$ = \"x\""},
             {"20 ", 20, "REM", ""},
             {"", -1, "REM", ""},
             {"FROB 1", -1, nullptr, "FROB 1"},
             {": PRINT A=B", -1, nullptr, ": PRINT A=B"},
         }) {
        const bas_scan scan = line_scan(each.text);
        const std::string_view text = each.text;
        EXPECT_EQ(scan.number, each.number) << text;
        // The scan gives a position in the text, not a copy, so the arguments are what follows it.
        EXPECT_EQ(text.substr(scan.arguments), each.arguments) << text;
        EXPECT_EQ(scan.statement, each.statement ? stmt_lookup(each.statement) : -1) << text;
    }
    // A text whose closing quote is missing is an error.
    EXPECT_THROW(line_scan("X$ \"abc"), bas_fault);
}

TEST(Lines, HaveElementsAndRanges) {
    // The comma inside the quotes does not part the element, and c begins a new one without any
    // separator.
    const std::string_view text = "  \"a, b\"c,d e";
    std::size_t position = 0;
    EXPECT_EQ(next_element(text, position), "\"a, b\"");
    EXPECT_EQ(next_element(text, position), "c");
    EXPECT_TRUE(skip_separators(text, position));
    EXPECT_EQ(next_element(text, position), "d");
    // Only a blank stands between d and e, and without a comma the answer is false.
    EXPECT_FALSE(skip_separators(text, position));

    const auto range = [](const char *list) {
        const bas_range found = parse_line_range(list);
        return std::pair{found.first, found.last};
    };
    EXPECT_TRUE(parse_line_range("").is_empty);
    // A last number of 0 means that no end was given; a first of 0, as in -20 below, that no
    // beginning was.
    EXPECT_EQ(range("10"), std::pair(10, 0));
    EXPECT_EQ(range("10-20"), std::pair(10, 20));
    EXPECT_EQ(range("-20"), std::pair(0, 20));
    EXPECT_THROW(range("10x"), bas_fault);
}

TEST(Lines, AreStoredByNumber) {
    lines_clear();
    // 199999 and 0 are outside the range and "no number" has none, so these are passed over
    // without an error. 20 F replaces 20 B.
    for (const char *line :
         {"20 B\r\n", "10 A", "199999 C", "0 D", "no number", "199998 E", "20 F"})
        line_add(line);
    EXPECT_FALSE(line_add("30 " + std::string(bas_longest_line, 'x')));
    std::string all;
    for (const bas_line_ref &each : lines_all()) all += each->text + "|";
    EXPECT_EQ(all, "10 A|20 F|199998 E|");

    // Whoever stands in a line that goes finds the way on.
    const bas_line_ref held = line_find(10);
    // A number alone deletes its line. The reference taken before keeps the deleted line alive, so
    // its number can still be asked for.
    line_add("10");
    EXPECT_EQ(line_find(10), nullptr);
    EXPECT_EQ(line_after(held->number)->text, "20 F");
    lines_delete(20, 20);
    EXPECT_EQ(line_after(held->number)->number, 199998);
    EXPECT_THROW(line_find_or_fail(10), bas_fault);
    lines_clear();
}

} // namespace
