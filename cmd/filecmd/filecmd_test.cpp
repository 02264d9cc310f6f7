/*
 * Checks the word splitter and the option reader as plain functions, and COPY as an operator would
 * run it. For COPY a helper starts the command in a task whose standard input is a pipe and
 * returns a flag that the task sets at its end. The tests then play the other side, as the slow
 * reader of a pipe or the hand at the keyboard, and call kernel::advance() between their looks at
 * the flag.
 */
#include "cmd/filecmd/filecmd.h"

#include "fs/posix/descriptor.h"
#include "fs/testing/memfs.h"
#include "fs/tree/tree.h"
#include "tests/support/in_task.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <string>

#include <gtest/gtest.h>

namespace {

TEST(FileCommands, SplitsWordsAndQuotes) {
    using words = std::vector<std::string>;
    EXPECT_EQ(split_words("copy  \"a b\"\tc\r\n"), (words{"copy", "a b", "c"}));
    // A quote that is never closed takes everything up to the end of the line.
    EXPECT_EQ(split_words("del \"open end"), (words{"del", "open end"}));
    EXPECT_EQ(split_words(" \r\n"), words{});
}

TEST(FileCommands, ReadsOptions) {
    struct {
        const char *line;
        const char *options;
        const char *read; // each option, its argument in brackets, then the rest
    } const cases[] = {
        {"-ab x -c", "abc", "ab x -c"},
        {"-bone -a", "ab:", "b(one)a"},
        {"-b one two", "b:", "b(one) two"},
        {"-a -- -b", "ab", "a -b"},
        {"-z -a", ":a", "?a"},
        {"-b", ":b:", ":"},
        {"- a", "a", " - a"},
    };
    // In "-a -- -b" the option a is returned, "--" ends the options and is itself passed over, and
    // `next` stands at -b, which gives "a -b". With a leading colon in the options, a missing
    // argument reads as ':' rather than '?'.
    for (const auto &each : cases) {
        const std::vector<std::string> words = split_words(each.line);
        tn_getopt_state state;
        std::string read;
        for (int option = 0; (option = tn_getopt(words, each.options, state)) != -1;) {
            read += static_cast<char>(option);
            if (state.argument != nullptr) read += "(" + std::string(state.argument) + ")";
        }
        for (std::size_t i = state.next; i < words.size(); ++i) read += " " + words[i];
        EXPECT_EQ(read, each.read) << each.line;
    }
}

// Somebody types the command at a console; whether it has ended.
std::atomic<bool> &type(const char *command) {
    // Static, since the task may write it after this function has returned. All calls share it, so
    // one command must have ended before the next is typed.
    static std::atomic<bool> has_ended;
    has_ended = false;
    // The task keeps only the pointer to the command, so the text must outlive it; the tests pass
    // literals.
    in_task([command] {
        OS_THREAD_STDIN_SET(posix::fopen("/tool/pipe/keys", "r"));
        OS_THREAD_STDOUT_SET(posix::fopen("/tool/nil", "w"));
        file_cmd_dispatch(command);
        has_ended = true;
    });
    return has_ended;
}

TEST(FileCommands, CopyGivesAPipeAllThatItsReaderTakes) {
    ASSERT_EQ(memfs::mount("/HDD0"), 0);
    // Each number is the length of the text before it, as in 0123456789101214, so a piece lost,
    // repeated or swapped shows in the comparison. The size makes COPY read more than three of its
    // buffers of 32768 bytes.
    std::string text;
    while (text.size() < 100'000) text += std::to_string(text.size());
    ASSERT_EQ(fs_store_text("/hdd0/a.txt", text), 0);
    const posix::descriptor reader("/tool/pipe/slow", posix::RDONLY);
    const auto &has_ended = type("copy /hdd0/a.txt /tool/pipe/slow");
    std::string copy;
    std::array<char, 3000> part{};
    // The limit of 100 rounds makes a stuck copy fail the test instead of hanging it; at 3000
    // bytes a round there is room for 300,000.
    for (int i = 0; i < 100 && !(has_ended && copy.size() == text.size()); ++i) {
        const int count = posix::read(reader.fd(), part.data(), part.size());
        copy.append(part.data(), static_cast<std::size_t>(std::max(count, 0)));
        kernel::advance(10);
    }
    EXPECT_TRUE(has_ended);
    // Compared inside EXPECT_TRUE so that a failure prints two sizes and not two texts of 100,000
    // characters.
    EXPECT_TRUE(copy == text) << copy.size() << " of " << text.size();
}

TEST(FileCommands, CopyOfASilentDeviceEndsWithControlC) {
    const posix::descriptor keys("/tool/pipe/keys", posix::WRONLY);
    const auto &has_ended = type("copy /tool/spipe/silent /tool/nil");
    kernel::advance(1000);
    EXPECT_FALSE(has_ended);
    posix::write(keys.fd(), "\x03", 1);
    kernel::advance(1000);
    EXPECT_TRUE(has_ended);
    // The thread that reads for the command must be gone too, not just the command.
    EXPECT_EQ(std::ranges::count(kernel::thread_list(), "FILE_READ", &kernel::thread_info::name),
              0);
}

} // namespace
