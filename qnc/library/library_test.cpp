/*
 * Calls the library's functions by name, as a script does, and checks their results and what they
 * leave in the script's memory. Each script_caller is one run: its files and searches end with it,
 * so the scopes and lifetimes of these objects are part of what is tested. Drives are stood in for
 * by memfs, and tests that change a thread's standard streams do so inside a task. The later tests
 * fill the limits that runs share and check who still gets something.
 */
#include "qnc/testing/script_caller.h"

#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "tests/support/in_task.h"

#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <string>

#include <gtest/gtest.h>

namespace {

// Every function has to be found by its number and by its name as the same object, so two can't
// share a name unnoticed. Of the 262 numbers from 0 to 261 three are free, 124 among them; a
// function that is added or removed changes the 259.
TEST(Library, HasEveryFunctionUnderItsNumber) {
    int count = 0;
    for (int number = 0; number <= 261; ++number)
        if (const qnc_builtin *const function = qnc_builtin_at(number)) {
            ++count;
            EXPECT_EQ(function->number, number);
            EXPECT_EQ(qnc_builtin_find(function->name), function);
        }
    EXPECT_EQ(count, 259);
    EXPECT_EQ(qnc_builtin_at(124), nullptr);
    EXPECT_EQ(qnc_builtin_find("print"), nullptr);
}

TEST(Library, PrintsEachValueByItself) {
    // In the first case "% d" is a conversion with a blank as its flag: the missing value is 0 and
    // prints as " 0", and "one" follows. "%hd" and "%hhd" keep the low 16 and 8 bits, so 65537 and
    // 257 both print as 1. "%*d" takes 4 as the width and 7 as the value. An address where no text
    // is, as 0 or 5, prints as nothing.
    struct {
        const char *format;
        std::vector<script_value> values;
        const char *text;
    } const cases[] = {
        {"50% done", {}, "50 0one"}, // a conversion, without a value
        {"%d%%", {50}, "50%"},
        {"%5d|%-5d|%05d|%+d", {1, 2, 3, 4}, "    1|2    |00003|+4"},
        {"%x %X %o %u", {255, 255, 8, -1}, "ff FF 10 4294967295"},
        {"%.2f %g %e", {1.5, 2, 1.0}, "1.50 2 1.000000e+00"},
        {"%d %ld", {2.9, -3}, "2 -3"},
        {"%s-%.2s-%5s-%-5s|", {"gate", "gate", "ab", "ab"}, "gate-ga-   ab-ab   |"},
        {"%c%c", {'o', 'k'}, "ok"},
        {"%s", {0}, ""},
        {"%s", {5}, ""},
        {"%*d", {4, 7}, "   7"},
        {"%hd %hhd", {65537, 257}, "1 1"},
        {"%", {}, ""},
    };
    for (const auto &each : cases) {
        script_caller run;
        const qnc_address target = run.place("", 200);
        // "sprintf" takes the target and the format first; the values of the case are put behind
        // them.
        std::vector<script_value> values{target, each.format};
        values.insert(values.end(), each.values.begin(), each.values.end());
        const int count = run.number("sprintf", values);
        EXPECT_EQ(run.memory->text(target), each.text) << each.format;
        // The count is that of the characters, without the zero that ends the text.
        EXPECT_EQ(count, static_cast<int>(std::string_view(each.text).size())) << each.format;
    }
}

TEST(Library, ScansIntoTheScriptsMemory) {
    script_caller run;
    const qnc_address number = run.place("", 8), real = run.place("", 8), word = run.place("", 9),
                      rest = run.place("", 9);
    EXPECT_EQ(
        run.number("sscanf", {" -42 1.5 gate,open", "%d %f %[a-z],%s", number, real, word, rest}),
        4);
    EXPECT_EQ(static_cast<int>(run.memory->word(number)), -42);
    double stored = 0;
    // "%f" stores 8 bytes here, a double, where C's own would store a float of 4.
    std::memcpy(&stored, run.memory->read(real, 8).data(), 8);
    EXPECT_EQ(stored, 1.5);
    EXPECT_EQ(run.memory->text(word), "gate");
    EXPECT_EQ(run.memory->text(rest), "open");
    EXPECT_EQ(run.number("sscanf", {"x", "%d", number}), 0);
    // Empty input ends before the first value and gives EOF, -1; the "x" above is input that
    // merely doesn't fit, which gives 0.
    EXPECT_EQ(run.number("sscanf", {"", "%d", number}), -1);
    EXPECT_EQ(run.number("sscanf", {"0x1F", "%i", number}), 1);
    // "%i" takes the base from the prefix: 0x1F is 16 + 15 = 31.
    EXPECT_EQ(run.memory->word(number), 31U);
}

TEST(Library, HandlesTexts) {
    script_caller run;
    // Puts the text into 40 bytes of script memory, passes that place as the first argument and
    // returns what stands there afterwards. The function's own result isn't looked at.
    const auto changed = [&run](const char *name, const char *text,
                                const std::vector<script_value> &more) {
        const qnc_address place = run.place(text, 40);
        std::vector<script_value> values{place};
        values.insert(values.end(), more.begin(), more.end());
        run.call(name, values);
        return std::string(run.memory->text(place));
    };
    EXPECT_EQ(changed("strpad", "ab", {8, '.'}), "ab......");
    EXPECT_EQ(changed("strtrimlr", " \tab \n", {}), "ab");
    EXPECT_EQ(changed("strtriml", " ab ", {}), "ab ");
    EXPECT_EQ(changed("strtrimslr", "--ab-", {"-"}), "ab");
    EXPECT_EQ(changed("strcat", "ab", {"cd"}), "abcd");
    // Writes just the two characters and no zero behind them, so the last "xx" stays.
    EXPECT_EQ(changed("strn_toupper", "xxxx", {"ab", 2}), "ABxx");

    EXPECT_EQ(run.text("strtok", {"a, b", ", "}), "a");
    // With 0 for the text, "strtok" goes on where the run's last call stopped. Both the comma and
    // the blank separate, so "b" comes without its blank; after it there is nothing more.
    EXPECT_EQ(run.text("strtok", {0, ", "}), "b");
    EXPECT_EQ(run.text("strtok", {0, ", "}), "(null)");
    EXPECT_EQ(run.text("strstr", {"the gate", "ga"}), "gate");
    EXPECT_EQ(run.number("atoi", {" 12x"}), 12);
    EXPECT_EQ(run.number("atoi", {"99999999999"}), INT32_MAX);
    // "*" takes "te", "%?" takes "12", and the backslash, doubled only for C++, makes the "x" a
    // plain one. "match" needs the whole text to fit, as the next line shows, while "submatch" is
    // content with a part.
    EXPECT_EQ(run.number("match", {"gate_12.txt", "ga*_%?.t\\xt"}), 1);
    EXPECT_EQ(run.number("match", {"gate", "ga"}), 0);
    EXPECT_EQ(run.number("submatch", {"the gate", "ga*"}), 1);
    EXPECT_NEAR(run.call("atan2", {1, 1}).real, std::atan(1.0), 1e-12);
    EXPECT_EQ(run.number("system", {"reboot"}), 0);
}

TEST(Library, ARunHasFilesOfItsOwn) {
    ASSERT_EQ(memfs::mount("/HDD0"), 0);
    in_task([] {
        script_caller run;
        int last = 0;
        // One more than the 15 streams of a run. The first makes the file that the others read,
        // and the 16th gets 0.
        for (int i = 0; i < 16; ++i)
            last = run.number("fopen", {"/hdd0/a.txt", i == 0 ? "w" : "r"});
        EXPECT_EQ(last, 0);
        const int descriptor = run.number("open", {"/hdd0/b.txt", posix::RDWR | posix::CREAT});
        // A run's descriptors begin at 3. The streams being used up doesn't keep "open" from
        // working.
        EXPECT_GE(descriptor, 3);
        EXPECT_EQ(run.number("write", {descriptor, "gate\nopen\n", 10}), 10);
        EXPECT_EQ(run.number("close", {descriptor}), 0);
        EXPECT_EQ(run.number("close", {descriptor}), -1);
        EXPECT_EQ(run.number("read", {10'000, run.place(""), 1}), -1);
        OS_THREAD_STDOUT_SET(posix::fopen("/tool/nil", "w"));
        // No such drive is mounted, so "fopen" gives 0, and writing to that is an error.
        EXPECT_EQ(run.number("fputs", {"lost", run.number("fopen", {"/hdd9/a.txt", "w"})}), -1);
    });
    script_caller run;
    // A log may stay open for months: each line is the drive's at once.
    EXPECT_GE(run.number("fputs", {"opened\n", run.number("fopen", {"/hdd0/log.txt", "a"})}), 0);
    posix::stat_record log;
    posix::stat("/hdd0/log.txt", &log);
    // "opened\n" has 7 bytes, and they are there while the stream is still open.
    EXPECT_EQ(log.size, 7U);

    const int file = run.number("fopen", {"/hdd0/b.txt", "r"});
    ASSERT_NE(file, 0);
    // The buffer is smaller than announced, and the line fits.
    const qnc_address line = run.place("", 6);
    // "gate\n" and its zero fill the 6 bytes exactly. The announced million must not be checked
    // against the script's memory up front, or this call would fail.
    EXPECT_EQ(run.text("fgets", {line, 1'000'000, file}), "gate\n");
    EXPECT_EQ(run.text("fgets", {line, 1'000'000, file}), "open\n");
    EXPECT_EQ(run.text("fgets", {line, 1'000'000, file}), "(null)");
    EXPECT_EQ(run.number("feof", {file}), 1);
    EXPECT_EQ(run.number("fclose", {file}), 0);
    EXPECT_EQ(run.number("fclose", {file}), -1);
}

TEST(Library, AScriptLearnsThatALineOfItsLogIsLost) {
    memfs::mount("/HDD0");
    script_caller run;
    const int log = run.number("fopen", {"/hdd0/log.txt", "a"});
    // No write succeeds from here until the count is set to -1.
    memfs::the_volume().writes_left = 0; // the card is out
    EXPECT_EQ(run.number("fprintf", {log, "gate %d\n", 1}), -1);
    memfs::the_volume().writes_left = -1;
    EXPECT_EQ(run.number("fprintf", {log, "gate %d\n", 2}), 7);
    // The later line went through with 7 characters, but the error of the first one stays known
    // until "clearerr".
    EXPECT_EQ(run.number("ferror", {log}), 1);
    run.call("clearerr", {log});
    EXPECT_EQ(run.number("ferror", {log}), 0);
}

// Drives have 512 open files and 256 listings for all. Sessions are for each script that hangs at a
// server.
TEST(Library, ScriptsThatHangLeaveFilesToTheUnitAndSessionsToOthers) {
    memfs::mount("/HDD0");
    constexpr int opens = posix::RDWR | posix::CREAT;
    int files = 0, listings = 0, sessions = 0;
    {
        // Sixty runs at once, with 8 tries each, ask for 480 files and 480 searches. Eight is
        // below a run's own 15 searches, so none of them pushes out an older one. Leaving the
        // block ends all the runs.
        std::array<script_caller, 60> runs;
        for (script_caller &run : runs) {
            const qnc_address found = run.place("", 80);
            for (int i = 0; i < 8; ++i) {
                files += run.number("open", {"/hdd0/c.txt", opens}) >= 0 ? 1 : 0;
                listings += run.number("findfirst", {"/hdd0/*", found, 0}) == 0 ? 1 : 0;
            }
            sessions += run.number("ftpcli_create", {}) != 0 ? 1 : 0;
        }
    }
    EXPECT_EQ(files, 256);
    EXPECT_EQ(listings, 128);
    // More than the 20 sessions that the table normally holds: all their owners still run, so it
    // grows instead of refusing.
    EXPECT_EQ(sessions, 60);
    script_caller next;
    // The ended runs gave their files and searches back, or a new run would get neither.
    EXPECT_GE(next.number("open", {"/hdd0/c.txt", opens}), 0);
    EXPECT_EQ(next.number("findfirst", {"/hdd0/*", next.place("", 80), 0}), 0);
}

// One that is left behind with every alarm would leave no room for an alarm's pictures.
TEST(Library, TemporaryFilesThatScriptsForgetGo) {
    memfs::mount("/RDD0");
    std::strcpy(eeprom_boot.tempdrive, "rdd0");
    const auto exists = [](const std::string &path) { return posix::access(path.c_str(), 0) == 0; };
    // Asks for a temporary name, makes the file and closes it, but leaves it on the drive.
    const auto make = [](script_caller &run) {
        const std::string path = run.text("tmpnam", {run.place("", 200)});
        run.number("close", {run.number("open", {path.c_str(), posix::RDWR | posix::CREAT})});
        return path;
    };
    script_caller site; // it counts all year, in a file of its own
    const std::string count = make(site);
    for (int i = 0; i < 200; ++i) {
        script_caller tidy;
        // Files that a script deletes itself must not push out those of others, however many there
        // are.
        posix::unlink(make(tidy).c_str());
    }
    // The temporary script_caller goes at the end of this statement, so the file is left by a run
    // that has ended.
    const std::string forgotten = make(*std::make_unique<script_caller>());
    // With `count` and `forgotten` this makes 100 files, which may all stay. The next one,
    // `first`, is one too many, and the oldest file of an ended run goes for it.
    for (int i = 0; i < 98; ++i) make(*std::make_unique<script_caller>());
    EXPECT_TRUE(exists(forgotten));
    script_caller forgetful;
    const std::string first = make(forgetful);
    EXPECT_FALSE(exists(forgotten));
    for (int i = 0; i < 200; ++i) make(forgetful);
    EXPECT_FALSE(exists(first));
    // `count` is older than all the others, but its run still lives and didn't make the many files
    // itself.
    EXPECT_TRUE(exists(count));
}

// Whatever a script passes, it gets a result or its error.
TEST(Library, SurvivesWildArguments) {
    // The task uses both by reference, so the test has to wait for `has_ended` before it leaves.
    std::atomic<int> calls{0};
    std::atomic<bool> has_ended{false};
    in_task([&] {
        OS_THREAD_STDIN_SET(nullptr);
        OS_THREAD_STDOUT_SET(posix::fopen("/tool/nil", "w"));
        for (int number = 1; number <= 260; ++number) {
            const qnc_builtin *const function = qnc_builtin_at(number);
            if (function == nullptr || function->run == nullptr ||
                std::string_view(function->name) == "restart" ||
                std::string_view(function->name) == "sleep")
                continue;
            // A new run for each function, so that what one has opened or changed doesn't reach
            // the next.
            script_caller run;
            const auto text = static_cast<int>(run.place("127.0.0.1"));
            const std::array wild{0,          1,         -1,        text,     0x1000,
                                  0x10000001, 0x7ffffff, INT32_MAX, INT32_MIN};
            for (const int first : wild)
                for (const int rest : wild) {
                    // Six arguments, whatever the function takes. The first varies apart from the
                    // other five, so that a usable first one also meets wild ones behind it: 9
                    // times 9 makes 81 calls for each function.
                    std::vector<qnc_argument> arguments(
                        6, {QNC_INT, false, false, rest, static_cast<double>(rest)});
                    arguments[0] = {QNC_INT, false, false, first, static_cast<double>(first)};
                    try {
                        run.call(function->name, std::span<const qnc_argument>(arguments));
                    } catch (const qnc_fault &) {
                    } catch (const qnc_exit &) {
                    }
                    // Counts calls that ended in a fault or an exit, too; any other exception
                    // would leave the loop.
                    ++calls;
                }
        }
        has_ended = true;
    });
    while (!has_ended) kernel::advance(10);
    // Shows that the loop did its work: at 81 calls each, at least 247 functions must have been
    // called.
    EXPECT_GT(calls, 20'000);
}

} // namespace
