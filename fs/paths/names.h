// Names in the file layer compare without regard to case, and tables of names are kept in that
// order. Used by the modules of fs/ only.
#pragma once

#include "runtime/text/text.h"

#include <cstddef>
#include <map>
#include <string>
#include <string_view>

struct fs_name_less {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return stricmp(a, b) < 0; }
};

template <typename value> using fs_name_map = std::map<std::string, value, fs_name_less>;

// The entry whose name is the path or its longest beginning that ends before a '/'.
template <typename map> auto fs_find_longest(map &table, std::string_view path) {
    for (std::size_t end = path.size(); end > 0 && end != std::string_view::npos;
         end = path.rfind('/', end - 1)) {
        const auto found = table.find(path.substr(0, end));
        if (found != table.end()) return found;
    }
    return table.end();
}
