/*
 * Checks the rules for names and patterns against tables of cases, without a volume. Each row runs
 * under its own trace or message, so a failure shows which name or pattern it was.
 */
#include "fs/fat/names.h"

#include <gtest/gtest.h>

namespace {

using namespace fat;

// The three checks build on each other: allowed or not, short or not, and then the short name by
// the function that fits, read back through `shown`.
TEST(Names, FitOrGetAShortOne) {
    struct {
        const char *name;
        bool is_allowed;
        bool is_short;
        const char *short_name; // number 1 for long names
    } const cases[]{
        {"readme.txt", true, true, "README.TXT"},
        {"Long File Name.txt", true, false, "LONGFI~1.TXT"},
        {".profile", true, false, "PROFIL~1"},
        {"a b.txt", true, false, "AB~1.TXT"},
        {"archive.tar.gz", true, false, "ARCHIV~1.GZ"},
        {"a+b=c;.d", true, false, "A_B_C_~1.D"},
        {"CON.TXT", true, true, "CON.TXT"},
        {"caf\xE9", true, true, "CAF_"},
        {"con ", false, false, nullptr},
        {"Lpt3", false, false, nullptr},
        {"a?b", false, false, nullptr},
        {" . .", false, false, nullptr},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.name);
        EXPECT_EQ(is_valid_long_name(each.name), each.is_allowed);
        // Refused names have no expected short name, and their null pointer must not reach the
        // comparison.
        if (!each.is_allowed) continue;
        EXPECT_EQ(is_valid_short_name(each.name), each.is_short);
        EXPECT_EQ(
            shown(each.is_short ? plain_short_name(each.name) : numbered_short_name(each.name, 1)),
            each.short_name);
    }
    // Four digits push the base down to three characters, and `number_in` has to find them again.
    EXPECT_EQ(shown(numbered_short_name("Long File Name.txt", 1234)), "LON~1234.TXT");
    EXPECT_EQ(number_in(numbered_short_name("Long File Name.txt", 1234)), 1234U);
}

// Covers stars that stop at dots, stars in a row, and patterns that need a second try.
TEST(Names, MatchPatterns) {
    struct {
        const char *pattern;
        const char *name;
        bool matches;
    } const cases[]{
        {"*.*", "README", true},
        {"*.txt", "A.TXT", true},
        {"*.txt", "a.b.txt", false},
        {"*.*.txt", "a.b.txt", true},
        {"a*c?e", "abbccde", true},
        {"a*", "a.txt", false},
        {"?", "", false},
        {"**b", "aab", true},
        {"*a*a*a*b", "aaaaaaaaaaaaa", false},
    };
    for (const auto &each : cases)
        EXPECT_EQ(matches(each.pattern, each.name), each.matches)
            << each.pattern << " " << each.name;
}

} // namespace
