/*
 * Turns the path that a caller wants for a file into folders and a name as they stand on a disc,
 * or into nothing if it breaks a rule. Length and characters are checked on the whole path, then
 * the folders and the name on their own. ".." is kept among the folders, for the caller to
 * resolve.
 */
#include "fs/isoimage/names.h"

#include "fs/paths/paths.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr std::size_t longest_name = 59; // with its version
constexpr std::string_view first_version = ";1";
// The unit reads discs below a mount point, "/!0123456789AB" while it verifies one.
constexpr std::size_t longest_path = fs_path_size - 20;

bool is_allowed(char c) {
    constexpr std::string_view signs = " !\"$%&'()*+,-./:;<=>?_";
    return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || signs.find(c) != signs.npos;
}

// "." and "..", also where somebody cuts the blanks behind them.
bool is_dots(std::string_view name) {
    name = str_trim_right_set(name, " ");
    return name.empty() || name == "." || name == "..";
}

bool is_version(std::string_view digits) {
    constexpr std::size_t most_digits = 5;
    // At most five digits, so atoi can't overflow.
    if (digits.empty() || digits.size() > most_digits || !str_is_digits(digits)) return false;
    const int version = std::atoi(std::string(digits).c_str());
    return version >= 1 && version <= 32767;
}

} // namespace

std::optional<iso_destination> iso_parse_destination(std::string_view path) {
    // Upper case comes first, since is_allowed knows no small letters.
    const std::string whole = str_upper_copy(path_fix_slashes(path));
    if (whole.size() > longest_path || !std::ranges::all_of(whole, is_allowed)) return {};
    iso_destination found;
    found.folders = str_split(whole, '/');
    if (found.folders.empty() || whole.ends_with('/')) return {};
    found.name = std::move(found.folders.back());
    found.folders.pop_back();
    std::erase_if(found.folders,
                  [](const std::string &each) { return each.empty() || each == "."; });
    for (const std::string &each : found.folders)
        if (each.size() > longest_name || (is_dots(each) && each != "..")) return {};

    const std::size_t mark = found.name.find(';');
    // Looks at the part before the version, so "..;1" is refused as well.
    if (is_dots(found.name.substr(0, mark))) return {};
    if (mark == found.name.npos)
        found.name += first_version;
    else if (!is_version(std::string_view(found.name).substr(mark + 1)))
        return {};
    // Checked once the version is there: 57 characters and ";1" make 59. A second ';' has already
    // failed as a version that isn't all digits.
    if (found.name.size() > longest_name) return {};
    return found;
}
