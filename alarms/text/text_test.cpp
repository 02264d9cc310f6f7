/*
 * Checks captured text from the comparison of numbers up to the page that lists lines. The long
 * test drives a real store on a small disk image and plays the part of the capturing code through
 * the store's callbacks. It makes further caches on the same files to see what a restart would
 * find at that moment. The caches of the domains are shared by the whole process, so the page
 * tests use the secondary one and times far from those of the store test.
 */
#include "alarms/text/text.h"

#include "alarms/text/internal.h"
#include "fs/testing/cut_disk.h"
#include "runtime/bytes/bytes.h"
#include "store/services/services.h"
#include "store/testing/recording.h"
#include "tests/support/cgi.h"

#include <gtest/gtest.h>

namespace {

using namespace testing_store;
using text_capture::cache_of;

// The number is the first one behind the word, so the 3 before TEA doesn't count. A comma or point
// can group or divide: 1,234.50 is above 1234, while 1,50 is one and a half. No-break spaces and
// apostrophes group digits, but a plain space ends the number: "1 330ML" is 1 and "2 125,00" is 2.
// Without a number only TEXT_ANY holds.
TEST(CapturedText, NumbersBehindAWordAreCompared) {
    const struct {
        const char *line, *word;
        std::uint32_t comparison;
        double value;
        bool matches;
    } cases[] = {
        {"TOTAL GBP 1,234.50", "total", TEXT_GREATER, 1234, true},
        {"SUMME 1,50", "summe", TEXT_EQUAL, 1.5, true},
        {"REFUND -20.00", "REFUND", TEXT_LESS, 0, true},
        {"3 x TEA 4.00", "TEA", TEXT_AT_MOST, 3.99, false},
        {"REFUND 1\u00A0234,50 EUR", "refund", TEXT_EQUAL, 1234.5, true},
        {"REFUND -1'234'567.00", "refund", TEXT_EQUAL, -1234567, true},
        {"REFUND 12\u202F345 Ft", "refund", TEXT_EQUAL, 12345, true},
        {"REFUND 1 330ML COLA 1.20", "refund", TEXT_GREATER, 100, false},
        {"VOID 2 125,00", "void", TEXT_GREATER, 10, false},
        {"NO SALE", "sale", TEXT_ANY, 7, true},
        {"NO SALE", "sale", TEXT_AT_LEAST, 0, false},
        {"NO SALE", "", TEXT_ANY, 0, false},
        {"Возврат 75,00", "ВОЗВРАТ", TEXT_GREATER, 50, true},
        {"CAF\xC9", "caf\xE9", TEXT_ANY, 0, false}, // a till's own alphabet
    };
    for (const auto &each : cases)
        EXPECT_EQ(text_matches(each.line, each.word, each.comparison, each.value), each.matches)
            << each.line;
}

// Never stops the search, and joins the lines in the order of their arrival, so one comparison
// shows missing, doubled and misplaced ones.
struct collector final : text_visitor {
    bool found(const captured_line &line) override {
        text += line.text + ",";
        return true;
    }
    std::string text;
};

std::string search(text_query query = {.to = ~0U}) {
    collector all;
    text_search(query, all);
    return all.text;
}

// Lines belong to the partition that is closed after them. Those that come while it is being closed
// wait for the next one, and a restart at any of these moments neither loses nor doubles any.
TEST(CapturedText, EveryLineIsFoundOnceBesideItsPictures) {
    testing_fat::cut_disk disk(16 << 20);
    ASSERT_TRUE(start_new_store());
    text_cache &text = cache_of(REC_DOMAIN_PRIMARY);
    // Static, because the callback below captures nothing and still has to count.
    static int late = 0;
    store_calls.text_block_size = [](rec_domain domain) { return cache_of(domain).size(); };
    // Adds a line right after the block was taken, as if it came while the partition was being
    // closed. When stored then reports the length, that line must stay in the cache.
    store_calls.text_get_block = [](rec_domain domain, std::size_t most) {
        auto block = cache_of(domain).block(most);
        cache_of(domain).add({start + 50, 2, "late" + std::to_string(++late)});
        return block;
    };
    store_calls.text_stored = [](rec_domain domain, std::size_t length) {
        cache_of(domain).stored(length);
    };
    fs_write_control *const wc = fs_open_write(true, REC_DOMAIN_PRIMARY);
    fs_write_pic(wc, make_picture(1, start));
    // Its time is later than that of the next line, but it was captured first and has to be found
    // first.
    text.add({start + 7201, 1, "tea"}); // before the clock was put right
    text.add({start + 2, 3, "coffee"});
    ASSERT_TRUE(text.save());
    EXPECT_EQ(search(), "tea,coffee,");

    // A second cache on the same domain takes up what the first one wrote, so both lines are there
    // without being added.
    text_cache before(REC_DOMAIN_PRIMARY); // as after a power cut
    ASSERT_TRUE(before.save());
    EXPECT_EQ(before.lines_since(0)->size(), 2U);

    // Two entries of 16 bytes each begin at byte 24 of the index. The second is copied over the
    // first, so both slots name the same line, which may count only once.
    const posix::descriptor index("/hdd0/TEXT/text1.idx", posix::RDWR);
    std::array<char, 32> entries{};
    const auto access_entries = [&](auto access, std::size_t length) {
        posix::lseek(index.fd(), 24, 0);
        EXPECT_EQ(access(index.fd(), entries.data(), length), static_cast<int>(length));
    };
    access_entries(posix::read, 32);
    const auto sound = entries;
    std::copy_n(&entries[16], 16, entries.data()); // as in the middle of a change
    access_entries(posix::write, 16);
    text_cache changed(REC_DOMAIN_PRIMARY);
    ASSERT_TRUE(changed.save());
    EXPECT_EQ(changed.lines_since(0)->size(), 1U);
    // Puts the intact entries back, since the steps below go on with these files.
    entries = sound;
    access_entries(posix::write, 32);

    // Closes the partition with tea and coffee in it. The callback adds late1 meanwhile, which the
    // search then finds in the cache.
    fs_move_to_next_write_partition(wc);
    kernel::settle();
    EXPECT_EQ(search(), "tea,coffee,late1,");
    // The files still list tea and coffee, though a partition has them by now. A cache that starts
    // from them has to notice this, or both would be found twice.
    text_cache between(REC_DOMAIN_PRIMARY); // the files don't know yet what was stored
    ASSERT_TRUE(between.save());
    EXPECT_EQ(between.size(), 0U);

    ASSERT_TRUE(text.save());
    text_cache after(REC_DOMAIN_PRIMARY);
    ASSERT_TRUE(after.save());
    EXPECT_EQ(after.lines_since(0)->at(0), (captured_line{start + 50, 2, "late1"}));

    fs_write_pic(wc, make_picture(2, start + 60));
    fs_close_write(wc);
    EXPECT_EQ(search(), "tea,coffee,late1,late2,");
    // Both ends of the time are included, and channels 6 means 2 and 3. Tea falls out by its time
    // and its channel, while "E" is found in the lower-case words.
    EXPECT_EQ(search({.from = start + 2, .to = start + 50, .channels = 6, .words = "E"}),
              "coffee,late1,late2,");

    // After a start the clock is set before anything is recorded.
    store_calls.text_get_block = [](rec_domain domain, std::size_t most) {
        return cache_of(domain).block(most);
    };
    set_clock(start + 71);
    // Two rounds record a picture each; the last one, with number 0, has a line but no picture.
    // That line must still be found, and once.
    for (const int number : {3, 4, 0}) {
        fs_write_control *const next = fs_open_write(true, REC_DOMAIN_PRIMARY);
        if (number != 0) fs_write_pic(next, make_picture(number, start + 70));
        if (number == 0) text.add({start + 71, 1, "cake"});
        fs_move_to_next_write_partition(next);
        kernel::settle();
        fs_close_write(next);
    }
    EXPECT_EQ(search(), "tea,coffee,late1,late2,cake,");

    text_cache last(REC_DOMAIN_PRIMARY);
    // Longer than a sector, so that the disk has one filled with nothing but this letter. The loop
    // below finds it by that and makes it unreadable.
    last.add({start + 70, 1, std::string(600, 'a')});
    last.add({start + 71, 1, "tea"});
    ASSERT_TRUE(last.save());
    for (std::uint64_t i = 0; i < disk.sectors(); ++i)
        if (bytes::as_text({disk.sector(i), 512}) == std::string(512, 'a')) disk.bad_sector = i;
    // Zero would mean that no such sector was found, and the rest would prove nothing.
    ASSERT_NE(disk.bad_sector, 0U);
    // The unreadable line costs only itself: tea, which was saved behind it, is still there beside
    // the new coffee.
    text_cache rest(REC_DOMAIN_PRIMARY);
    rest.add({start + 72, 1, "coffee"});
    ASSERT_TRUE(rest.save());
    ASSERT_EQ(rest.lines_since(0)->size(), 2U);
    EXPECT_EQ(rest.lines_since(0)->front().text, "tea");
    fs_umount("/HDD0");
}

TEST(CapturedText, ThePageListsLinesOfEveryYear) {
    text_capture::add_page();
    // Beyond 2,147,483,647, the largest signed number of 32 bits, so a signed time anywhere on the
    // way would lose the line.
    const std::uint32_t year_2097 = 4'000'000'000;
    cache_of(REC_DOMAIN_SECONDARY).add({year_2097, 1, "CRÈME"});
    for (const char *const text : {"", "crème", "RÈ"})
        EXPECT_NE(ask_cgi("display_text.cgi", {{"text", text}}).find("CRÈME\n"), std::string::npos)
            << text;
}

TEST(CapturedText, ThePageListsAllOfATimeThatWasAskedFor) {
    text_capture::add_page();
    constexpr std::uint32_t time = 3'000'000'000;
    // More than the 100 lines that the page lists when no time is given. With a time and a range
    // all 150 come, unless listlength asks for fewer.
    for (int i = 0; i < 150; ++i) cache_of(REC_DOMAIN_SECONDARY).add({time, 1, "cola"});
    const auto lines = [](const std::vector<std::pair<std::string, std::string>> &given) {
        return std::ranges::count(ask_cgi("display_text.cgi", given), '\n');
    };
    const std::pair<std::string, std::string> range{"range", "60"},
        at{"time", std::to_string(time)};
    EXPECT_EQ(lines({at, range}), 150);
    EXPECT_EQ(lines({at, range, {"listlength", "20"}}), 20);
    EXPECT_EQ(lines({{"text", "cola"}}), 100) << "this may be the whole store";
}

TEST(CapturedText, TheOldestGoesWhenNoRecordingTakesIt) {
    text_cache text(REC_DOMAIN_SECONDARY);
    // About 3 MB of text for a cache that keeps at most 1 MiB. The newest line has to be there
    // still, so the oldest ones have gone.
    for (std::uint32_t i = 0; i < 3000; ++i) text.add({i + 1, 1, std::string(1000, 'x')});
    const auto lines = *text.lines_since(0);
    EXPECT_EQ(lines.back().time, 3000U);
    EXPECT_GT(lines.size(), 200U);
    EXPECT_LE(text.size(), 1U << 20);

    // Five lines are 5000 characters before anything is stored with them, so four whole lines fit.
    // A block starts with the oldest line and doesn't cut one in two.
    const auto part = text_block::load(text.block(5000));
    ASSERT_EQ(part.size(), 4U);
    EXPECT_EQ(part.front(), lines.front());
}

} // namespace
