// Names in the file layer compare without regard to case, and tables of names are kept in that
// order. Used by the modules of fs/ only.
#pragma once

#include <algorithm>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>

constexpr char fs_upper(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

struct fs_name_less {
    using is_transparent = void;
    constexpr bool operator()(std::string_view a, std::string_view b) const {
        return std::lexicographical_compare(
            a.begin(), a.end(), b.begin(), b.end(),
            [](char x, char y) { return fs_upper(x) < fs_upper(y); });
    }
};

constexpr bool fs_same_name(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return fs_upper(x) == fs_upper(y); });
}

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
