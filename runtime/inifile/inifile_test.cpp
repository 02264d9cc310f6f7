#include "runtime/inifile/inifile.h"

#include <gtest/gtest.h>

namespace {

using namespace std::string_view_literals;

TEST(IniFile, GivesEachSectionItsLines) {
    const auto found = ini_sections("stray = 1\r\n"
                                    "# [Comment]\r\n"
                                    "[ Front door ] the first\r\n"
                                    "\r\n"
                                    "a = [1\r\n"
                                    "#b\n"
                                    "[]\n"
                                    "lost = 1\n"
                                    "[Empty]\r"
                                    "[Last]\n"
                                    " c\0 d"sv); // what follows a zero is old
    ASSERT_EQ(found.size(), 3U);
    EXPECT_EQ(found[0].name, "Front door");
    EXPECT_EQ(found[0].lines, std::vector<std::string>{"a = [1"});
    EXPECT_EQ(found[1].name, "Empty");
    EXPECT_TRUE(found[1].lines.empty());
    EXPECT_EQ(found[2].lines, std::vector<std::string>{" c"});
}

} // namespace
