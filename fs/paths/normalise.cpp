#include "fs/paths/lognames.h"
#include "fs/paths/paths.h"

#include "runtime/threads/errors.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_path = fs_path_size - 2;
constexpr auto nowhere = std::string_view::npos;

thread_local std::string current_directory;

// "C:\data" and "/hdd0:data" name a drive. Any later colon is an ordinary character.
int expand_drive(std::string &path) {
    const std::size_t colon = path.find(':');
    if (colon == nowhere) return 0;
    const bool rooted = path.starts_with('/');
    if (colon > path.find('/', rooted ? 1 : 0)) return 0;
    if (colon == (rooted ? 1U : 0U)) return -OS_EINVAL;
    const bool joined = path.substr(colon + 1, 1) == "/" || (rooted && colon + 1 == path.size());
    path.replace(colon, 1, joined ? "" : "/");
    if (!rooted) path.insert(0, 1, '/');
    return 0;
}

// The file systems ignore blanks at the end of a name, so ".. " means ".." to them.
std::string_view without_blanks(std::string_view name) {
    return name.substr(0, name.find_last_not_of(' ') + 1);
}

// Also drops empty components; a '/' at the end stays, since it tells a folder from a pattern.
std::string resolve_dots(std::string_view path) {
    std::string resolved;
    resolved.reserve(path.size());
    for (std::size_t begin = 0; begin < path.size();) {
        const std::size_t end = std::min(path.find('/', begin), path.size());
        const std::string_view name = path.substr(begin, end - begin);
        begin = end + 1;
        const std::string_view plain = without_blanks(name);
        if (plain == "..") {
            resolved.resize(resolved.empty() ? 0 : resolved.rfind('/'));
        } else if (!name.empty() && plain != ".") {
            resolved.append(1, '/').append(name);
        }
    }
    if (path.ends_with('/') || resolved.empty()) resolved += '/';
    return resolved;
}

bool is_printable(char c) {
    return c >= ' ' && c <= '~';
}

} // namespace

std::string fs_current_directory() {
    return current_directory.empty() ? "/" : current_directory;
}

void fs_set_current_directory(std::string_view normalised) {
    current_directory = normalised;
}

int fs_normalise_path(char *out, const char *path) {
    std::string name(path);
    if (name.empty()) return -OS_ENOENT;
    if (name.size() > longest_path) return -OS_ENAMETOOLONG;
    std::ranges::replace(name, '\\', '/');
    if (!std::ranges::all_of(name, is_printable)) return -OS_EINVAL;
    if (const int status = expand_drive(name); status < 0) return status;
    if (!name.starts_with('/')) name.insert(0, current_directory + '/');

    const bool replaced = fs_replace_logname(name);
    std::string resolved = resolve_dots(name);
    // "/x/../application" names a logical name as well.
    if (!replaced && resolved != name && fs_replace_logname(resolved))
        resolved = resolve_dots(resolved);
    if (resolved.size() > longest_path) return -OS_ENAMETOOLONG;
    out[resolved.copy(out, longest_path)] = '\0';
    return 0;
}
