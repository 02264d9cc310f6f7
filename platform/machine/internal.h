// What the files of this module share.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace machine {

// The machine file's entries in their order, "section.key" and value.
using entry_list = std::vector<std::pair<std::string, std::string>>;

extern const char *const default_machine_file;

// Null, with a message on standard error, when a line can't be understood.
std::optional<entry_list> parse_machine_file(const std::string &path, std::string_view text);

const entry_list &entries();

// Bytes for "512", "64K", "2G".
std::optional<std::int64_t> parse_number(std::string_view text);

// Sets up what has a file in the home folder. False with a message on standard error.
bool open_storage();
bool open_drives();
bool check_cameras();
bool check_monitor();
bool check_network();
void check_usb(); // only tells: a unit records without its keypad

// Says on standard error why the unit can't start.
bool complain(const std::string &what);

} // namespace machine
