// The file of events on a real volume: what it holds after a power cut at any moment, with clocks
// that go wrong and sectors that can't be read.
#include "alarms/events/ring.h"

#include "alarms/events/database.h"
#include "fs/api/api.h"
#include "fs/testing/cut_disk.h"
#include "fs/testing/fat_disk.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace {

using progress = event_ring::progress;
using ids = std::vector<std::uint64_t>;

constexpr const char *path = "/hdd0/alarm.dbf";
constexpr std::uint32_t start = 1'700'000'000;

class EventRing : public testing::Test {
  protected:
    EventRing() {
        testing_fat::register_fat();
        log_set_direct_output([](const char *, std::size_t) {});
        timer_init();
        timer_set_wall_seconds(start);
        EXPECT_EQ(fs_format("DC0", "FAT", ""), 0);
        EXPECT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
        EXPECT_EQ(ring_.open(path, 1024), event_ring::opened::yes);
    }
    ~EventRing() override {
        ring_.close();
        fs_umount("/HDD0");
    }

    bool add(std::uint32_t seconds) {
        db_event event;
        event.name =
            "event " + std::to_string(static_cast<std::uint32_t>(ring_.headers().last_id + 1));
        return ring_.add(event, {seconds, 0});
    }
    void add_many(std::uint32_t count, std::uint32_t first_second) {
        for (std::uint32_t i = 0; i < count; ++i) ASSERT_TRUE(add(first_second + i));
    }
    template <typename step> void finish(step one_step) {
        while (one_step() == progress::more) {
        }
    }
    void grow() {
        finish([&] { return ring_.grow(); });
    }
    void expire(const time_window &window) {
        std::uint64_t next = 0;
        std::uint32_t count = 0;
        finish([&] {
            return ring_.expire(
                window, [](const event_record &) { return true; }, &next, &count);
        });
    }

    // Ids of the events that haven't expired, by their low words. Each event tells its own.
    static ids contents(event_ring &ring) {
        ids found;
        for (std::uint32_t place = 0; place < ring.count(); ++place) {
            const auto record = ring.at(place);
            if (!record || record->is_expired) continue;
            const auto number = static_cast<std::uint32_t>(record->id);
            EXPECT_EQ(record->event.name,
                      number == 1 ? "Database Init" : "event " + std::to_string(number));
            found.push_back(number);
        }
        return found;
    }
    ids found_in(const time_window &window) {
        while (!ring_.learn_times()) {
        }
        ids found;
        for (const place_range &range : ring_.find(window))
            for (std::uint32_t place = range.begin; place < range.end; ++place)
                found.push_back(static_cast<std::uint32_t>(ring_.at(place)->id));
        return found;
    }

    testing_fat::cut_disk disk_{2 << 20};
    event_ring ring_;
};

ids numbers(std::uint64_t first, std::uint64_t last) {
    ids all;
    for (; first <= last; ++first) all.push_back(first);
    return all;
}

// Growth with a ring that goes over its end, expiry in the middle, the clean-up, and new events all
// the while: whatever a cut leaves is what was there before or after one of these steps.
TEST_F(EventRing, KeepsEveryEventThroughPowerCuts) {
    add_many(975, start);
    struct moment {
        std::size_t written;
        ids events;
    };
    std::vector<moment> moments{{0, contents(ring_)}};
    disk_.record();
    const auto note = [&] { moments.push_back({disk_.written(), contents(ring_)}); };
    const auto work = [&](auto step) {
        for (progress made = progress::more; made == progress::more;) {
            made = step();
            note();
            ASSERT_TRUE(add(start + 5000));
            note();
        }
    };
    for (int i = 0; i < 20; ++i, note()) ASSERT_TRUE(add(start + 2000));
    ASSERT_TRUE(ring_.headers().is_extending);
    work([&] { return ring_.grow(); });
    std::uint64_t next = 0;
    std::uint32_t count = 0;
    const auto odd = [](const event_record &record) { return record.id % 2 != 0; };
    work([&] { return ring_.expire({start + 300, start + 900}, odd, &next, &count); });
    work([&] { return ring_.clean_up(); });
    EXPECT_EQ(ring_.size(), 2048U);
    EXPECT_EQ(ring_.count(), contents(ring_).size());
    ring_.close();
    fs_umount("/HDD0");
    disk_.rewind();

    std::size_t cuts = 0;
    for (std::size_t written = 0; written < disk_.written() && !HasFailure(); ++written)
        disk_.cut_behind_next([&] {
            if (HasFailure() || ++cuts % 3 != 0) return;
            SCOPED_TRACE("write " + std::to_string(written));
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            event_ring after;
            ASSERT_EQ(after.open(path, 1024), event_ring::opened::yes);
            const ids found = contents(after);
            const auto next_one = std::ranges::upper_bound(moments, written, {}, &moment::written);
            const auto last = next_one == moments.end() ? next_one - 1 : next_one;
            EXPECT_TRUE(found == last->events || found == (next_one - 1)->events);
            if (cuts % 15 == 0) { // and the work goes on
                while (after.grow() == progress::more || after.clean_up() == progress::more) {
                }
                EXPECT_EQ(contents(after), found);
                EXPECT_FALSE(after.headers().has_gap);
            }
            after.close();
            fs_umount("/HDD0");
        });
    EXPECT_GT(cuts, 1000U);
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
}

TEST_F(EventRing, GrowsAsFastAsEventsCome) {
    add_many(3500, start);
    EXPECT_EQ(contents(ring_), numbers(1, 3501));
}

TEST_F(EventRing, ACleanUpLetsTheFileGrowFirst) {
    for (std::uint32_t second = start; !ring_.headers().is_extending; ++second)
        ASSERT_TRUE(add(second));
    expire({start + 5, start + 9});
    finish([&] { return ring_.clean_up(); });
    EXPECT_EQ(ring_.size(), 2048U);
    EXPECT_EQ(ring_.count(), contents(ring_).size());
}

TEST_F(EventRing, TheOldestGoWhenNothingIsFree) {
    add_many(980, start);
    for (std::size_t size = 1 << 20; size >= 512; size /= 2)
        testing_fat::write_file("/hdd0/filler" + std::to_string(size), std::string(size, 'x'));
    add_many(300, start + 1000);
    grow(); // which it can't
    EXPECT_FALSE(ring_.headers().is_extending);
    add_many(300, start + 2000);
    EXPECT_EQ(contents(ring_), numbers(562, 1581));
    EXPECT_EQ(ring_.headers().used, 1020U);
}

// The drive also takes settings and upgrades.
TEST_F(EventRing, YearsOfEventsLeaveRoomForOthers) {
    add_many(14'000, start);
    std::uint64_t free = 0;
    EXPECT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &free), 0);
    EXPECT_GT(free, (2U << 20) / 20);
    EXPECT_GT(ring_.count(), 4000U);
}

// Which always leave an eighth, and yield.
TEST_F(EventRing, LogsThatFillTheDriveLeaveRoomForEvents) {
    add_many(1500, start);
    std::uint64_t free = 0;
    ASSERT_EQ(fs_control("/hdd0", FS_VOL_FREE_BYTES, &free), 0);
    const std::uint64_t left = (2U << 20) / 8 - 16'384;
    ASSERT_GT(free, left);
    ASSERT_EQ(testing_fat::write_file("/hdd0/logs", std::string(free - left, 'x')), 0);
    add_many(800, start);
    EXPECT_EQ(ring_.count(), 2301U);
}

// A flat battery: the clock begins long ago, is set right, and fails again.
TEST_F(EventRing, AClockThatWentBackCostsNoEvent) {
    constexpr std::uint32_t long_ago = 946'684'800;
    add_many(3, start);        // 2 to 4
    add_many(3, long_ago);     // 5 to 7
    add_many(3, start + 10);   // 8 to 10
    add_many(3, long_ago + 1); // 11 to 13
    EXPECT_EQ(contents(ring_).size(), 13U);
    for (int opened = 0; opened < 2; ++opened) {
        EXPECT_EQ(found_in({long_ago + 1, long_ago + 2}), (ids{6, 7, 11, 12}));
        EXPECT_EQ(found_in({start + 1, start + 10}), (ids{3, 4, 8}));
        ring_.close();
        ASSERT_EQ(ring_.open(path, 1024), event_ring::opened::yes);
    }
    while (!ring_.learn_times()) {
    }
    expire({0, start - 1});
    EXPECT_EQ(contents(ring_), (ids{1, 2, 3, 4, 8, 9, 10, 13})); // the newest one stays
    finish([&] { return ring_.clean_up(); });
    EXPECT_EQ(found_in({start + 1, start + 10}), (ids{3, 4, 8}));
}

TEST_F(EventRing, ABadSectorCostsOnlyItsOwnEvents) {
    add_many(40, start);
    ring_.close();
    // The block with the events 9 to 12.
    std::uint64_t sector = 0;
    for (std::uint64_t i = 0; i < disk_.sectors(); ++i)
        if (bytes::as_text({disk_.sector(i) + 32, 7}) == "event 9") sector = i;
    ASSERT_NE(sector, 0U);
    disk_.bad_sector = sector;
    ASSERT_EQ(ring_.open(path, 1024), event_ring::opened::yes);
    ids expected = numbers(1, 41);
    std::erase_if(expected, [](std::uint64_t id) { return id >= 9 && id <= 12; });
    EXPECT_EQ(contents(ring_), expected);
    const std::uint64_t high = ring_.headers().last_id & ~std::uint64_t{0xFFFFFFFF};
    for (const std::uint64_t id : expected)
        EXPECT_EQ(ring_.at(ring_.find(high | id))->id, high | id);
    EXPECT_TRUE(add(start + 100));
}

// A zeroed first sector isn't an empty file.
TEST_F(EventRing, EventsWithoutTheirHeaderArentOverwritten) {
    add_many(3, start);
    ring_.close();
    std::string damaged = testing_fat::read_file(path);
    damaged.replace(0, 512, 512, '\0');
    ASSERT_EQ(testing_fat::write_file(path, damaged), 0);
    EXPECT_EQ(ring_.open(path, 1024), event_ring::opened::damaged);
}

// Whatever a cut leaves, the next opening makes the same of it.
TEST_F(EventRing, AnOlderFileIsConvertedThroughPowerCuts) {
    constexpr std::uint32_t entries = 600;
    std::string older(entries * event_size, '\0');
    bytes::store_le32(older.data(), 1);
    bytes::store_le32(older.data() + 8, entries - 1);
    older.replace(12, 5, "INDEX").replace(44, 8, "INDEX001");
    for (std::uint32_t i = 1; i < entries; ++i) {
        const std::string name = "event " + std::to_string(i + 1);
        bytes::store_le32(&older[i * event_size], start + i);
        older.replace(i * event_size + 12, name.size(), name);
    }
    ring_.close();
    fs_unlink(path);
    ASSERT_EQ(testing_fat::write_file(path, older), 0);
    const auto open_database = [&] {
        event_database database;
        database.use(path);
        event_ring *const ring = database.open();
        ASSERT_NE(ring, nullptr);
        EXPECT_EQ(contents(*ring), numbers(1, entries));
    };
    disk_.record();
    open_database();
    fs_umount("/HDD0");
    disk_.rewind();
    for (std::size_t written = 0; written < disk_.written() && !HasFailure(); ++written) {
        if (written % 7 != 0) {
            disk_.pass_next();
            continue;
        }
        disk_.cut_behind_next([&] {
            if (HasFailure()) return;
            SCOPED_TRACE("write " + std::to_string(written));
            ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
            open_database();
            fs_umount("/HDD0");
        });
    }
    ASSERT_EQ(fs_mount("DC0", "/HDD0", "FAT"), 0);
}

} // namespace
