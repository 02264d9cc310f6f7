// Names of files: from what a user or a script writes ("C:\data", "hdd0:/a", "../x") to the one
// form that the file layer routes ("/HDD0/a"), the logical names in between, and small helpers.
//
// Errors are minus an error number of runtime/threads/errors.h. The helpers below the line work in
// every context; the rest is for threads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

inline constexpr std::size_t fs_path_size = 256; // 254 characters, a '/' and the end

// `out` holds fs_path_size characters. An empty path is -OS_ENOENT. Every ".." is resolved; one
// that would leave the root stays at the root.
int fs_normalise_path(char *out, const char *path);

// The calling thread's current directory, "/" at first. Only fs/posix sets it, after it has looked
// whether the directory exists.
std::string fs_current_directory();
void fs_set_current_directory(std::string_view normalised);

// "/application" for "/nvd0/bin". A null target removes the name.
int fs_set_logname(const char *name, const char *target);
std::vector<std::pair<std::string, std::string>> fs_get_lognames();
void fs_print_lognames(std::FILE *stream);

// ---------------------------------------------------------------- helpers

// `out` holds fs_path_size characters; a result that doesn't fit leaves it empty: 0 or
// -OS_ENAMETOOLONG.
int fs_join_path(char *out, std::string_view directory, std::string_view name);
// `directory` holds fs_path_size characters, `name` 64. "/A/B/C" gives "/A/B" and "C".
int fs_split_path(char *directory, char *name, const char *path);

// Without regard to case: '*' any run, '?' any one character but '.'. "A.TXT" also matches
// "A.TXT;1".
bool fs_wildcard_match(std::string_view pattern, std::string_view name);

// Mode words of fs/posix and DOS attributes: 0x01 read-only, 0x02 hidden, 0x04 system, 0x08 volume
// label, 0x10 directory.
std::uint8_t fs_mode_to_attrib(std::uint32_t mode);
std::uint32_t fs_attrib_to_mode(std::uint8_t attributes);

// Directory, prefix and a number that no call gave before. `out` holds fs_path_size characters.
void fs_make_unique_name(const char *directory, const char *prefix, char *out);

std::uint32_t fs_random32();
