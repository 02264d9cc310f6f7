/*
 * Runs the real logger against a device made of strings and compares what arrives there, at the
 * direct output or at an attached reader. The suite shares one logger, brought up once in
 * SetUpTestSuite, so state such as the chosen device passes from test to test. Lines travel
 * through the handler thread, which is why the helpers let the kernel settle before they look.
 * SetUp throws away what an earlier test left on the device.
 */
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <array>
#include <atomic>
#include <cstring>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// What the output device and the debug port got.
struct {
    std::mutex lock;
    std::atomic<bool> is_stuck = false;
    kernel::semaphore goes_on{0};
    std::string opened;
    std::string text;
} device;
// Filled by the caller's own thread while the logger isn't up, so it needs no lock.
std::string console;

std::string device_text() {
    kernel::settle();
    std::lock_guard hold(device.lock);
    return std::exchange(device.text, {});
}

std::string read_all(log_reader *reader) {
    kernel::settle();
    // More than a reader's ring of 65,536 bytes, so one read gets all. The reader must be
    // attached: -1 would turn into a huge size.
    std::string text(100'000, 0);
    text.resize(static_cast<std::size_t>(logger_try_read(reader, text.data(), text.size())));
    return text;
}

// One logger a process: the first test brings it up, the others find it running.
class Logger : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        log_set_direct_output(
            [](const char *text, std::size_t size) { console.append(text, size); });
        // The order matters: this line comes before log_init and goes to the console, the two
        // "kept" lines come before output is enabled.
        log_printf(LOG_DEBUG, "before %d\n", 1);
        log_set_device_calls({[](const char *path) {
                                  if (std::string_view(path) == "/tool/none") return -1;
                                  std::lock_guard hold(device.lock);
                                  device.opened = path;
                                  return 7;
                              },
                              [](int, const void *data, std::size_t size) {
                                  // Waits before it takes the lock, so that a stuck device doesn't
                                  // block device_text, too.
                                  if (device.is_stuck) device.goes_on.wait();
                                  std::lock_guard hold(device.lock);
                                  device.text.append(static_cast<const char *>(data), size);
                                  return static_cast<int>(size);
                              },
                              [](int) {}});
        ASSERT_EQ(log_init("/tool/nil"), 0);
        log_printf(LOG_DEBUG, "kept debug\n");
        log_printf(LOG_ERROR, "kept error\n");
        held_back = device_text();
        log_set_output("/tool/com0");
        log_enable_output(1);
        kept = device_text();
    }
    void SetUp() override { device_text(); }
    static inline std::string held_back;
    static inline std::string kept;
};

TEST_F(Logger, TextWaitsForTheFirstOutput) {
    EXPECT_THAT(console, HasSubstr("before 1\n"));
    EXPECT_EQ(held_back, "");
    EXPECT_EQ(device.opened, "/tool/com0");
    EXPECT_THAT(kept, EndsWith("kept debug\r\n"));
    // Written second but shown first, since the handler empties the error pipe before the debug
    // pipe. A missing error line gives npos and fails as well.
    EXPECT_LT(kept.find("kept error\r\n"), kept.find("kept debug"));
}

TEST_F(Logger, StampTellsTickAndThread) {
    static os_thread_record speaker;
    static int size;
    // Brings the clock to 230 ms past a full second: at 5400 it advances by 830 to 6230. With
    // ticks of 10 ms that is tick 623, hence the "23" at the end of the number.
    kernel::advance(1230 - kernel::now_ms() % 1000);
    OS_THREAD_CREATE(
        &speaker, "speaker", [](std::intptr_t, void *) { size = log_printf(LOG_DEBUG, "hello\n"); },
        0, nullptr, &speaker, 0, 10);
    const std::string shown = device_text();
    EXPECT_THAT(shown, testing::MatchesRegex("[0-9]{5,}23: 'speaker' hello\r\n"));
    // The device gets a "\r" that the returned size doesn't count.
    EXPECT_EQ(size + 1, std::ssize(shown));

    static kernel::deferred_routine routine{
        [](std::uint32_t, void *) { log_printf(LOG_DEBUG, "hello\n"); }};
    kernel::deferred_post(routine);
    EXPECT_THAT(device_text(), testing::MatchesRegex("[0-9]*23: hello\r\n"));
}

TEST_F(Logger, LinesAreClean) {
    const std::string long_line(250, 'a');
    // Raw bytes, so no stamp: a lone "\n" gains a "\r", a complete pair stays, and the bell and
    // each of the two bytes of "\xc3\xa4" become a dot while the tab passes.
    const struct {
        const char *raw;
        std::string shown;
    } cases[] = {
        {"plain\n", "plain\r\n"},
        {"both\r\n", "both\r\n"},
        {"bell\a tab\t \xc3\xa4\n", "bell. tab\t ..\r\n"},
        {"one\ntwo\n", "one\r\ntwo\r\n"},
        {"no end", "no end"},
        {long_line.c_str(), long_line},
    };
    for (const auto &each : cases) {
        log_write_raw(LOG_DEBUG, each.raw, std::strlen(each.raw));
        EXPECT_EQ(device_text(), each.shown);
    }
    // 187 letters, three dots and "\n" make 191 bytes, which fit the logger's 192 for a message;
    // the raw write above had no such limit.
    log_printf(LOG_DEBUG, "%s", long_line.c_str());
    EXPECT_THAT(device_text(), EndsWith(std::string(187, 'a') + "...\r\n"));
}

TEST_F(Logger, NamesForgeNoLines) {
    // The argument's "\r\n" turns into two spaces; the format's own "\n" stays.
    log_printf(LOG_DEBUG, "no user %s\n", "x\r\n0000001: 'WEB' ann logged in");
    EXPECT_THAT(device_text(), EndsWith("no user x  0000001: 'WEB' ann logged in\r\n"));
    log_printf(LOG_DEBUG, "%s", "a whole line\n");
    EXPECT_THAT(device_text(), EndsWith("a whole line\r\n"));
    log_printf(LOG_DEBUG, "two\nlines %d\n", 5);
    EXPECT_THAT(device_text(), EndsWith("two\r\nlines 5\r\n"));
}

TEST_F(Logger, UnknownLevelIsReported) {
    EXPECT_EQ(log_printf(2, "odd %d\n", 5), 0);
    const std::string text = device_text();
    // The format is shown unexpanded, and its "\n", now in the middle of a message, becomes the
    // space before the bracket.
    EXPECT_THAT(text, HasSubstr("LOGGER: Bad log level 2 (odd %d )\r\n"));
    EXPECT_THAT(text, HasSubstr("LOGGER: Status was 0 on message"));
}

TEST_F(Logger, ReadersGetTheirLevelsAndTheRecentLines) {
    log_printf(LOG_ERROR, "early error\n");
    log_printf(LOG_USER, "early user\n");
    log_printf(LOG_SYSLOG, "early syslog\n");
    // The early lines must reach the backlog before the readers attach, or they would arrive as
    // new lines.
    kernel::settle();
    log_reader *const debug = logger_attach(LOG_ERROR | LOG_DEBUG);
    log_reader *const syslog = logger_attach(LOG_SYSLOG);
    log_printf(LOG_DEBUG2, "late debug\n");
    log_printf(LOG_SYSLOG, "late syslog\n");

    const std::string debug_text = read_all(debug);
    EXPECT_THAT(debug_text, HasSubstr("early error\r\n"));
    EXPECT_THAT(debug_text, EndsWith("late debug\r\n"));
    // Once only: not in the backlog and again as a new line.
    EXPECT_EQ(debug_text.find("late debug"), debug_text.rfind("late debug"));
    EXPECT_THAT(debug_text, Not(HasSubstr("syslog")));
    EXPECT_THAT(read_all(syslog), Not(HasSubstr("early")));

    EXPECT_EQ(logger_detach(syslog), 0);
    EXPECT_EQ(logger_detach(syslog), -1);
    EXPECT_EQ(logger_detach(debug), 0);
}

TEST_F(Logger, BacklogBeginsWithAWholeLine) {
    for (int i = 0; i < 3000; ++i) {
        log_printf(LOG_USER, "line %d\n", i);
        // Lets the handler empty the 32 KiB ring before new lines push out old ones.
        if (i % 500 == 0) kernel::settle();
    }
    kernel::settle();
    log_reader *const reader = logger_attach(LOG_USER);
    const std::string text = read_all(reader);
    // A full backlog holds 65,536 bytes, less the rest of the line that was cut at its start.
    EXPECT_GT(text.size(), 65'000U);
    EXPECT_THAT(text, testing::MatchesRegex("[0-9]{7,}: [^\n]*\n.*"));
    EXPECT_THAT(text, EndsWith("line 2999\r\n"));
    logger_detach(reader);
}

TEST_F(Logger, ReaderWaitsForText) {
    static std::string got;
    static log_reader *reader;
    reader = logger_attach(LOG_SYSLOG);
    kernel::thread *const thread = kernel::thread_create(
        "reader",
        [](void *) {
            char text[100];
            got.assign(text, static_cast<std::size_t>(logger_read(reader, text, sizeof text)));
        },
        nullptr, 0, 20);
    kernel::settle();
    EXPECT_EQ(got, "");
    log_printf(LOG_SYSLOG, "at last\n");
    kernel::thread_join(thread);
    EXPECT_THAT(got, EndsWith("at last\r\n"));
    logger_detach(reader);
}

TEST_F(Logger, DeviceThatDoesNotOpenTurnsOutputOff) {
    log_set_output("/TOOL/COM0"); // the same
    log_set_output("/tool/none");
    log_printf(LOG_DEBUG, "lost\n");
    EXPECT_EQ(device_text(), "");
    log_set_output("/tool/com1");
    log_enable_output(1);
    device_text();
    log_printf(LOG_DEBUG, "back\n");
    EXPECT_THAT(device_text(), EndsWith("back\r\n"));
    EXPECT_EQ(device.opened, "/tool/com1");
}

TEST_F(Logger, WritersNeverWaitForTheDevice) {
    device.is_stuck = true;
    // If a full ring made writers wait, this loop would never end: the device is released after
    // it.
    for (int i = 0; i < 5000; ++i) log_printf(LOG_DEBUG, "line %d\n", i);
    // Cleared before the post, or the handler would wait again at its next write.
    device.is_stuck = false;
    device.goes_on.post();
    const std::string text = device_text();
    EXPECT_THAT(text, EndsWith("line 4999\r\n"));
    EXPECT_GT(text.size(), 32'000U) << "the newest lines are kept";
}

// Threads, a deferred routine and an interrupt routine write at the same time.
TEST_F(Logger, LinesOfAllContextsArriveWholeAndInOrder) {
    constexpr int rounds = 30;
    constexpr int lines = 40;
    static const auto write_lines = [](int sender) {
        // One counter a sender, kept over the rounds: 0 to 3 are threads, 4 the deferred routine,
        // 5 the interrupt.
        static std::array<std::atomic<int>, 6> next{};
        for (int i = 0; i < lines; ++i)
            log_printf(LOG_DEBUG, "from %d: %d\n", sender, next[sender]++);
    };
    static kernel::deferred_routine deferred{[](std::uint32_t, void *) { write_lines(4); }};
    kernel::interrupt_attach(
        5, [](unsigned, void *) { write_lines(5); }, nullptr);
    kernel::vector_unmask(5);

    std::array<int, 6> expected{};
    for (int round = 0; round < rounds; ++round) {
        std::vector<kernel::thread *> threads;
        for (std::intptr_t sender = 0; sender < 4; ++sender)
            threads.push_back(kernel::thread_create(
                "writer",
                [](void *who) {
                    write_lines(static_cast<int>(reinterpret_cast<std::intptr_t>(who)));
                },
                reinterpret_cast<void *>(sender), 0, 20));
        kernel::deferred_post(deferred);
        kernel::interrupt_raise(5);
        for (kernel::thread *each : threads) kernel::thread_join(each);

        std::istringstream text(device_text());
        for (std::string line; std::getline(text, line);) {
            const std::size_t begin = line.find("from ");
            int sender = 0;
            int number = 0;
            // Without "from " begin is npos; min moves it to the line's end, where sscanf finds
            // nothing and the test fails.
            ASSERT_EQ(std::sscanf(line.c_str() + std::min(begin, line.size()), "from %d: %d\r",
                                  &sender, &number),
                      2)
                << line;
            // Senders may mix, but the numbers of each must run on without gap or repeat.
            ASSERT_EQ(number, expected.at(static_cast<std::size_t>(sender))++) << line;
        }
    }
    for (const int each : expected) EXPECT_EQ(each, rounds * lines);
}

} // namespace
