// The event database as services and browsers use it, on a drive that comes and goes.
#include "alarms/events/events.h"

#include "alarms/events/database.h"
#include "board/eeprom/eeprom.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "tests/support/cgi.h"

#include <string>

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t start = 1'700'000'000;
constexpr const char *path = "/hdd0/dbase/alarm.dbf";

// One drive and one database for all tests, which leave them usable.
class Events : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        log_set_direct_output([](const char *, std::size_t) {});
        timer_init();
        timer_set_wall_seconds(start);
        testing_fat::register_fat();
        static_cast<void>(disk());
        ASSERT_EQ(fs_format("DC0", "FAT", ""), 0);
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        std::strcpy(eeprom_boot.dbasedrive, "hdd0");
        dbase_start();
    }
    static void TearDownTestSuite() {
        the_database().lock()->close();
        the_database().lock()->use("");
        fs_umount("/HDD0");
        disk().unplug();
    }
    static testing_fat::cut_disk &disk() {
        static testing_fat::cut_disk the_disk(2 << 20);
        return the_disk;
    }
    void SetUp() override { dbase_reset_all(); }

    static std::vector<std::string> names() {
        std::vector<std::string> found;
        for (const stored_event &each : dbase_read_events({})) found.push_back(each.event.name);
        return found;
    }
};
using texts = std::vector<std::string>;

TEST_F(Events, AreFilledLater) {
    const std::uint64_t id = dbase_new_event();
    ASSERT_NE(id, 0U);
    stored_event found;
    ASSERT_EQ(dbase_read_event(id, &found), id);
    EXPECT_EQ(found.event.status, std::uint32_t{EVENT_PENDING});
    EXPECT_EQ(found.event.time, start);

    db_event event;
    event.name = "a name of exactly 32 characters!";
    event.camera = 7;
    event.utc_offset = 3600;
    EXPECT_EQ(dbase_update_event(id & 0xFFFFFFFF, event), 0); // as a page knows it
    event = {};
    event.archive = start + 5;
    EXPECT_EQ(dbase_update_event(id, event), 0);
    dbase_read_event(id, &found);
    EXPECT_EQ(found.event.name, "a name of exactly 32 characters!");
    EXPECT_EQ(found.event.camera, 7U);
    EXPECT_EQ(found.event.utc_offset, 0);
    EXPECT_EQ(found.event.status, std::uint32_t{EVENT_INITIALISED | EVENT_ARCHIVED});
    EXPECT_LT(dbase_update_event(id + 1, event), 0);
    EXPECT_LT(dbase_update_event(0, event), 0);
}

TEST_F(Events, AreFoundFromEachOther) {
    std::vector<std::uint64_t> ids{0};
    stored_event found;
    ids[0] = dbase_read_event(0, &found, EVENT_AFTER);
    EXPECT_EQ(found.event.name, "Database Reset");
    for (int i = 0; i < 3; ++i) {
        timer_set_wall_seconds(start + 10 * static_cast<std::uint32_t>(i + 1));
        ids.push_back(dbase_add_system_event("x"));
    }
    const struct {
        event_search search;
        std::uint64_t of_2, of_none, last;
    } table[] = {
        {EVENT_EXACT, ids[2], 0, ids[3]},
        {EVENT_AFTER, ids[3], 0, 0},
        {EVENT_AT_OR_AFTER, ids[2], 0, ids[3]},
        {EVENT_BEFORE, ids[1], ids[3], ids[2]},
        {EVENT_AT_OR_BEFORE, ids[2], ids[3], ids[3]},
    };
    for (const auto &each : table) {
        SCOPED_TRACE(each.search);
        EXPECT_EQ(dbase_read_event(ids[2], &found, each.search), each.of_2);
        EXPECT_EQ(dbase_read_event(ids[3] + 5, &found, each.search), each.of_none);
        EXPECT_EQ(dbase_read_event(ids[3], &found, each.search), each.last);
        EXPECT_EQ(dbase_read_event_by_time(start + 20, &found, each.search), each.of_2);
    }
    timer_set_wall_seconds(start);
}

TEST_F(Events, WaitForADriveThatIsAway) {
    EXPECT_NE(dbase_add_system_event("before"), 0U);
    fs_umount("/HDD0");
    EXPECT_EQ(dbase_add_system_event("meanwhile"), 0U);
    database_write("forged\"\r\n1,2,3,\"", 2);
    kernel::advance(3000);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    kernel::advance(2000);
    EXPECT_NE(dbase_add_system_event("afterwards"), 0U);
    EXPECT_EQ(names(), (texts{"Database Reset", "before", "forged   1 2 3  ", "afterwards"}));
    disk().writes_left = 0;
    EXPECT_EQ(dbase_add_system_event("lost"), 0U);
    disk().writes_left = -1;
    kernel::advance(2000);
    EXPECT_NE(dbase_add_system_event("last"), 0U);
    EXPECT_EQ(names().size(), 5U);
}

TEST_F(Events, TakeLinesOfOthers) {
    const int pipe = posix::open("/tool/spipe/dbase", posix::WRONLY);
    const std::string lines =
        "1600000000,3600,3,\"Till, open\",\"drawer 1\",4\r\n5,0,0,\"short\"\r\n\r\n";
    posix::write(pipe, lines.data(), lines.size());
    posix::close(pipe);
    ASSERT_TRUE(kernel::settle());
    const auto events = dbase_read_events({});
    ASSERT_EQ(events.size(), 3U);
    const db_event &till = events[1].event;
    EXPECT_EQ(till.time, 1'600'000'000U);
    EXPECT_EQ(till.utc_offset, 3600);
    EXPECT_EQ(till.camera, 3U);
    EXPECT_EQ(till.name, "Till, open");
    EXPECT_EQ(till.text, "drawer 1");
    EXPECT_EQ(till.type, std::uint32_t{EVENT_GPS});
    EXPECT_EQ(till.pre_seconds, 2U);
    EXPECT_EQ(till.post_seconds, 8U);
    EXPECT_EQ(events[2].event.type, std::uint32_t{EVENT_SYSTEM});
}

// Files that the unit can't use are kept.
TEST_F(Events, ReplaceWhatIsntADatabase) {
    the_database().lock()->close();
    const std::string foreign = testing_fat::pattern(1 << 17, 3);
    ASSERT_EQ(testing_fat::write_file(path, foreign), 0);
    std::uint64_t id = 0;
    create_task(
        "caller",
        [](std::intptr_t, void *result) {
            *static_cast<std::uint64_t *>(result) = dbase_add_system_event("first");
        },
        0, &id, 0, 10);
    kernel::advance(10'000);
    EXPECT_NE(id, 0U);
    EXPECT_EQ(names(), (texts{"Database Init", "first"}));
    EXPECT_EQ(testing_fat::read_file(std::string(path) + "_OLD"), foreign);

    // Of the older style: a ring whose oldest event is the third one.
    the_database().lock()->close();
    std::string older(5 * event_size, '\0');
    bytes::store_le32(older.data(), 3);
    bytes::store_le32(older.data() + 8, 2);
    older.replace(12, 5, "INDEX").replace(44, 8, "INDEX001");
    for (std::size_t i = 1; i < 5; ++i) {
        bytes::store_le32(&older[i * event_size], start + static_cast<std::uint32_t>(i));
        older.replace(i * event_size + 12, 1, std::to_string(i));
    }
    ASSERT_EQ(testing_fat::write_file(path, older), 0);
    EXPECT_EQ(names(), (texts{"Database Init", "3", "4", "1", "2"}));
    EXPECT_EQ(testing_fat::read_file(std::string(path) + "_OLD2"), older);
}

} // namespace
