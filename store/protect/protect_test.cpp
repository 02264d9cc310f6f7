/*
 * Runs the store on a small simulated disk and checks which pictures survive as protections, age
 * limits, write-once runs and wrong clocks act on it. The fixture mounts a new drive for each test
 * and opens a writer for each domain, and the tests record numbered pictures, move the clock and
 * compare what can still be read. The realms are configured once and stay for the whole process,
 * as do the settings and the noted protections. A test therefore has to clear its protections and
 * put back its settings at the end, or the next ones start with them.
 */
#include "store/protect/protect.h"

#include "drives/setup/setup.h"
#include "fs/testing/cut_disk.h"
#include "store/protect/internal.h"
#include "store/realms/settings.h"
#include "store/realms/state.h"
#include "store/services/services.h"
#include "store/testing/recording.h"
#include "store/writer/taken.h"
#include "sysvars/clock/clock.h"
#include "tests/support/clock.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

#include <gtest/gtest.h>

namespace {

using namespace testing_store;

constexpr std::uint32_t hour = 3600;

// The input that was last switched on, or -1 once it's off; the callback set in configure() writes
// it.
int limit_input = -1;

// Two record domains with a realm of their own, on one drive.
class Protect : public testing::Test {
  protected:
    static void configure() {
        std::string config;
        for (const std::string number : {"1", "2"})
            config += "[partition " + number + "]\npath=/hdd0/video" + number +
                      "\nmax_blocks=8\nfile_size=1048576\ndisk_offset=0\nrecord_domain=" + number +
                      "\n";
        ASSERT_EQ(testing_fat::write_file("/hdd0/vidcfg.ini", config), 0);
        check_required_record_domains({1, 2});
        ASSERT_EQ(fs_init_realms("/hdd0/vidcfg.ini", false), 2);
        store_calls.set_zone_input = [](int input, bool on) { limit_input = on ? input : -1; };
    }
    void SetUp() override {
        // Nine hours on, so that the up to eight hours that record_hours() writes lie in the past.
        set_clock(start + 9 * hour);
        ASSERT_TRUE(mount_new_drive());
        // The realms outlive a test, while the drive below them is new each time.
        if (!fs_is_initialised()) configure();
        kernel::settle();
        fs_take_clock(*store_state());
        ASSERT_EQ(fs_domain_partitions(REC_DOMAIN_PRIMARY), 8U);
        ASSERT_EQ(fs_domain_partitions(REC_DOMAIN_SECONDARY), 8U);
        // The place in the array is the number of the domain, which record_hours() relies on.
        for (std::size_t i = 0; i < writers_.size(); ++i)
            writers_[i] = fs_open_write(true, static_cast<rec_domain>(i));
    }
    void TearDown() override {
        for (fs_write_control *each : writers_) fs_close_write(each);
        fs_umount("/HDD0");
    }

    // Picture 0, 1, ... in a partition of its own, one an hour.
    void record_hours(rec_domain domain, int count) {
        fs_write_control *const wc = writers_[static_cast<std::size_t>(domain)];
        for (int number = 0; number < count; ++number) {
            // The time comes from the picture and the clock stays where it is. Picture n therefore
            // has the time of hour n, which the tests use to name partitions by their hours. After
            // the last picture the writer has already moved on to the next partition.
            const auto time = start + static_cast<std::uint32_t>(number) * hour;
            ASSERT_EQ(fs_write_pic(wc, make_picture(static_cast<std::uint32_t>(number), time)),
                      FS_WRITTEN);
            ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
        }
    }

    // Holds the sixteen files of 1 MiB that the two realms need, with some room for the file
    // system.
    testing_fat::cut_disk disk_{20 << 20};
    std::array<fs_write_control *, rec_domains> writers_{};
};

TEST_F(Protect, KeepsRecordDomainsApart) {
    record_hours(REC_DOMAIN_PRIMARY, 2);
    record_hours(REC_DOMAIN_SECONDARY, 4);
    EXPECT_EQ(read_all(REC_DOMAIN_PRIMARY), numbers(0, 1));
    EXPECT_EQ(read_all(REC_DOMAIN_SECONDARY), numbers(0, 3));
    rec_domain domain = REC_DOMAIN_ALL;
    int realm = 0;
    int file = 0;
    // Hour 2 exists in the secondary domain alone, since the primary one ends with hour 1. The
    // search over all domains has to fill in the domain and its realm.
    EXPECT_EQ(fs_find_by_sorted_time_and_camera(1, &domain, start + 2 * hour, &realm, &file,
                                                nullptr, true, true),
              0);
    EXPECT_EQ(domain, REC_DOMAIN_SECONDARY);
    EXPECT_EQ(realm, 1);
    EXPECT_TRUE(fs_failsafe_check());
}

TEST_F(Protect, ProtectsUpToItsLimit) {
    record_hours(REC_DOMAIN_PRIMARY, 5);
    // Hours 1 to 4 are four partitions, but 8 * 25 / 100 = 2 may be protected: 1 and 2 are marked,
    // and 3 and 4 make the result a part.
    EXPECT_EQ(fs_protect(start + hour, start + 4 * hour, fs_protect_for_ever), FS_PROTECT_PART);
    EXPECT_EQ(fs_count_protected(), 2); // a quarter of eight
    EXPECT_EQ(limit_input, 64);
    // Begins after hour 1, which stays protected. One is below the limit of 2 again, so the input
    // goes off.
    EXPECT_EQ(fs_protect(start + 2 * hour, start + 9 * hour, 0), 0);
    EXPECT_EQ(fs_count_protected(), 1);
    EXPECT_EQ(limit_input, -1);

    // What is recorded until then is protected, too, as long as there is room.
    EXPECT_EQ(fs_protect(start + 100 * hour, start + 101 * hour, fs_protect_for_ever),
              FS_PROTECT_NOTHING);
    // The note made above is still waiting, and it's compared by its end alone, so these early
    // hours qualify, too. There is room for one: the first of the three partitions takes it and
    // the others begin unprotected.
    record_hours(REC_DOMAIN_PRIMARY, 3);
    EXPECT_EQ(fs_count_protected(), 2);
    // Removes the note, which would otherwise protect recordings of later tests.
    fs_protect(start + 100 * hour, start + 101 * hour, 0);
}

// Also where a large disk that is only read, or refuses recordings, counts among the partitions.
TEST_F(Protect, LeavesOneToRecordOn) {
    const auto set_up = [](std::uint32_t percent, rec_domain others, bool read_only, int errors) {
        store_set.max_prot_part_percent = percent;
        const store_state store;
        store->realms[1].domain = others;
        store->realms[1].read_only = read_only;
        store->realms[1].errors = errors;
        // The lists are made by domain, so they have to be built anew once the second realm has
        // changed its own.
        store->rebuild_lists();
    };
    record_hours(REC_DOMAIN_PRIMARY, 8);
    // Each case would allow 8: 100 percent of 8 partitions, or 50 percent of 16 when the second
    // realm joins the primary domain. As that realm is read-only or has 3 errors, its partitions
    // don't count as usable, and all three cases come down to 8 - 1 = 7.
    const struct {
        std::uint32_t percent;
        rec_domain others;
        bool read_only;
        int errors;
    } cases[] = {{100, REC_DOMAIN_SECONDARY, false, 0},
                 {50, REC_DOMAIN_PRIMARY, true, 0},
                 {50, REC_DOMAIN_PRIMARY, false, 3}};
    for (const auto &each : cases) {
        set_up(each.percent, each.others, each.read_only, each.errors);
        // Starts each case from nothing protected, or the entries marked in the case before would
        // be found protected already.
        fs_protect(start, start + 9 * hour, 0);
        ASSERT_EQ(fs_protect(start, start + 8 * hour, start + 240 * hour), FS_PROTECT_PART);
        EXPECT_EQ(fs_count_protected(), 7);
    }
    std::uint32_t number = 8;
    // The first time lies within the protection, which lasts until hour 240, the second long after
    // it.
    for (const std::uint32_t now : {start + 9 * hour, start + 900 * hour}) { // weeks without power
        pass_until(now);
        fs_take_clock(*store_state());
        fs_protect(now, now + 10, now + hour);
        ASSERT_TRUE(can_go_on(REC_DOMAIN_PRIMARY, {}));
        kernel::advance(2000);                                // until others are opened
        for (int count = 0; count < 100; ++count, ++number) { // more than one partition takes
            const record picture = make_picture(number, timer_wall_seconds());
            ASSERT_EQ(fs_write_pic(writers_[0], picture), FS_WRITTEN);
            kernel::advance(1000);
        }
        EXPECT_EQ(read_all().back(), static_cast<int>(number) - 1);
    }
    fs_protect(start, start + 901 * hour, 0);
    // Puts the second realm back into its own domain and the limit back to a quarter for the tests
    // that follow.
    set_up(25, REC_DOMAIN_SECONDARY, false, 0);
}

// A unit that only records events was silent for an hour. Another event begins, and is over, while
// the first goes on.
TEST_F(Protect, AnEventUpToItsEnd) {
    constexpr std::uint32_t year_2040 = 2'210'000'000; // behind "for ever"
    for (const std::uint32_t now : {start, year_2040}) {
        SCOPED_TRACE(now);
        pass_until(now);
        fs_write_control *const wc = writers_[0];
        const auto record = [&](std::uint32_t time) {
            pass_until(time);
            ASSERT_EQ(fs_write_pic(wc, make_picture(0, time)), FS_WRITTEN);
        };
        // Asks for the partition that is being written at the moment, so the answer changes with
        // each move to the next.
        const auto protected_until = [&] {
            vid_index_entry entry;
            fs_get_partition(fs_write_partition(wc), &entry);
            return entry.expiry_time;
        };
        record(now);
        pass_until(now + hour);
        // The single picture is an hour older than the event. Its partition is protected
        // nevertheless, because it's open, already holds a record, and the event's end is ahead.
        EXPECT_EQ(fs_protect(now + hour, now + 2 * hour, fs_protect_for_ever), FS_PROTECTED);
        // Ends earlier and asks for less than the first event, so it must not shorten what that
        // has got.
        EXPECT_EQ(fs_protect(now + hour, now + hour + 10, now + 9 * hour), FS_PROTECTED);
        record(now + hour + 5);
        EXPECT_EQ(protected_until(), VID_PROTECTED_FOR_EVER);
        ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
        // This partition began after the short event and within the long one, so its expiry comes
        // from the note of the long one.
        record(now + hour + 60);
        EXPECT_EQ(protected_until(), VID_PROTECTED_FOR_EVER);
        ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
        // One second after the end the note no longer applies.
        record(now + 2 * hour + 1);
        EXPECT_EQ(protected_until(), VID_UNPROTECTED);
        fs_protect(now, now + 3 * hour, 0);
    }
}

// An event's end isn't known when it begins. It asks again, and leaves the others what they asked
// for.
TEST_F(Protect, UpToTheLastEndOfSeveralEvents) {
    struct event {
        std::uint32_t number, end, expiry;
    };
    // The fixed seed gives the same sequence in each run, so the round printed on failure can be
    // found again.
    std::minstd_rand random(1);
    const auto below = [&](std::uint32_t limit) {
        return static_cast<std::uint32_t>(random()) % limit;
    };
    pass_until(start);
    std::array<event, 4> events{};
    for (int round = 0; round < 200; ++round) {
        // The number starts at 0 and is filled in by the first call. Later calls of the same event
        // replace its note, even when the new end or expiry is earlier than the old.
        event &one = events.at(below(4));
        one.end = start + below(100);
        one.expiry = start + 1000 + below(100);
        fs_protect(start, one.end, one.expiry, &one.number);
        const std::uint32_t time = start + below(100);
        // The plain model to compare with: the latest expiry of the events that haven't ended by
        // then. An event that has never asked has the end 0 and drops out, and 0 also stands for
        // unprotected.
        std::uint32_t expected = 0;
        for (const event &each : events)
            if (each.end >= time) expected = std::max(expected, each.expiry);
        // Each protected answer takes up a place. Without this the limit would be reached after a
        // few rounds, and the function would answer unprotected whatever the events want.
        store_set.protected_now = 0;
        ASSERT_EQ(fs_expiry_of_new(*store_state(), REC_DOMAIN_PRIMARY, time), expected) << round;
    }
    fs_protect(start, start + hour, 0);
}

TEST_F(Protect, AnEventThatOutlastsWhatAnOperatorClears) {
    pass_until(start);
    fs_write_control *const wc = writers_[0];
    ASSERT_EQ(fs_write_pic(wc, make_picture(0, start)), FS_WRITTEN);
    EXPECT_EQ(fs_protect(start, start + 2 * hour, fs_protect_for_ever), FS_PROTECTED);
    // Clears the recorded partition, which lies wholly inside, but not the note, whose end is an
    // hour later. The picture written after that hour is therefore protected again.
    fs_protect(start, start + hour, 0);
    EXPECT_EQ(fs_count_protected(), 0);
    pass_until(start + hour + 1);
    ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
    ASSERT_EQ(fs_write_pic(wc, make_picture(1, start + hour + 1)), FS_WRITTEN);
    EXPECT_EQ(fs_count_protected(), 1);
    fs_protect(start, start + 3 * hour, 0);
}

// Somebody mistypes the year while an event begins, and sets it right.
TEST_F(Protect, NothingForYearsWhenTheClockWasAhead) {
    constexpr std::uint32_t years = 3650 * 24 * hour;
    set_clock(start + years);
    EXPECT_EQ(fs_protect(start + years, start + years + 10, start + years + hour),
              FS_PROTECT_NOTHING);
    set_clock(start);
    // Two minutes are more than the 10 s of the event and the 60 s allowed for records on their
    // way. By the clock alone, the note would hold for ten more years.
    kernel::advance(2 * 60'000);
    ASSERT_EQ(fs_write_pic(writers_[0], make_picture(0, start + 120)), FS_WRITTEN);
    EXPECT_EQ(fs_count_protected(), 0);
}

// What it protected meanwhile is overwritten a day later, not in ten years: or nothing more could
// be protected until then.
TEST_F(Protect, EndsAsLateAsItShouldWhenTheClockWasAhead) {
    record_hours(REC_DOMAIN_PRIMARY, 3);
    constexpr std::uint32_t years = 3650 * 24 * hour;
    constexpr std::uint32_t day = 24 * hour;
    const std::uint32_t now = timer_wall_seconds();
    // Nothing is recorded in that time yet, so only a note is left, good for another 90 s of
    // uptime.
    EXPECT_EQ(fs_protect(now, now + 30, now + 2 * day), FS_PROTECT_NOTHING); // yet
    set_clock(now + years);
    fs_write_control *const wc = writers_[0];
    // Has the right time although the clock is already wrong. Its partition gets its expiry from
    // the note above.
    ASSERT_EQ(fs_write_pic(wc, make_picture(3, now)), FS_WRITTEN); // it was on its way
    const fs_partition_id before = fs_write_partition(wc);
    ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
    ASSERT_EQ(fs_write_pic(wc, make_picture(4, now + years)), FS_WRITTEN);
    EXPECT_EQ(fs_protect(now + years, now + years + 20, now + years + 3 * day), FS_PROTECTED);
    const fs_partition_id ahead = fs_write_partition(wc);
    set_clock(now);
    kernel::advance(1000);
    vid_index_entry entry;
    // Counting judges the time first, and that moves the expiry of what was protected under the
    // wrong clock.
    fs_count_protected();
    ASSERT_TRUE(fs_get_partition(ahead, &entry));
    // The ten years are taken off again, so three days remain. The partition below got its expiry
    // in the right time and must not be moved along with it.
    EXPECT_EQ(entry.expiry_time, now + 3 * day);
    ASSERT_TRUE(fs_get_partition(before, &entry));
    EXPECT_EQ(entry.expiry_time, now + 2 * day);
    fs_protect(0, now + years + day, 0);
}

// Somebody mistypes the time, and sets it right. Nearly all partitions were protected once for some
// seconds; two alarms have to stay for two days, one of them from while the clock was wrong.
class MistypedDate : public Protect, public testing::WithParamInterface<int> {
  protected:
    // What happens to unit and card as the clock is set.
    enum class besides { nothing, restart, card_is_out, card_is_pulled };

    void SetUp() override {
        Protect::SetUp();
        // Allows 4 of 8: the two alarms that have to stay, and the short ones that go_round()
        // makes. With a quarter, the two alone would use up the limit.
        store_set.max_prot_part_percent = 50;
    }
    void TearDown() override {
        store_set.max_prot_part_percent = 25;
        Protect::TearDown();
    }
    // In a partition of its own; returns which.
    fs_partition_id record_alarm(std::uint32_t protection) {
        const std::uint32_t now = timer_wall_seconds();
        EXPECT_EQ(fs_write_pic(writers_[0], make_picture(next_++, now)), FS_WRITTEN);
        // An event that ends at once leaves no note behind, so the next partition doesn't inherit
        // its protection.
        EXPECT_EQ(fs_protect(now, now, now + protection), FS_PROTECTED);
        const fs_partition_id own = fs_write_partition(writers_[0]);
        EXPECT_EQ(fs_move_to_next_write_partition(writers_[0]), 0);
        // Longer than the 10 s protection in go_round(), which is over before the next alarm
        // comes.
        kernel::advance(20'000);
        return own;
    }
    // Recording goes through all others.
    void go_round(std::vector<fs_partition_id> kept) {
        // Twelve are more than a whole round of eight partitions. One that has lost its protection
        // would be written again and show up here.
        for (int i = 0; i < 12; ++i) {
            const fs_partition_id own = record_alarm(10);
            EXPECT_EQ(std::ranges::count(kept, own), 0);
        }
        const std::vector<int> found = read_all();
        // Checks the other direction: nothing else may stay protected. Besides the partition to be
        // written next there are 7, so with two kept the last 5 pictures must all be there.
        for (std::uint32_t back = 1; back <= 7 - kept.size(); ++back)
            EXPECT_EQ(std::ranges::count(found, static_cast<int>(next_ - back)), 1) << back;
    }
    void pull_card() {
        fs_close_write(writers_[0]);
        fs_umount("/HDD0");
    }
    void bring_card_back() {
        ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        kernel::settle();
        writers_[0] = fs_open_write(true, REC_DOMAIN_PRIMARY);
    }
    void set_clock_by(std::uint32_t step, besides what) {
        if (what == besides::card_is_out) pull_card();
        // A negative step arrives as a large unsigned number, and the addition wraps round to the
        // earlier time.
        set_clock(timer_wall_seconds() + step);
        if (what == besides::card_is_pulled) { // before the lines tell it
            // From here on the disk takes no writes, so the expiry times corrected in memory don't
            // get to the card. Back in the unit, it still has the old ones.
            disk_.writes_left = 0;
            fs_count_protected();
        }
        kernel::advance(2000);
        if (what == besides::nothing) return;
        if (what != besides::card_is_out) pull_card();
        disk_.writes_left = -1;
        if (what == besides::restart) {
            // A unit that starts knows nothing of the cards that were taken out before.
            store_state()->away.clear();
            fs_take_clock(*store_state());
        }
        bring_card_back();
    }
    std::uint32_t next_ = 0;
};
TEST_P(MistypedDate, EndsNoProtectionAndBringsNoneBack) {
    constexpr std::uint32_t two_days = 48 * hour;
    const auto step = static_cast<std::uint32_t>(GetParam());
    using enum besides;
    // The first of each pair goes with the wrong setting, the second with putting it right, so a
    // card may miss either change of the clock or both.
    for (const auto &[mistyped, put_right] :
         {std::pair(nothing, nothing), std::pair(restart, restart), std::pair(nothing, card_is_out),
          std::pair(card_is_out, card_is_pulled)}) {
        SCOPED_TRACE(testing::Message() << int(mistyped) << ", " << int(put_right));
        // Passes only if nothing of the round before is still protected.
        go_round({});
        const fs_partition_id before = record_alarm(two_days);
        const std::uint32_t begun = timer_wall_seconds();
        const std::int64_t begun_at = kernel::now_ms();

        set_clock_by(step, mistyped);
        const fs_partition_id meanwhile = record_alarm(two_days);
        go_round({before, meanwhile});
        set_clock_by(-step, put_right);
        go_round({before, meanwhile});

        // Taken from the uptime, which the wrong clock doesn't touch, so it tells how late it
        // really is.
        const auto passed = static_cast<std::uint32_t>((kernel::now_ms() - begun_at) / 1000);
        EXPECT_NEAR(timer_wall_seconds(), begun + passed, 5);
        for (const fs_partition_id each : {before, meanwhile}) {
            vid_index_entry entry;
            ASSERT_TRUE(fs_get_partition(each, &entry));
            // Both have to end two days after they were recorded in real time, whichever clock was
            // in force. The margin covers the seconds that the steps in between take.
            EXPECT_NEAR(entry.expiry_time, begun + two_days, 120);
        }
        // An hour after both have ended, recording must get through all partitions again.
        pass_until(begun + two_days + hour);
        go_round({});
    }
}
// Seconds in both directions: less than a minute, an hour, a day and a year.
INSTANTIATE_TEST_SUITE_P(By, MistypedDate,
                         testing::Values(-365 * 86'400, -86'400, -3600, -55, 55, 3600, 86'400,
                                         365 * 86'400));

// It was in another unit meanwhile, where somebody protected it for longer.
TEST_F(Protect, IsWhatAnotherUnitHasMadeOfIt) {
    record_hours(REC_DOMAIN_PRIMARY, 2);
    const std::uint32_t until = start + 48 * hour;
    EXPECT_EQ(fs_protect(start, start + hour, until), FS_PROTECTED);
    fs_close_write(writers_[0]);
    fs_umount("/HDD0");
    // Under another name the card is changed through its control file alone, as a different unit
    // would do it.
    ASSERT_EQ(fs_mount("DC0", "/HDD1", "FAT"), 0);
    control_contents lines;
    ASSERT_EQ(control_read("/hdd1/video1", &lines), 0);
    lines.entries[1].expiry_time = until + hour;
    ASSERT_EQ(control_build("/hdd1/video1", lines.header, lines.entries), 0);
    fs_umount("/HDD1");
    set_clock(timer_wall_seconds() + 2 * hour);
    fs_count_protected();
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
    kernel::settle();
    writers_[0] = fs_open_write(true, REC_DOMAIN_PRIMARY);
    std::array<vid_index_entry, 2> entries;
    for (int file : {0, 1})
        ASSERT_TRUE(fs_get_partition({0, file}, &entries.at(static_cast<std::size_t>(file))));
    // This entry came back as it left, so it follows the clock, which was set two hours ahead
    // meanwhile. The other one was changed elsewhere, and its expiry is taken as it stands.
    EXPECT_NEAR(entries[0].expiry_time, until + 2 * hour, 2);
    EXPECT_EQ(entries[1].expiry_time, until + hour);
    fs_protect(0, start + 9 * hour, 0);
}

// What was protected before some starts of the unit, and during the last one, whose clock is wrong
// now and then.
TEST_F(Protect, LastsItsTimeWhateverTheClockTells) {
    constexpr int night = 14, day = 24, week = 7 * day, month = 30 * day, year = 365 * day;
    // The order matters: whatever comes after time_server counts as a start of the unit.
    enum by { setting, time_server, start_at, last_recording, year_2022 }; // has set the clock
    struct event {
        by clock;
        int off = 0;   // hours that the unit was
        int ahead = 0; // hours that the clock is then
        int unset = 0; // hours for which it stays so
    };
    struct {
        const char *what;
        std::vector<event> events;
        // For the first alarm of the story; below 0 it ends early. The last alarm made at a start
        // has to be on time in each story.
        int late = 0; // hours that protection ends late
        bool only_alarms = false;
    } const stories[] = {
        {"a computer a year ahead, started twice, with no alarm",
         {{start_at, night, year}, {start_at, 1, year}, {setting}},
         0,
         true},
        {"and with some", {{start_at, night, year}, {start_at, 1, year}, {setting}}},
        {"an empty battery",
         {{last_recording, night}, {setting}, {last_recording, night}, {setting}}},
        {"a clock that stood still",
         {{start_at, night, -night}, {setting}, {start_at, 3 * day, -3 * day}, {setting}}},
        {"an empty battery, a year mistyped",
         {{last_recording, night}, {setting, 0, -year}, {setting}}},
        {"a computer that begins in 2022",
         {{year_2022, night},
          {setting},
          {year_2022, night},
          {setting},
          {year_2022, night},
          {setting}}},
        {"a year mistyped there",
         {{year_2022, night}, {setting, 0, -year}, {setting, 0, year}, {setting}}},
        {"and seen the next morning",
         {{year_2022, night}, {setting, 0, -year}, {year_2022, night}, {setting}},
         2 * night},
        {"or one ahead",
         {{year_2022, night}, {setting, 0, year}, {year_2022, night}, {setting}},
         2 * night},
        {"a day there on which nobody sets it",
         {{year_2022, night, 0, 10}, {year_2022, night}, {setting}}},
        {"two starts there", {{year_2022, night}, {year_2022}, {time_server}}},
        {"ten days without power there", {{year_2022, 10 * day}, {time_server}}},
        {"and a year mistyped", {{year_2022, 10 * day}, {setting, 0, year}, {setting}}},
        {"a year mistyped, then an empty battery",
         {{setting, 0, -year}, {last_recording, night}, {setting}},
         night},
        {"a year mistyped, then a restart",
         {{start_at, night}, {setting, 0, year}, {start_at, 0, year}, {setting}}},
        {"three days mistyped, then a restart",
         {{setting, 0, -3 * day}, {start_at, 0, -3 * day}, {setting}},
         -3 * day},
        {"a computer a year ahead", {{start_at, night, year}, {setting}}},
        {"set a month wrong", {{start_at, night, year}, {setting, 0, month}, {setting}}},
        {"and restarted",
         {{start_at, night, year}, {setting, 0, month}, {start_at, 0, month}, {setting}},
         night},
        {"weeks without power, an hour behind", {{start_at, 3 * week, -1}, {setting}}},
        {"weeks without power, a time server a year ahead",
         {{start_at, 3 * week}, {time_server, 0, year}, {time_server}}},
        {"a time server an hour ahead across a restart",
         {{time_server, 0, 1}, {start_at, 1, 1}, {time_server}},
         1},
        {"weekends and an empty battery, with no alarm for weeks",
         {{start_at, 10 * day},
          {last_recording, 3 * day},
          {time_server},
          {last_recording, 3 * day},
          {setting}},
         0,
         true},
        {"a year mistyped, and no alarm before it's put right",
         {{setting, 0, -year}, {start_at, night, -year}, {setting}},
         0,
         true},
    };
    test_clock::install();
    constexpr std::uint32_t lasts = month * hour;
    store_set.max_prot_part_percent = 50;
    // Runs on by what each event says, independent of the unit's clock, so it can serve as the
    // measure for both.
    std::uint32_t now = start; // as it really is
    std::uint32_t number = 0;
    const auto record = [&](bool is_alarm) {
        const std::uint32_t time = timer_wall_seconds();
        EXPECT_EQ(fs_write_pic(writers_[0], make_picture(number++, time)), FS_WRITTEN);
        if (is_alarm) {
            EXPECT_EQ(fs_protect(time, time, time + lasts), FS_PROTECTED);
        }
        const fs_partition_id own = fs_write_partition(writers_[0]);
        EXPECT_EQ(fs_move_to_next_write_partition(writers_[0]), 0);
        return own;
    };
    const auto restart = [](store_data &store, std::uint32_t time) {
        test_clock::seconds = time;
        clock_start();
        test_clock::seconds = 0; // nor is it looked at again
        fs_take_clock(store);
        for (const tlist_entry &each : store.list(REC_DOMAIN_PRIMARY)) {
            fs_partition &partition = *store.find(each.id);
            partition.found_expiry = partition.entry.expiry_time;
        }
    };
    const auto hours_late = [](fs_partition_id partition, std::uint32_t alarm) {
        // Signed and wide before the subtraction, so that ending early comes out negative.
        // Rounding to hours swallows the seconds that the test itself takes.
        vid_index_entry entry;
        fs_get_partition(partition, &entry);
        return std::lround((std::int64_t{entry.expiry_time} - alarm - lasts) / double{hour});
    };
    for (const auto &story : stories) {
        SCOPED_TRACE(story.what);
        pass_until(now);
        const std::uint32_t begin = now;
        const fs_partition_id first = record(true);
        std::pair last{first, now};
        for (const event &each : story.events) {
            const bool is_start = each.clock > time_server;
            const std::uint32_t stopped = timer_wall_seconds();
            now += static_cast<std::uint32_t>(each.off) * hour;
            // Hours behind wrap as unsigned and come out right in the sum. Off for 14 hours and 14
            // behind gives the time at which the unit stopped: a clock that stood still.
            const auto ahead = static_cast<std::uint32_t>(each.ahead) * hour;
            {
                const store_state store; // it may look at the clock at any time
                // An empty battery goes on from the last time known. The fixed date moves on by an
                // hour with each picture, so that later starts don't repeat a time.
                const std::uint32_t time = each.clock == last_recording ? stopped
                                           : each.clock == year_2022 ? 1'650'000'000 + number * hour
                                                                     : now + ahead;
                if (is_start)
                    restart(*store, time);
                else
                    clock_set(time, each.clock == time_server);
                set_clock(timer_wall_seconds());
            }
            fs_count_protected();
            if (each.clock == start_at) kernel::advance(61'000); // the battery memory gets to know
            // These stories record nothing after the first alarm, so the expiry has to come out
            // right without the times of new recordings.
            if (story.only_alarms) continue;
            const fs_partition_id own = record(is_start);
            // Alarms come right after a start, while the clock may still be wrong, and the last of
            // them is checked at the end.
            if (is_start) last = {own, now};
            kernel::advance(each.unset * 3'600'000);
            now += static_cast<std::uint32_t>(each.unset) * hour;
        }
        EXPECT_EQ(hours_late(first, begin), story.late);
        if (last.first != first) {
            EXPECT_EQ(hours_late(last.first, last.second), 0);
        }
        // The whole range of times, since a story may leave entries far ahead or behind.
        fs_protect(0, ~std::uint32_t{0}, 0);
        now += day * hour;
        clock_set(now); // no source does any more
    }
    // Leaves no trace of these starts to the tests that follow.
    boot_flag_set(BOOT_FLAG_LAST_ON_IS_KNOWN, false);
    clock_start();
    store_set.max_prot_part_percent = 25;
}

// A site that was closed for weeks: what is over is kept for a day, since the clock may be wrong,
// but takes no room from new alarms.
TEST_F(Protect, NewAlarmsAfterWeeksWithoutPower) {
    record_hours(REC_DOMAIN_PRIMARY, 4);
    EXPECT_EQ(fs_protect(start, start + hour, start + 10 * 24 * hour), FS_PROTECTED);
    pass_until(start + 35 * 24 * hour);
    fs_take_clock(*store_state());
    // What is over no longer counts, so both places of the limit are free for the alarms of
    // pictures 4 and 5.
    EXPECT_EQ(fs_count_protected(), 0);
    std::uint32_t number = 4;
    for (; number < 20; ++number) {
        const std::uint32_t now = timer_wall_seconds();
        ASSERT_EQ(fs_write_pic(writers_[0], make_picture(number, now)), FS_WRITTEN);
        if (number < 6) {
            EXPECT_EQ(fs_protect(now, now, now + 24 * hour), FS_PROTECTED);
        }
        ASSERT_EQ(fs_move_to_next_write_partition(writers_[0]), 0);
        kernel::advance(1000);
    }
    // Two protected and two doubtful make 4, just the half of 8 up to which doubtful ones are
    // kept. The other four partitions went round and hold the last four pictures.
    EXPECT_EQ(read_all(), (std::vector<int>{0, 1, 4, 5, 16, 17, 18, 19}));
    // Makes the leap look 25 hours old without moving the clock, so the day of doubt is over while
    // the new alarms still have most of theirs left.
    store_state()->leap.uptime -= 25 * hour;
    for (; number < 30; ++number) {
        ASSERT_EQ(fs_write_pic(writers_[0], make_picture(number, timer_wall_seconds())),
                  FS_WRITTEN);
        ASSERT_EQ(fs_move_to_next_write_partition(writers_[0]), 0);
        kernel::advance(1000);
    }
    EXPECT_EQ(read_all(), (std::vector<int>{4, 5, 24, 25, 26, 27, 28, 29}));
    fs_protect(0, timer_wall_seconds(), 0);
}

// The next partition is open and still holds what was recorded there long ago.
TEST_F(Protect, NothingOldForAnEventThatBegins) {
    // Fills all eight, so the partition opened next is the one with picture 0.
    record_hours(REC_DOMAIN_PRIMARY, 8);
    pass_until(start + 9 * hour);
    EXPECT_EQ(fs_protect(start + 9 * hour, start + 10 * hour, fs_protect_for_ever),
              FS_PROTECT_NOTHING);
    EXPECT_EQ(fs_count_protected(), 0);
    // With its first record the partition belongs to the event, whose note gives it the expiry.
    ASSERT_EQ(fs_write_pic(writers_[0], make_picture(8, start + 9 * hour)), FS_WRITTEN);
    EXPECT_EQ(fs_count_protected(), 1);
    EXPECT_EQ(read_all(), numbers(1, 7));
    fs_protect(start, start + 10 * hour, 0);
}

TEST_F(Protect, ErasesWhatIsTooOld) {
    record_hours(REC_DOMAIN_PRIMARY, 6);
    EXPECT_EQ(fs_protect(start, start, fs_protect_for_ever), 0);
    // At hour 9 the limit lies at 3:30, so pictures 1 to 3 go. Picture 0 is older but protected.
    store_set.unprotected_video_age = 5 * hour + hour / 2;
    kernel::advance(121'000);
    EXPECT_EQ(read_all(), (std::vector<int>{0, 4, 5}));
    store_set.unprotected_video_age = 0;
    // In days, and protection doesn't help against it. Shortly after hour 28 everything before
    // hour 4 is too old, and picture 4 has just passed that, so 5 alone is left.
    store_set.max_video_age = 1;
    pass_until(start + 28 * hour + 60);
    kernel::advance(121'000);
    EXPECT_EQ(read_all(), (std::vector<int>{5}));
    store_set.max_video_age = 0;
}

// Somebody mistypes the day or the year, and sets it right the next morning.
TEST_F(Protect, KeepsItsVideoWhenTheClockJumpsAhead) {
    record_hours(REC_DOMAIN_PRIMARY, 6);
    EXPECT_EQ(fs_protect(start, start, start + 48 * hour), 0);
    store_set.max_video_age = 2;
    // All six are now older than two days by the clock, but after such a leap nothing may be
    // erased yet.
    set_clock(start + 72 * hour);
    kernel::advance(121'000);
    EXPECT_EQ(read_all(), numbers(0, 5));
    store_set.max_video_age = 30;
    constexpr std::uint32_t years = 3650 * 24 * hour;
    set_clock(start + years);
    kernel::advance(121'000);
    EXPECT_EQ(read_all(), numbers(0, 5));
    EXPECT_EQ(fs_count_protected(), 1);
    // Once the leap is more than a day old the clock is believed, and the limit takes everything,
    // the protected picture included.
    store_state()->leap.uptime -= 25 * hour; // a day later it's still the same
    kernel::advance(121'000);
    EXPECT_EQ(read_all(), (std::vector<int>{}));
    set_clock(start);
    store_set.max_video_age = 0;
}

// Few events fill a partition in weeks: those of today don't go with the first.
TEST_F(Protect, ErasesNothingFreshWithTheOld) {
    store_set.unprotected_video_age = 20 * hour;
    fs_write_control *const wc = writers_[0];
    for (std::uint32_t number = 0; number < 24; ++number) {
        set_clock(start + number * hour);
        ASSERT_EQ(fs_write_pic(wc, make_picture(number, start + number * hour)), FS_WRITTEN);
    }
    ASSERT_EQ(fs_move_to_next_write_partition(wc), 0);
    kernel::advance(121'000);
    const std::vector<int> found = read_all();
    ASSERT_FALSE(found.empty());
    // At hour 23 the limit lies at hour 3. A partition goes as a whole, so pictures a little
    // younger may go with it, but none after hour 6 may be the first left.
    EXPECT_LE(found.front(), 6);
    EXPECT_EQ(found.back(), 23);
    store_set.unprotected_video_age = 0;
}

// GPS has set a clock that was lost, and an alarm brings its pictures from before that.
TEST_F(Protect, LosesNothingToPicturesFromBeforeTheClockWasSet) {
    record_hours(REC_DOMAIN_PRIMARY, 4);
    store_set.max_video_age = 30;
    const std::uint32_t now = start + 3650 * 24 * hour;
    set_clock(now);
    // By the new clock these are ten years old as they arrive, far beyond the 30 days, and none of
    // them or of the earlier ones may be erased for it.
    for (std::uint32_t number = 4; number < 14; ++number)
        ASSERT_EQ(fs_write_pic(writers_[0], make_picture(number, start + 5 * hour + number)),
                  FS_WRITTEN);
    ASSERT_EQ(fs_write_pic(writers_[0], make_picture(14, now)), FS_WRITTEN);
    ASSERT_EQ(fs_move_to_next_write_partition(writers_[0]), 0);
    EXPECT_EQ(read_all(), numbers(0, 14));
    store_set.max_video_age = 0;
}

TEST_F(Protect, CountsWhatAWriteOnceRunHasLeft) {
    EXPECT_EQ(fs_write_once_files_to_go(-1), -999);
    record_hours(REC_DOMAIN_PRIMARY, 5);
    // Hours 2, 3 and 4 lie in the run and take up three of the eight partitions, so five are left,
    // even if more are said to have begun.
    for (const int begun : {3, 4, fs_all_begun}) { // some of them may be gone
        fs_set_write_once(start + 2 * hour, begun);
        EXPECT_EQ(fs_write_once_files_to_go(-1), 5) << begun;
    }
    // Counting stops at the limit given, though five are left.
    EXPECT_EQ(fs_write_once_files_to_go(2), 2);
    fs_set_write_once(0, -1);
}

// The clock was set back by two hours in between, and has long passed that time again.
TEST_F(Protect, KeepsAWriteOnceRunAmongOthersOfItsTime) {
    record_hours(REC_DOMAIN_PRIMARY, 5);
    fs_set_write_once(start + 4 * hour + hour / 2, 0);
    std::uint32_t number = 5;
    // In half hours: the run begins at 4:30, and the third picture falls back to 2:30, before its
    // start. It belongs to the run all the same, since it's recorded during it.
    for (const std::uint32_t half_hours : {9, 10, 5, 7, 9, 11, 13, 15, 17, 19}) {
        // Ends the loop after eight of the ten times, when each partition holds a picture of the
        // run. Another one would have to overwrite it.
        if (fs_write_once_files_to_go(-1) == 0) break;
        const std::uint32_t time = start + half_hours * hour / 2;
        set_clock(time);
        ASSERT_EQ(fs_write_pic(writers_[0], make_picture(number++, time)), FS_WRITTEN);
        ASSERT_EQ(fs_move_to_next_write_partition(writers_[0]), 0);
    }
    std::vector<int> found = read_all();
    // Reading goes by time, which isn't the order of recording after the clock was set back.
    std::ranges::sort(found);
    EXPECT_EQ(found, numbers(5, 12));
    fs_set_write_once(0, -1);
}

// A card from elsewhere can be read here, and was recorded at the same time.
TEST_F(Protect, KeepsAWriteOnceRunBesideAReadOnlyRealm) {
    record_hours(REC_DOMAIN_SECONDARY, 6);
    record_hours(REC_DOMAIN_PRIMARY, 5);
    const auto set_up = [](rec_domain domain, bool read_only) {
        const store_state store;
        store->realms[1].domain = domain;
        store->realms[1].read_only = read_only;
        store->rebuild_lists();
    };
    set_up(REC_DOMAIN_PRIMARY, true);
    fs_set_write_once(start + 2 * hour, 3);
    // The read-only partitions with the same hours count neither as begun nor as room: 8 - 3 = 5,
    // as without that realm.
    EXPECT_EQ(fs_write_once_files_to_go(-1), 5);
    fs_set_write_once(0, -1);
    set_up(REC_DOMAIN_SECONDARY, false);
}

} // namespace
