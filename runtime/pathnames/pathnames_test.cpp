#include "runtime/pathnames/pathnames.h"

#include <gtest/gtest.h>

namespace {

TEST(PathNames, AreTakenApart) {
    const struct {
        const char *path, *drive_name, *drive, *dir, *name, *extension;
    } cases[] = {
        {"/hdd0/dir/a.b.c", "hdd0/dir/a.b.c", "/hdd0", "/hdd0/dir/", "a.b.c", "c"},
        {"hdd0:dir\\f", "hdd0", "hdd0:", "hdd0:dir\\", "f", ""},
        {"/CD0:f.txt", "CD0", "/CD0:", "/CD0:", "f.txt", "txt"},
        {"dir.d/f", "dir.d/f", "", "dir.d/", "f", ""},
        {"/usb0", "usb0", "/usb0", "/", "usb0", ""},
        {":x", "", ":", ":", "x", ""},
        {"", "", "", "", "", ""},
    };
    for (const auto &each : cases) {
        EXPECT_EQ(path_drive_name(each.path), each.drive_name) << each.path;
        EXPECT_EQ(path_get_drive(each.path), each.drive) << each.path;
        EXPECT_EQ(path_get_dir(each.path), each.dir) << each.path;
        EXPECT_EQ(path_get_filename(each.path), each.name) << each.path;
        EXPECT_EQ(path_get_extension(each.path), each.extension) << each.path;
    }
    EXPECT_EQ(path_get_filename("/a/" + std::string(100, 'x')), std::string(59, 'x'));
}

TEST(PathNames, AreJoined) {
    EXPECT_EQ(path_join("CD0:", "a.txt"), "CD0:a.txt");
    EXPECT_EQ(path_join("hdd0", "/x"), "/hdd0/x");
    EXPECT_EQ(path_join("/hdd0/", "x"), "/hdd0/x");
    EXPECT_EQ(path_join("", "/x"), "/x");
    EXPECT_EQ(path_join("/a", std::string(300, 'x')).size(), 255U);
    EXPECT_EQ(path_append("a", "b") + path_append("a/", "b") + path_append("a:", "b"), "a/ba/ba:b");
    EXPECT_EQ(path_set_extension("/d.d/a.b.c", "x"), "/d.d/a.x");
    EXPECT_EQ(path_set_extension("a", ".txt") + path_set_extension("a.b", ""), "a.txta");
}

} // namespace
