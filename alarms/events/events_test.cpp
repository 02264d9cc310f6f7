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
#include "runtime/servant/servant.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/testing/recording.h"
#include "store/writer/writer.h"
#include "sysvars/registry/sysvars.h"
#include "tests/support/cgi.h"

#include <string>

#include <gtest/gtest.h>

namespace {

using testing_store::start;
constexpr const char *path = "/hdd0/dbase/alarm.dbf";

// One drive and one database for all tests, which leave them usable.
class Events : public testing::Test {
  protected:
    // The disk is made before the store starts, and the eeprom names the database's drive before
    // dbase_start() runs.
    static void SetUpTestSuite() {
        log_set_direct_output([](const char *, std::size_t) {});
        static_cast<void>(disk());
        ASSERT_TRUE(testing_store::start_new_store());
        std::strcpy(eeprom_boot.dbasedrive, "hdd0");
        dbase_start();
    }
    // Goes backwards through the set-up: the database lets go of its file, then the drive is
    // unmounted, and the disk is unplugged last.
    static void TearDownTestSuite() {
        the_database().lock()->close();
        the_database().lock()->use("");
        fs_umount("/HDD0");
        disk().unplug();
    }
    // Made by the first call and shared by all tests, so a limit set in `writes_left` outlasts the
    // test that set it. Whoever sets one puts it back to -1.
    static testing_fat::cut_disk &disk() {
        static testing_fat::cut_disk the_disk(8 << 20);
        return the_disk;
    }
    // Work that the previous test left behind has to finish first, or its events could land in the
    // emptied database. The reset files an event itself, "Database Reset", with which the lists
    // begin that tests compare or from which they erase the first entry.
    void SetUp() override {
        kernel::settle();
        dbase_reset_all();
    }

    // Keeps the order of dbase_read_events(), so comparing the result checks the order of the
    // events as well as their names.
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
    // Before it is filled in, an event already has an id, the time of the clock and the pending
    // status, so it can be read and referred to.
    EXPECT_EQ(found.event.status, std::uint32_t{EVENT_PENDING});
    EXPECT_EQ(found.event.time, start);

    db_event event;
    event.name = "a name of exactly 32 characters!";
    event.camera = 7;
    event.utc_offset = 3600;
    // The lower 32 bits of an id are enough to find the event.
    EXPECT_EQ(dbase_update_event(id & 0xFFFFFFFF, event), 0); // as a page knows it
    event = {};
    // Only the archive's time is set now. The empty name and camera 0 leave what was stored, but
    // the offset of 0 does replace the 3600.
    event.archive = start + 5;
    EXPECT_EQ(dbase_update_event(id, event), 0);
    dbase_read_event(id, &found);
    EXPECT_EQ(found.event.name, "a name of exactly 32 characters!");
    EXPECT_EQ(found.event.camera, 7U);
    EXPECT_EQ(found.event.utc_offset, 0);
    EXPECT_EQ(found.event.status, std::uint32_t{EVENT_INITIALISED | EVENT_ARCHIVED});
    // Neither an id after the last event nor 0 names an event, and an update of either must report
    // failure.
    EXPECT_LT(dbase_update_event(id + 1, event), 0);
    EXPECT_LT(dbase_update_event(0, event), 0);
}

TEST_F(Events, AreFoundFromEachOther) {
    std::vector<std::uint64_t> ids{0};
    stored_event found;
    // Searching after id 0 finds the oldest event, here the one that the reset filed.
    ids[0] = dbase_read_event(0, &found, EVENT_AFTER);
    EXPECT_EQ(found.event.name, "Database Reset");
    for (int i = 0; i < 3; ++i) {
        timer_set_wall_seconds(start + 10 * static_cast<std::uint32_t>(i + 1));
        ids.push_back(dbase_add_system_event("x"));
    }
    // Each row has the results from the third event, from an id past the end and from the last
    // event, with 0 where nothing fits. EVENT_BEFORE, for example, gives ids[1] from ids[2],
    // ids[3] from past the end and ids[2] from ids[3].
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
        // The third event was filed at start + 20, so a search by that time has to agree with the
        // one by its id.
        EXPECT_EQ(dbase_read_event_by_time(start + 20, &found, each.search), each.of_2);
    }
    // The clock outlives the test, and others count on `start`.
    timer_set_wall_seconds(start);
}

TEST_F(Events, WaitForADriveThatIsAway) {
    EXPECT_NE(dbase_add_system_event("before"), 0U);
    fs_umount("/HDD0");
    // Without its drive this call gives up and returns 0, and the event doesn't turn up later. A
    // line given to database_write() is kept and filed once the drive is back.
    EXPECT_EQ(dbase_add_system_event("meanwhile"), 0U);
    // Quotes, commas and line ends would start new fields or lines, so each becomes a space: the
    // quote, \r and \n after "forged" make three, the last comma and quote two.
    database_write("forged\"\r\n1,2,3,\"", 2);
    kernel::advance(3000);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    kernel::advance(2000);
    EXPECT_NE(dbase_add_system_event("afterwards"), 0U);
    EXPECT_EQ(names(), (texts{"Database Reset", "before", "forged   1 2 3  ", "afterwards"}));
    // With no writes left the drive is still mounted but storing fails, which the caller learns
    // from the 0.
    disk().writes_left = 0;
    EXPECT_EQ(dbase_add_system_event("lost"), 0U);
    disk().writes_left = -1;
    kernel::advance(2000);
    EXPECT_NE(dbase_add_system_event("last"), 0U);
    // The four from above and "last", but not "lost".
    EXPECT_EQ(names().size(), 5U);
}

// The time is shown relative to `start`, and the cast to int makes earlier ones negative, such as
// -3600. An event that was archived and one that needs no archive both show "-".
std::string shown(const stored_event &stored) {
    const db_event &event = stored.event;
    return str_printf("%s %+d %u %s", event.name.c_str(), static_cast<int>(event.time - start),
                      event.post_seconds, event.archive == EVENT_AWAITS_ARCHIVE ? "waits" : "-");
}

// Each has its own time, and the length that it had by its end.
TEST_F(Events, OfAlarmsAreKeptUntilTheDriveIsBack) {
    timer_set_wall_seconds(start);
    db_event event;
    event.name = "before";
    event.post_seconds = 5;
    const kept_event_ptr before = dbase_keep_event(event);
    // The drive goes without a settle in between, so even "before" may not have been stored by
    // now.
    fs_umount("/HDD0");
    timer_set_wall_seconds(start + 10);
    event.name = "meanwhile";
    const kept_event_ptr meanwhile = dbase_keep_event(event);
    timer_set_wall_seconds(start + 40);
    db_event end;
    end.post_seconds = 30;
    end.status = EVENT_CLOSED;
    // The two end in the other order than they began, and while the drive is away. The new length
    // has to reach the kept event through its pointer, along with the time at which it began.
    dbase_end_event(meanwhile, start + 10, end);
    dbase_end_event(before, start, end);
    event.name = "left open";
    dbase_keep_event(event);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    // Long enough for what was kept to be tried again and stored.
    kernel::advance(11'000);
    texts found;
    for (const stored_event &each : dbase_read_events({})) found.push_back(shown(each));
    // Takes out "Database Reset".
    found.erase(found.begin());
    EXPECT_EQ(found, (texts{"before +0 30 -", "meanwhile +10 30 -", "left open +40 5 -"}));

    fs_umount("/HDD0");
    event.name = "before a restart";
    dbase_keep_event(event);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    kernel::advance(1100);
    // Little time has passed since the drive came back, so whatever is still kept then has to be
    // stored by the shutdown hooks.
    shutdown_hooks_run(0);
    EXPECT_EQ(dbase_read_events({}).back().event.name, "before a restart");
    timer_set_wall_seconds(start);
}

// Its pictures lie on both cards.
TEST_F(Events, OfAnAlarmThatGoesOnWhileCardsAreSwappedStandOnBoth) {
    db_event event;
    event.name = "Door";
    event.time = start;
    event.post_seconds = 5;
    const kept_event_ptr kept = dbase_keep_event(event);
    timer_set_wall_seconds(start + 20);
    // The lock ends with each call. It must not be held while the kernel settles, as storing needs
    // the database too.
    const auto swap_for = [](const char *other) {
        const auto database = the_database().lock();
        database->use(other);
        database->open_again();
    };
    // The event has to be on the first card before that is swapped, or there would be nothing to
    // find there at the end.
    kernel::settle();
    swap_for("/hdd0/dbase/other.dbf");
    db_event end;
    end.post_seconds = 30;
    dbase_end_event(kept, start, end);
    kernel::settle();
    // The second card gets the whole event with its final length, though it wasn't there at the
    // beginning.
    EXPECT_EQ(shown(dbase_read_events({}).back()), "Door +0 30 -");
    swap_for(path);
    // The first card keeps the 5 seconds that it was given, as it was away when the alarm ended.
    EXPECT_EQ(shown(dbase_read_events({}).back()), "Door +0 5 -");
    timer_set_wall_seconds(start);
}

// It may have stored the event all the same.
TEST_F(Events, OfAlarmsAreThereOnceWhenTheirCardIsPulledMeanwhile) {
    // The drive fails after 0, 1 and up to 7 writes, so that the cut falls at different steps of
    // storing an event.
    constexpr int most_writes = 8;
    texts expected{"Database Reset"};
    for (int writes = 0; writes < most_writes; ++writes) {
        db_event event;
        event.name = std::to_string(writes);
        expected.push_back(event.name);
        disk().writes_left = writes;
        dbase_keep_event(event);
        kernel::settle();
        disk().writes_left = -1;
        // The event is tried again within this time. If the cut came after it had reached the
        // drive, the new try must find it there and not add a second one.
        kernel::advance(11'000);
    }
    EXPECT_EQ(names(), expected);
}

// A card may take seconds for each of its writes, and the power go soon.
TEST_F(Events, OfManyAlarmsAreStoredTogether) {
    constexpr std::size_t alarms = 30;
    disk().record();
    {
        // While the test holds the database nothing can be stored, so all 30 events are waiting
        // when the lock goes.
        const auto is_busy = the_database().lock();
        for (std::size_t i = 0; i < alarms; ++i) dbase_keep_event({});
    }
    kernel::settle();
    EXPECT_EQ(names().size(), 1 + alarms);
    // Storing the events one by one would need at least a flush for each, 30 and not 2.
    EXPECT_LE(disk().flushed(), 2U);
}

TEST_F(Events, ThatLastedLongerThanTheirArchiveWaitForItAgain) {
    // `begun` is given relative to `start`. Where it isn't 0 the clock was changed during the
    // alarm, and the event stands twice, once by each clock: 54 seconds from -3600 give one at +0
    // and one at -3600, both 54 long.
    const struct {
        std::uint32_t seconds;
        int begun; // by the clock at the end
        texts expected;
    } cases[] = {
        {10, 0, {"Door +0 10 -"}},
        {54, 0, {"Door +0 54 waits"}},
        {5000, 0, {"Door +0 5000 -"}}, // it would hold up the archives
        {54, -3600, {"Door +0 54 waits", "Door -3600 54 waits"}},
        {5000, -3600, {"Door +0 5000 -", "Door -3600 5000 -"}},
    };
    for (const auto &each : cases) {
        dbase_reset_all();
        db_event event;
        event.name = "Door";
        event.time = start;
        event.post_seconds = 10;
        event.archive = EVENT_AWAITS_ARCHIVE;
        const kept_event_ptr kept = dbase_keep_event(event);
        kernel::settle();
        const std::uint64_t id = dbase_read_events({}).back().id;
        // The event ends at start + 10. An archive up to start + 9 lacks its last second, so 1 is
        // returned and the event goes on waiting, while one up to start + 10 completes it.
        EXPECT_EQ(dbase_event_archived(id, start + 9, start + 20), 1);
        EXPECT_EQ(dbase_event_archived(id, start + 10, start + 20), 0);
        db_event end;
        // The archive reached 10 seconds. A final length of 10 is covered by it, 54 goes beyond it
        // and waits again, and 5000 is over an hour and doesn't.
        end.post_seconds = each.seconds;
        end.status = EVENT_CLOSED;
        dbase_end_event(kept, start + static_cast<std::uint32_t>(each.begun), end);
        kernel::settle();
        texts found;
        for (const stored_event &stored : dbase_read_events({})) {
            const bool is_done = (stored.event.status & EVENT_ARCHIVED) != 0;
            // The status bit and the archive's time have to agree: a time stands there exactly
            // when the event counts as archived.
            EXPECT_EQ(is_done, stored.event.archive > EVENT_AWAITS_ARCHIVE);
            found.push_back(shown(stored));
        }
        found.erase(found.begin());
        EXPECT_EQ(found, each.expected);
    }
}

TEST_F(Events, TakeLinesOfOthers) {
    const int pipe = posix::open("/tool/spipe/dbase", posix::WRONLY);
    // The comma inside the quotes belongs to the name. The second line stops after its name, and
    // the empty line makes no event.
    const std::string lines =
        "1600000000,3600,3,\"Till, open\",\"drawer 1\",4\r\n5,0,0,\"short\"\r\n\r\n";
    posix::write(pipe, lines.data(), lines.size());
    // These 14 bytes have no line end; closing the pipe completes the line, which becomes the
    // fourth event.
    posix::write(pipe, "7,0,0,\"no end\"", 14);
    posix::close(pipe);
    database_write("the unit's own", 0);
    // In UTF-8 this takes 38 bytes, two for each letter. The cut leaves three letters of the last
    // word, 30 bytes in all.
    database_write("\u0414\u0432\u0435\u0440\u044c \u0441\u043a\u043b\u0430\u0434\u0430 "
                   "\u043e\u0442\u043a\u0440\u044b\u0442\u0430",
                   0);
    ASSERT_TRUE(kernel::settle());
    db_event longer; // than a record holds
    // One byte too long: 31 dashes and a letter of two bytes make 33, and a record holds 32. Half
    // a letter would be no valid text, so the letter goes as a whole.
    longer.name = std::string(31, '-') + "\u0414";
    dbase_add_event(longer);
    const auto events = dbase_read_events({});
    // The reset's event, three lines from the pipe, two from database_write() and the long name.
    ASSERT_EQ(events.size(), 7U);
    EXPECT_EQ(events[4].event.name, "the unit's own");
    EXPECT_TRUE(events[5].event.name.ends_with("\u043e\u0442\u043a")) << "cut within a character";
    EXPECT_EQ(events[6].event.name, std::string(31, '-'));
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

// A partition of its own.
void record_for_a_while(fs_write_control *wc, std::uint32_t from) {
    timer_set_wall_seconds(from);
    for (std::uint32_t i = 0; i < 60; ++i)
        ASSERT_EQ(fs_write_pic(wc, testing_store::make_picture(i, from + i, 1, 1000)), FS_WRITTEN);
    fs_move_to_next_write_partition(wc);
}

// Those that were filed while nothing was recorded go at night, the others with their partition. A
// drive that is away may have the pictures of any of them.
TEST_F(Events, GoWhenTheirPicturesHaveGone) {
    // Older than any recording here, so the first cleaning removes it.
    timer_set_wall_seconds(start - 5000);
    dbase_add_system_event("before everything");
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    ASSERT_NE(wc, nullptr);
    record_for_a_while(wc, start + 100);
    dbase_add_system_event("recorded");
    timer_set_wall_seconds(start + 2000);
    dbase_add_system_event("between");
    timer_set_wall_seconds(start + 3995);
    db_event event;
    event.name = "just before";
    // It begins 5 seconds before the second recording and lasts until start + 4015, so it has
    // pictures and must stay although nothing was being recorded when it was filed.
    event.post_seconds = 20;
    dbase_add_event(event);
    record_for_a_while(wc, start + 4000);
    fs_close_write(wc);

    event.archive = EVENT_AWAITS_ARCHIVE;
    dbase_add_event(event);
    // Only events up to the given time are found: the one that waits was filed at about start +
    // 4000, after the first limit and before the second.
    EXPECT_EQ(dbase_find_archive_events(start + 3000).size(), 0U);
    EXPECT_EQ(dbase_find_archive_events(start + 5000).size(), 1U);
    // Back into the gap between both recordings. The event still has EVENT_AWAITS_ARCHIVE from
    // above, which is all that sets it apart from "between".
    timer_set_wall_seconds(start + 2000);
    event.name = "waits";
    dbase_add_event(event);
    timer_set_wall_seconds(start + 4060);
    dbase_add_system_event("latest");

    // The variable asks for the nightly cleaning, which is done by a task while the time passes.
    const auto clean = [] {
        set_sysvar("dbase_do_cleanup", "1");
        kernel::advance(5000);
    };
    // With the database on another drive cards may take turns, and have the pictures of what waits.
    std::strcpy(eeprom_boot.dbasedrive, "hdd1");
    clean();
    EXPECT_EQ(names(), (texts{"recorded", "just before", "just before", "waits", "latest"}));
    std::strcpy(eeprom_boot.dbasedrive, "hdd0");
    // With the database on the drive of the recordings no other card can have the pictures, so
    // "waits" goes as well.
    clean();
    EXPECT_EQ(names(), (texts{"recorded", "just before", "just before", "latest"}));

    const auto partitions = fs_list_partitions(1, ~0U, 9);
    ASSERT_FALSE(partitions.empty());
    // The partition of "recorded" goes, and the event follows without a cleaning being asked for.
    fs_erase_partition(partitions[0].id, true);
    kernel::advance(5000);
    const texts left{"just before", "just before", "latest"};
    EXPECT_EQ(names(), left);

    // From here on a second place for recordings is known whose drive is away. So the events of
    // the next partition stay when that is erased, even after a cleaning.
    ASSERT_TRUE(fs_add_realm("/hdd7/video", REC_DOMAIN_SECONDARY));
    fs_erase_partition(partitions[1].id, true);
    kernel::advance(5000);
    clean();
    EXPECT_EQ(names(), left);
    timer_set_wall_seconds(start);
}

// Alarms that a power cut ended lasted up to the last picture, after which recording went on in the
// same partition.
TEST_F(Events, AreEndedByTheNextStart) {
    const std::uint32_t begin = start + 20'000;
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    db_event event;
    event.type = EVENT_ZONE_ALARM;
    event.post_seconds = 5;
    event.archive = EVENT_AWAITS_ARCHIVE;
    // Files an event at begin + 10, or `earlier` seconds before that, and returns its id. It has
    // to be stored before the newest id is read. The shared `event` keeps its name, status and
    // time for whatever is added directly afterwards.
    const auto add = [&](const char *name, std::uint32_t status, std::uint32_t earlier = 0) {
        event.name = name;
        event.status = status;
        event.time = begin + 10 - earlier;
        dbase_keep_event(event);
        kernel::settle();
        return dbase_read_events({.newest_first = true}, 1).at(0).id;
    };
    timer_set_wall_seconds(begin);
    add("two starts ago", EVENT_INITIALISED);
    event.name = "of older firmware"; // which ends none
    dbase_add_event(event);
    timer_set_wall_seconds(begin + 30);
    // Marks a start of the unit, which bounds the events before it.
    dbase_add_system_event("System Startup");
    add("ended", EVENT_INITIALISED | EVENT_CLOSED);
    add("cut off", EVENT_INITIALISED);
    const std::uint64_t in_part = add("archived in part", EVENT_INITIALISED);
    // All 5 seconds are archived at this point, from begin + 10 to begin + 15. Only the longer
    // length that it gets at the next start makes it wait again.
    EXPECT_EQ(dbase_event_archived(in_part, begin + 15, begin + 20), 0);
    // Its time is over three years behind the clock, so it is continued by a second event with the
    // right time.
    add("before the clock was set", EVENT_INITIALISED, 100'000'000);
    record_for_a_while(wc, begin);
    // 70 and 80 are the last pictures before the power cut. Those at 4000 and 4010 belong to the
    // new run but follow in the same partition, so the end of the partition can't be taken for the
    // end of the alarms.
    for (const std::uint32_t at : {70, 80, 4000, 4010}) {
        if (at == 4000) {
            kernel::advance(1000); // they are on the drive
            timer_set_wall_seconds(begin + 4000);
            // Whatever was left open before this call counts as interrupted, and "of this run",
            // which is added after it, doesn't.
            dbase_note_start();
            add("of this run", EVENT_INITIALISED);
        }
        fs_write_pic(wc, testing_store::make_picture(at, begin + at, 1, 1000));
    }
    // At the first path there is no database to work on. That call must not count as done, so that
    // the second one still ends the events.
    for (const char *const where : {"/hdd5/away", path}) { // a stick comes late
        the_database().lock()->close();
        the_database().lock()->use(where);
        kernel::advance(5000);
        dbase_end_interrupted();
    }
    kernel::settle();
    texts found;
    for (const stored_event &each : dbase_read_events({}))
        found.push_back(str_printf("%s %u %u", each.event.name.c_str(), each.event.post_seconds,
                                   each.event.archive));
    found.erase(found.begin());
    // "cut off" began at begin + 10 and lasts to the picture at begin + 80, which makes 70. "two
    // starts ago" may only reach the second before the start at begin + 30, which makes 19. The
    // continued event began at begin + 30 and gets 50. What was closed, is of older firmware or
    // belongs to this run keeps its 5.
    EXPECT_EQ(found, (texts{"two starts ago 19 1", "of older firmware 5 1", "System Startup 1 0",
                            "ended 5 1", "cut off 70 1", "archived in part 70 1",
                            "before the clock was set 5 1", "before the clock was set 50 1",
                            "of this run 5 1"}));

    timer_set_wall_seconds(start - 100'000'000); // the battery is empty
    dbase_note_start();
    dbase_end_interrupted();
    kernel::settle();
    // By now "of this run" is of an earlier run and is ended too, up to the picture at begin + 80,
    // although the clock is far behind its time.
    EXPECT_EQ(dbase_read_events({}).back().event.post_seconds, 70U);
    fs_close_write(wc);
    timer_set_wall_seconds(start);
}

// An hour of all cameras would hold up the archives.
TEST_F(Events, OfMoreThanAnHourThatTheNextStartEndsDontWaitForTheirArchiveAgain) {
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    timer_set_wall_seconds(start);
    db_event event;
    event.type = EVENT_ZONE_ALARM;
    event.post_seconds = 5;
    event.archive = EVENT_AWAITS_ARCHIVE;
    event.status = EVENT_INITIALISED;
    event.time = start;
    dbase_keep_event(event);
    kernel::settle();
    const std::uint64_t id = dbase_read_events({.newest_first = true}, 1).at(0).id;
    // The first 5 seconds, all that the event has so far, are archived.
    EXPECT_EQ(dbase_event_archived(id, start + 5, start + 20), 0);
    // One picture every 30 seconds for two hours, so the event is found to have gone on far beyond
    // the hour.
    for (std::uint32_t second = 0; second <= 7200; second += 30)
        fs_write_pic(wc, testing_store::make_picture(second, start + second, 1, 1000));
    timer_set_wall_seconds(start + 7300);
    kernel::advance(1000);
    dbase_note_start();
    dbase_end_interrupted();
    kernel::settle();
    stored_event ended;
    ASSERT_NE(dbase_read_event(id, &ended), 0);
    EXPECT_GT(ended.event.post_seconds, 3600U);
    // The archive's time is still there. Had the event been set to wait again, this would equal
    // EVENT_AWAITS_ARCHIVE.
    EXPECT_GT(ended.event.archive, EVENT_AWAITS_ARCHIVE);
    fs_close_write(wc);
    timer_set_wall_seconds(start);
}

// A power cut may come before the alarm's end.
TEST_F(Events, GoOnByTheTimeThatWasSetMeanwhile) {
    constexpr std::uint32_t step = 100;
    db_event event;
    event.name = "Door";
    event.status = EVENT_INITIALISED;
    const kept_event_ptr door = dbase_keep_event(event);
    const std::uint32_t begin = timer_wall_seconds();
    // Shows each part of the alarm as its begin and length by the clock, and its status: 2 while
    // it is open, 6 once it is closed.
    const auto found = [begin] {
        texts all;
        for (const stored_event &each : dbase_read_events({}))
            if (each.event.name == "Door")
                all.push_back(str_printf("%u+%u %u", each.event.time - begin,
                                         each.event.post_seconds, each.event.status));
        return all;
    };
    kernel::advance(25'000);
    // 25 seconds have really passed, so the clock is 100 ahead of where it would be.
    timer_set_wall_seconds(begin + 25 + step);
    kernel::advance(10'000);
    // This has to be on the drive before the alarm ends. The part by the old clock is closed, and
    // an open one begins at 100, which is the alarm's begin by the new clock.
    EXPECT_EQ(found(), (texts{"0+30 6", "100+0 2"}));
    event.post_seconds = 50;
    event.status = EVENT_INITIALISED | EVENT_CLOSED;
    timer_set_wall_seconds(timer_wall_seconds() - 50); // who began at `begin` sees no step now
    // The end goes to the part that is open, which gets the 50 seconds. The closed one stays as it
    // was, and no third one appears.
    dbase_end_event(door, begin, event);
    kernel::settle();
    EXPECT_EQ(found(), (texts{"0+30 6", "100+50 6"}));
    timer_set_wall_seconds(start);
}

// Recordings around those of an event may be protected, and its own overwritten.
TEST_F(Events, AreListedWithTheirOwnPicturesOnly) {
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    db_event event;
    event.camera = 1;
    event.post_seconds = 10;
    record_for_a_while(wc, start - 50'000); // the clock was put right while it lasted
    event.name = "#";
    // It begins 5 seconds before the first picture and lasts 10, so the second half has pictures.
    event.time = start - 50'005;
    dbase_add_event(event);
    // Four partitions, at start + 10'000, 11'000, 12'000 and 13'000, each with an event 30 seconds
    // after its begin.
    for (std::uint32_t i = 0; i < 4; ++i) {
        record_for_a_while(wc, start + 10'000 + i * 1000);
        event.time = start + 10'030 + i * 1000;
        dbase_add_event(event);
    }
    fs_close_write(wc);
    // Erases the second of the four while those around it remain, so only the third event of all
    // loses its pictures.
    for (const fs_partition_record &each : fs_find_partitions(REC_DOMAIN_PRIMARY, 0, ~0U))
        if (each.entry.start_time == start + 11'000) fs_erase_partition(each.id, true);
    std::string there;
    // Makes one sign of each line: + for an event with pictures, - for one without, and a space
    // for lines that show no event.
    for (const std::string &line :
         str_split(ask_cgi("events.cgi", {{"format", "csv"}, {"cammask", "1"}}), '\n'))
        there += line.find("exists") != line.npos ? '+' : line.find('#') != line.npos ? '-' : ' ';
    EXPECT_EQ(there.substr(there.find_first_not_of(' '), 5), "++-++");
    timer_set_wall_seconds(start);
}

// The numbers of the events that a browser is shown.
std::vector<int> listed(std::vector<std::pair<std::string, std::string>> arguments) {
    arguments.emplace_back("format", "csv");
    std::vector<int> found;
    for (const std::string &line : str_split(ask_cgi("events.cgi", arguments), '\n')) {
        const auto fields = str_split(line, ',');
        if (fields.size() == 13)
            found.push_back(std::stoi(fields[2].substr(fields[2].find('#') + 1)));
    }
    return found;
}

TEST_F(Events, AreListedForBrowsers) {
    // Numbered 1 to 6 in this order, 10 seconds apart from start + 10.
    const struct {
        std::uint32_t camera, type;
        int sub_number;
    } events[] = {{1, EVENT_ZONE_ALARM, 3}, {2, EVENT_VMD, 0},        {0, EVENT_SYSTEM, 0},
                  {3, EVENT_VIDEO, 0},      {1, EVENT_ZONE_ALARM, 4}, {0, EVENT_SECURITY, 0}};
    int number = 0;
    for (const auto &each : events) {
        db_event event;
        event.name = "#" + std::to_string(++number);
        event.camera = each.camera;
        event.type = each.type;
        event.sub_number = each.sub_number;
        timer_set_wall_seconds(start + 10 * static_cast<std::uint32_t>(number));
        dbase_add_event(event);
    }
    const std::string second = std::to_string(start + 20);
    // The range includes its end: 20 seconds from start + 20 reach number 4 at start + 40. A
    // negative length counts backwards, from the newest event or from the given time. Masks are
    // hexadecimal with bit 0 for number 1, so almmask 8 means 4, which is the sub-number of the
    // fifth event.
    const struct {
        std::vector<std::pair<std::string, std::string>> arguments;
        std::vector<int> expected;
    } table[] = {
        {{{"time", second}}, {2, 3, 4, 5, 6}},
        {{{"time", second}, {"range", "20"}}, {2, 3, 4}},
        {{{"time", second}, {"listlength", "2"}}, {2, 3}},
        {{{"listlength", "-2"}}, {5, 6}},
        {{{"listlength", "-2"}, {"time", second}}, {1, 2}},
        {{{"cammask", "1"}}, {1, 5}},
        {{{"cammask", "1"}, {"report_no_cam", "1"}, {"time", second}}, {3, 5, 6}},
        {{{"almmask", "8"}}, {5}},
        {{{"vmdmask", "F"}}, {2}},
        {{{"usermask", "1"}}, {4}},
        {{{"secmask", "1"}}, {6}},
    };
    for (const auto &each : table) {
        SCOPED_TRACE(each.arguments[0].first + "=" + each.arguments[0].second);
        EXPECT_EQ(listed(each.arguments), each.expected);
    }
    EXPECT_NE(ask_cgi("events.cgi", {{"cammask", "80"}}).find("No matching records"),
              std::string::npos);
    timer_set_wall_seconds(start);
}

TEST_F(Events, NamesStayTexts) {
    // Put out unchanged, this would end a string and the script around it in a page, and a field
    // and the line in a CSV list.
    const std::string name = "\");alert(1)</script>,\n1";
    EXPECT_EQ(ask_cgi("eventadd.cgi", {{"event_name", name}, {"start_time", "0"}}).find("</s"),
              std::string::npos);
    const std::string id = std::to_string(dbase_read_events({}).back().id & 0xFFFFFFFF);
    const std::string page = ask_cgi("events.cgi", {{"format", "html"}, {"id", id}});
    // The first and the last find are the same place, so the name has added no end of a script to
    // that of the page.
    EXPECT_EQ(page.find("</script>"), page.rfind("</script>"));
    EXPECT_EQ(page.find("\");"), std::string::npos);
    // The line break in the name must not make a second line.
    EXPECT_EQ(str_split(ask_cgi("events.cgi", {{"format", "csv"}, {"id", id}}), '\n').size(), 1U);

    ask_cgi("eventmod.cgi", {{"event_id", id}, {"event_name", "harmless"}});
    EXPECT_EQ(names().back(), "harmless");
    EXPECT_EQ(ask_cgi("eventmod.cgi", {{"event_id", "999999"}}).find("event id"),
              std::string::npos);
    fs_umount("/HDD0");
    // With no drive to store the event on, the answer is empty.
    EXPECT_EQ(ask_cgi("eventadd.cgi"), "");
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    // The database needs a moment to find its drive again, which the next test relies on.
    kernel::advance(2000);
}

// Files that the unit can't use are kept.
TEST_F(Events, ReplaceWhatIsntADatabase) {
    the_database().lock()->close();
    const std::string foreign = testing_fat::pattern(1 << 17, 3);
    ASSERT_EQ(testing_fat::write_file(path, foreign), 0);
    std::uint64_t id = 0;
    // The call may have to wait while the file is replaced, so it runs in a task of its own and
    // the test lets the time pass.
    create_task(
        "caller",
        [](std::intptr_t, void *result) {
            *static_cast<std::uint64_t *>(result) = dbase_add_system_event("first");
        },
        0, &id, 0, 10);
    kernel::advance(10'000);
    // The caller still gets its event stored, in the new database.
    EXPECT_NE(id, 0U);
    EXPECT_EQ(names(), (texts{"Database Init", "first"}));
    EXPECT_EQ(testing_fat::read_file(std::string(path) + "_OLD"), foreign);

    // Of the older style: a ring whose oldest event is the third one.
    the_database().lock()->close();
    // One record for the header and four for events. The 3 at the start of the header makes record
    // 3 the oldest, so the ring is read as 3, 4, 1, 2.
    std::string older(5 * event_size, '\0');
    bytes::store_le32(older.data(), 3);
    bytes::store_le32(older.data() + 8, 2);
    older.replace(12, 5, "INDEX").replace(44, 8, "INDEX001");
    for (std::size_t i = 1; i < 5; ++i) {
        // The times rise with the record's number and so contradict the ring. The expected order
        // shows that the place in the ring decides.
        bytes::store_le32(&older[i * event_size], start + static_cast<std::uint32_t>(i));
        older.replace(i * event_size + 12, 1, std::to_string(i));
    }
    ASSERT_EQ(testing_fat::write_file(path, older), 0);
    EXPECT_EQ(names(), (texts{"Database Init", "3", "4", "1", "2"}));
    // The name "_OLD" is taken by the foreign file, which must not be overwritten, so this one
    // gets the next name.
    EXPECT_EQ(testing_fat::read_file(std::string(path) + "_OLD2"), older);
}

// Whatever tills and syslog have to tell meanwhile.
TEST_F(Events, OfAlarmsFindRoomBesideOthers) {
    fs_umount("/HDD0");
    // More than has to be kept while the drive is away: only over 2000 of them are expected
    // afterwards.
    constexpr std::size_t lines = 2500;
    db_event event;
    event.type = EVENT_KEYWORD;
    for (std::size_t i = 0; i < lines; ++i) dbase_keep_event(event);
    event.type = EVENT_ZONE_ALARM;
    event.name = "Door";
    // Comes last, when the others have already filled the room that they may take, and must be
    // kept all the same.
    dbase_keep_event(event);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    kernel::advance(11'000);
    // The limit is twice the number of lines, so that a missing event was really dropped and not
    // just left out of the list.
    const auto events = dbase_read_events({}, 2 * lines);
    EXPECT_GT(events.size(), 2000U);
    EXPECT_EQ(events.back().event.name, "Door");
    timer_set_wall_seconds(start);
}

} // namespace
