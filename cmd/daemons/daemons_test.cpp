#include "cmd/daemons/daemons.h"

#include <gtest/gtest.h>

namespace {

TEST(Daemons, ReadsSectionsOfTheIniFile) {
    const auto found = daemon_parse_ini("port=1\r\n"
                                        "# [Comment]\r\n"
                                        "[Tills]\r\n"
                                        "port = 5100\r\n"
                                        "reply_path = /tool/pipe/port\r\n"
                                        "filter_text= a b\r\n"
                                        "n_fields = 1\r\n"
                                        "field = till 4 id\r\n"
                                        "[Scripts]\n"
                                        "cscript = report.c\n"
                                        "field = one too many\n"
                                        "port = 5101\n",
                                        10);
    ASSERT_EQ(found.size(), 2U);
    EXPECT_EQ(found[0].name, "Tills");
    EXPECT_EQ(found[0].port, 5100);
    EXPECT_EQ(found[0].reply_path, "/tool/pipe/port");
    EXPECT_EQ(found[0].path1, "srvpath");
    EXPECT_EQ(found[0].filter_text, " a b");
    ASSERT_EQ(found[0].fields.size(), 1U);
    EXPECT_EQ(found[0].fields[0].size, 4);
    EXPECT_EQ(found[1].cscript, "report.c"); // though it contains "port"
    EXPECT_EQ(found[1].port, 0);             // reading ended at the surplus field
    EXPECT_TRUE(found[1].fields.empty());

    EXPECT_EQ(daemon_parse_ini("[a]\n[b]\n[c]\n", 2).size(), 2U);
}

} // namespace
