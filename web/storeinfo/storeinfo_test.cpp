#include "web/storeinfo/storeinfo.h"

#include "fs/testing/cut_disk.h"
#include "store/protect/protect.h"
#include "store/testing/recording.h"
#include "tests/support/cgi.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

TEST(StoreInfo, TellsWhatIsStored) {
    const testing_fat::cut_disk disk(8 << 20);
    ASSERT_TRUE(start_new_store());
    storeinfo_init();
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    for (std::uint32_t number = 0; number < 60; ++number)
        ASSERT_EQ(fs_write_pic(wc, make_picture(number, start + number)), FS_WRITTEN);
    fs_close_write(wc);
    fs_protect(start, start + 1, fs_protect_for_ever);

    EXPECT_EQ(ask_cgi("partition_info.cgi"), "5, 5, 1, 1, 0, 1700000000\n\n");
    EXPECT_EQ(ask_cgi("vrealms.cgi").substr(0, 70),
              "0, /hdd0, /hdd0/video, 5, 1048576, 1, 1700000000, 1700000059\n1, , , 0,");
    EXPECT_EQ(ask_cgi("vindex.cgi", {{"fileno", "1"}}).substr(0, 46),
              "0, 0, 0x00, 1700000051, 0, 512\n1, 0, 0x00, 170");
    EXPECT_EQ(ask_cgi("vindex.cgi", {{"realm", "99"}, {"fileno", "-1"}}).substr(0, 6), "<html>");

    const std::string first = "\\hdd0\\video, DIR00000\\VID00000.PAR, 1700000000, 1700000050, "
                              "2147483647, 51, 0x0000000000000001\r\n";
    const std::string second = "\\hdd0\\video, DIR00000\\VID00001.PAR, 1700000051, 1700000059, "
                               "0, 9, 0x0000000000000001\r\n";
    const auto list = [](std::vector<std::pair<std::string, std::string>> given) {
        given.emplace_back("format", "csv");
        return ask_cgi("vparts.cgi", given);
    };
    EXPECT_EQ(list({}), "0, " + first + "1, " + second);
    EXPECT_EQ(list({{"filter", "non_protected"}}), "0, " + second);
    EXPECT_EQ(list({{"time", "1700000055"}, {"range", "99999999999999"}}), "0, " + second);
    EXPECT_EQ(list({{"listlength", "1"}}), "0, " + first);
    EXPECT_EQ(list({{"listlength", "1"}, {"watermark", "true"}}).size(), first.size() + 3 + 34);
    const std::string script = ask_cgi("vparts.cgi", {{"pathstyle", "long"}, {"domain", "0"}});
    EXPECT_NE(script.find("\tthis[1] = new partition_data_entry(\"\\\\hdd0\\\\video\", "
                          "\"DIR00000\\\\VID00001.PAR\", 1700000051, 1700000059, 0, 9, "
                          "0x0000000000000001, \"\", 1 );\r\n\tthis.length = 2;\r\n"),
              std::string::npos)
        << script;

    // The first partition is protected for longer, and one of five is all that may be.
    set_clock(start + 100);
    const std::string held = list(
        {{"mode", "protect"}, {"time", "1700000000"}, {"range", "59"}, {"expiry", "1800000000"}});
    EXPECT_NE(held.find("will be write protected until Tue Jan 19 03:14:07 2038 (UTC)<br>"
                        "except for 1 of 2 partitions"),
              std::string::npos)
        << held;
    EXPECT_NE(list({{"mode", "protect"}, {"time", "1700000000"}}).find("Removing"),
              std::string::npos);
    EXPECT_EQ(fs_count_protected(), 0);
    list({{"mode", "reinitialise"}});
    EXPECT_EQ(list({}), "");

    constexpr std::uint32_t much_later = 2'300'000'000; // 2042
    set_clock(much_later);
    fs_write_control *const later = fs_open_write(true, REC_DOMAIN_PRIMARY);
    ASSERT_EQ(fs_write_pic(later, make_picture(1, much_later)), FS_WRITTEN);
    fs_close_write(later);
    EXPECT_NE(list({}).find("2300000000"), std::string::npos);
}

} // namespace
