// Taking file names apart and putting them together, as text: nothing here looks at a drive.
//
// "/hdd0/a/b.txt", "hdd0:a\b.txt": a drive ends in ":" or is the first component, and "/" and "\"
// both separate. Drive, file name and extension have at most 59 characters, a whole path 255; more
// is cut. For every context.
#pragma once

#include <string>
#include <string_view>

std::string path_drive_name(std::string_view path);    // "hdd0" of "/hdd0:/a"
std::string path_get_drive(std::string_view path);     // "hdd0:" or "/hdd0"; "" without one
std::string path_get_dir(std::string_view path);       // all before the file name
std::string path_get_filename(std::string_view path);  // "b.txt"
std::string path_get_extension(std::string_view path); // "txt"

// In place of everything from the first "." of the file name on. An empty extension removes it.
std::string path_set_extension(std::string_view path, std::string_view extension);

// "hdd0" and "/x" give "/hdd0/x", "CD0:" and "a.txt" give "CD0:a.txt".
std::string path_join(std::string_view directory, std::string_view name);
// Only adds a "/" where one is missing.
std::string path_append(std::string_view directory, std::string_view name);

std::string path_fix_slashes(std::string_view path); // "\" becomes "/"
