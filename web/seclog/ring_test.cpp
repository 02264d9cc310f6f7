#include "web/seclog/ring.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"
#include "runtime/timers/timers.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

constexpr const char *path = "/drive/seclog.log";
constexpr std::uint32_t five_records = 5 * seclog_ring::record_length;

class SecurityLog : public testing::Test {
  protected:
    void SetUp() override {
        static const int mounted = memfs::mount("/drive");
        ASSERT_EQ(mounted, 0);
        memfs::the_volume().nodes.clear();
    }
    void TearDown() override { memfs::the_volume().writes_left = -1; }

    static std::string all(seclog_ring &log) {
        std::string text;
        for (int back = 1; const auto record = log.read(back); ++back)
            text += std::to_string(record->time) + record->text + " ";
        return text;
    }
    static std::string reopened() {
        seclog_ring log;
        return log.open(path, five_records) ? all(log) : "closed";
    }
};

TEST_F(SecurityLog, KeepsTheNewestRecordsAndItsHeader) {
    seclog_ring log;
    ASSERT_TRUE(log.open(path, five_records));
    EXPECT_EQ(all(log), "");
    for (std::uint32_t time = 1; time <= 6; ++time) ASSERT_TRUE(log.append(time, "a\r\nb"));
    ASSERT_TRUE(log.flush());
    EXPECT_EQ(all(log), "6a  b 5a  b 4a  b 3a  b ");
    EXPECT_EQ(reopened(), all(log));
    const std::string &data = memfs::the_volume().nodes["/seclog.log"]->data;
    EXPECT_EQ(data.substr(0, 16), "00000006:3:5:128");
    EXPECT_EQ(data[126], '\n');

    ASSERT_TRUE(log.append(7, std::string(300, 'x')));
    EXPECT_EQ(log.read(1)->text, std::string(117, 'x'));
}

// However many of the last second's writes came through, the next one overwrites no newer record.
TEST_F(SecurityLog, GoesOnBehindTheNewestRecordAfterAPowerCut) {
    seclog_ring log;
    ASSERT_TRUE(log.open(path, five_records));
    for (std::uint32_t time = 1; time <= 4; ++time) ASSERT_TRUE(log.append(time, "a"));
    ASSERT_TRUE(log.flush());
    memfs::the_volume().writes_left = 2;
    EXPECT_TRUE(log.append(5, "b") && log.append(6, "b"));
    EXPECT_FALSE(log.flush());
    memfs::the_volume().writes_left = -1;
    EXPECT_EQ(reopened(), "6b 5b 4a 3a ");

    memfs::the_volume().nodes["/seclog.log"]->data[3] = '?';
    EXPECT_EQ(reopened(), "6b 5b 4a 3a ");
}

TEST_F(SecurityLog, AFloodFromOneAddressHidesNobodyElse) {
    std::strcpy(eeprom_boot.datadrive, "drive");
    timer_set_wall_seconds(1'000'000);
    sec_log_printf("before");
    for (int i = 0; i < 20'000; ++i) {
        sec_log_access({10, 0, 0, 1}, "GET file does not exist");
        sec_log_access({10, 0, 0, 1}, "CGI does not exist");
        if (i == 5) sec_log_access({10, 0, 0, 2}, "CGI does not exist");
    }
    timer_set_wall_seconds(1'003'600);
    sec_log_access({10, 0, 0, 1}, "CGI does not exist");
    std::vector<std::string> texts;
    for (const sec_log_record &each : sec_log_read(0, 0, 100)) texts.push_back(each.text);
    EXPECT_EQ(texts, (std::vector<std::string>{
                         "CGI does not exist, Foreign IP 10.0.0.1",
                         "CGI does not exist, Foreign IP 10.0.0.2",
                         "CGI does not exist, Foreign IP 10.0.0.1 (20000 times)",
                         "GET file does not exist, Foreign IP 10.0.0.1 (20000 times)",
                         "before",
                     }));
}

} // namespace
