// Work on files and directories that builds on the file calls: reading and storing whole texts,
// searching by wildcard, deleting whole trees, making the directories on the way to a file.
//
// For threads. -1 with the reason in os_error(). Works on every file system of the unit.
#pragma once

#include "fs/paths/paths.h"
#include "fs/posix/posix.h"

#include <optional>
#include <string>
#include <string_view>

// A text of at most 4 MiB without the padding behind it, which begins with a zero byte, and without
// the mark that some editors begin UTF-8 files with; none when the file can't be read.
std::optional<std::string> fs_read_text(const char *path);
// Every byte of a file, which has to be smaller than 4 MiB.
std::optional<std::string> fs_read_file(const char *path);

// In place of what the file held. 0 when all of it is there. Under "/SAFE_UPD" a power cut or a
// failure leaves the old text.
int fs_store_text(const std::string &path, std::string_view text);

// Whether its drive says that there is no such file. One that can't be read may be there, and isn't
// to be replaced with defaults.
bool fs_is_missing(const char *path);

// Whether what grows with the years, as logs do, and has so many bytes by now, leaves the rest of
// its drive to others, as settings and upgrades. What matters more than logs leaves only a share of
// that, 1/`share`: else they would leave it nothing.
bool fs_is_crowded(const char *path, std::uint64_t own, unsigned share = 1);

// A search. Found: `name` with what stat says about it.
struct fs_find_record {
    char name[64] = {};
    std::uint32_t mode = 0;
    std::uint64_t size = 0;
    std::uint32_t modify_time = 0;

    posix::dir *directory = nullptr;
    char path[fs_path_size] = {};
    char pattern[64] = {};
};

// "/HDD0/LOGS/*.TXT"; without a name it finds "*.*". OS_ENOENT when nothing (more) matches; after a
// first match the search has to be closed.
int fs_findfirst(fs_find_record *record, const char *pattern);
int fs_findnext(fs_find_record *record);
int fs_findclose(fs_find_record *record);

// In place of what lies there, which stays when the copy fails.
int fs_copy_file(const std::string &from, const std::string &to);

// Deletes a directory with everything in it.
int fs_deltree(const char *path);

// Makes the directories on the way to the last name of the path.
int fs_mkdir_parents(const char *path);

// Makes the missing ones of a path's directories, the last name included or left out. Logs what
// can't be made and goes on.
int build_tree(const char *path);
int build_tree_for_file(const char *path);

// Whether something is mounted there: a drive, the flash or "/tool".
bool fs_is_mount_point(const char *path);
