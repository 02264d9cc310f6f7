// Inside fs/isoimage: what a file may be called on a disc.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct iso_destination {
    std::vector<std::string> folders; // may hold "..", never ""
    std::string name;                 // with its version
};
// None for a path that a disc, or the unit when it reads the disc, has no way to express.
std::optional<iso_destination> iso_parse_destination(std::string_view path);
