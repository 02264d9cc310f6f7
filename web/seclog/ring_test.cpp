#include "web/seclog/ring.h"

#include "fs/testing/memfs.h"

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
    EXPECT_EQ(all(log), "6a  b 5a  b 4a  b 3a  b ");
    EXPECT_EQ(reopened(), all(log));
    const std::string &data = memfs::the_volume().nodes["/seclog.log"]->data;
    EXPECT_EQ(data.substr(0, 16), "00000006:3:5:128");
    EXPECT_EQ(data[126], '\n');

    ASSERT_TRUE(log.append(7, std::string(300, 'x')));
    EXPECT_EQ(log.read(1)->text, std::string(117, 'x'));
}

// However many of an event's writes came through, the next one overwrites no newer record.
TEST_F(SecurityLog, GoesOnBehindTheNewestRecordAfterAPowerCut) {
    seclog_ring log;
    ASSERT_TRUE(log.open(path, five_records));
    for (std::uint32_t time = 1; time <= 5; ++time) ASSERT_TRUE(log.append(time, "a"));
    memfs::the_volume().writes_left = 1;
    EXPECT_FALSE(log.append(6, "b"));
    memfs::the_volume().writes_left = -1;
    EXPECT_EQ(reopened(), "6b 5a 4a 3a ");

    memfs::the_volume().nodes["/seclog.log"]->data[3] = '?';
    EXPECT_EQ(reopened(), "6b 5a 4a 3a ");
}

} // namespace
