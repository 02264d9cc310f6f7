#include "cmd/filecmd/filecmd.h"

#include <string>

#include <gtest/gtest.h>

namespace {

TEST(FileCommands, SplitsWordsAndQuotes) {
    using words = std::vector<std::string>;
    EXPECT_EQ(split_words("copy  \"a b\"\tc\r\n"), (words{"copy", "a b", "c"}));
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

} // namespace
