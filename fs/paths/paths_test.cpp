/*
 * Checks the path functions through their public calls, partly with tables of inputs and wanted
 * results. The current directory belongs to the thread and the logical names to the process, so
 * tests that change either put it back to what the others expect: the root and no names.
 */
#include "fs/paths/paths.h"

#include "fs/posix/posix.h"
#include "runtime/threads/errors.h"

#include <string>

#include <gtest/gtest.h>

namespace {

// An error comes back as its number in text, so one comparison covers both outcomes. A normalised
// path begins with '/' and can't be taken for a number.
std::string normalised(const char *path) {
    char out[fs_path_size] = {};
    const int status = fs_normalise_path(out, path);
    return status == 0 ? out : std::to_string(status);
}

TEST(Paths, EveryWayToWriteAPathLeadsToOneForm) {
    const std::string error_invalid = std::to_string(-OS_EINVAL);
    const struct {
        std::string given;
        std::string wanted;
    } cases[] = {
        {"C:\\data\\x", "/C/data/x"},
        {"C:", "/C/"},
        {"hdd0:/a", "/hdd0/a"},
        {"hdd0:a", "/hdd0/a"},
        {"/hdd0:", "/hdd0"},
        {"/hdd0:/a", "/hdd0/a"},
        {"/hdd0:a", "/hdd0/a"},
        {"/hdd0/10:30", "/hdd0/10:30"},
        {":a", error_invalid},
        {"/:a", error_invalid},
        {"a\tb", error_invalid},
        {"", std::to_string(-OS_ENOENT)},
        {"name", "/name"},
        {"c:\\x\\..\\y", "/c/y"},
        {"/a/./b//c/", "/a/b/c/"},
        {"/../../a", "/a"},
        {"/a/.. /b", "/b"}, // a blank at the end of a name means nothing to FAT
        {"/" + std::string(253, 'x'), "/" + std::string(253, 'x')},
        {"/" + std::string(254, 'x'), std::to_string(-OS_ENAMETOOLONG)},
    };
    for (const auto &each : cases) EXPECT_EQ(normalised(each.given.c_str()), each.wanted);

    std::string deep = "/public";
    for (int i = 0; i < 40; ++i) deep += "/x";
    // 41 steps up undo "public" and the 40 folders below it. With "/secret" the text has 217
    // characters, within the limit of 254, so it is the depth that is tested.
    for (int i = 0; i < 41; ++i) deep += "/..";
    EXPECT_EQ(normalised((deep + "/secret").c_str()), "/secret");
}

TEST(Paths, ARelativePathBeginsInTheCurrentDirectory) {
    fs_set_current_directory("/HDD0/DIR");
    EXPECT_EQ(normalised("name"), "/HDD0/DIR/name");
    EXPECT_EQ(normalised("../name"), "/HDD0/name");
    // Root again for the tests that follow. The path becomes "//name" on the way, and the empty
    // component is dropped.
    fs_set_current_directory("/");
    EXPECT_EQ(normalised("name"), "/name");
}

TEST(Paths, LogicalNamesStandForTheirTarget) {
    ASSERT_EQ(fs_set_logname("/z", "/nvd0"), 0);
    ASSERT_EQ(fs_set_logname("/z/deep", "/hdd0/far"), 0);
    // Were a target looked up again, "/Z/file" would end as "/never/file".
    ASSERT_EQ(fs_set_logname("/nvd0", "/never"), 0);
    EXPECT_EQ(normalised("/Z/file"), "/nvd0/file");
    EXPECT_EQ(normalised("/zz/file"), "/zz/file");
    EXPECT_EQ(normalised("z:\\deep\\file"), "/hdd0/far/file");
    // The first lookup finds nothing at "/other"; the second, after the dots are resolved, sees
    // "/z/file".
    EXPECT_EQ(normalised("/other/../z/file"), "/nvd0/file");
    EXPECT_EQ(fs_set_logname("z", "/nvd0"), -OS_EINVAL);
    for (const char *name : {"/z", "/Z/DEEP", "/nvd0"}) EXPECT_EQ(fs_set_logname(name, nullptr), 0);
    EXPECT_EQ(fs_set_logname("/z", nullptr), -OS_ENOENT);
    EXPECT_EQ(normalised("/Z/file"), "/Z/file");
}

TEST(Paths, Wildcards) {
    const struct {
        const char *pattern;
        const char *name;
        bool matches;
    } cases[] = {
        {"*.*", "README", false},
        {"A?C", "A.C", false},
        {"a?c", "ABC", true},
        {"*.TXT", "x.txt", true},
        {"FILE.TXT", "FILE.TXT;1", true},
        {"F*", "FILE.TXT", true},
        {"*A*B", "xAyAzB", true},
        {"**", "", true},
        {"A", "AB", false},
        {"AB", "A", false},
        {"*.TXT", "a.txt.bak", false},
    };
    for (const auto &each : cases)
        EXPECT_EQ(fs_wildcard_match(each.pattern, each.name), each.matches)
            << each.pattern << " " << each.name;
}

TEST(Paths, AttributesAndModesTellTheSame) {
    // The label bit 0x08 is left out, because no mode translates back to it.
    for (unsigned attributes = 0; attributes < 8; ++attributes) {
        const auto each = static_cast<std::uint8_t>(attributes);
        EXPECT_EQ(fs_mode_to_attrib(fs_attrib_to_mode(each)), each);
        EXPECT_EQ(fs_mode_to_attrib(fs_attrib_to_mode(each | 0x10)), each | 0x10);
    }
    EXPECT_EQ(fs_attrib_to_mode(0), posix::MODE_ALL | posix::MODE_REG);
}

TEST(Paths, JoinedAndSplit) {
    char path[fs_path_size];
    ASSERT_EQ(fs_join_path(path, "\\hdd0\\logs", "/a"), 0);
    EXPECT_STREQ(path, "/hdd0/logs/a");
    // 250 characters, a slash and 6 more make 257, and the end needs room too.
    EXPECT_EQ(fs_join_path(path, std::string(250, 'x'), "longer"), -OS_ENAMETOOLONG);
    char directory[fs_path_size];
    char name[64];
    ASSERT_EQ(fs_split_path(directory, name, "hdd0:\\logs\\*.txt"), 0);
    EXPECT_STREQ(directory, "/hdd0/logs");
    EXPECT_STREQ(name, "*.txt");
}

} // namespace
