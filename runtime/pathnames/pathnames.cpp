#include "runtime/pathnames/pathnames.h"

#include "runtime/text/text.h"

#include <algorithm>

namespace {

constexpr std::size_t longest_part = 59;
constexpr std::size_t longest_path = 255;
constexpr std::string_view separators = "/\\";

constexpr bool is_separator(char c) {
    return separators.find(c) != separators.npos;
}

std::string part(std::string_view text) {
    return std::string(text.substr(0, longest_part));
}

std::string whole(std::initializer_list<std::string_view> parts) {
    std::string path;
    for (const std::string_view each : parts) path += each;
    path.resize(std::min(path.size(), longest_path));
    return path;
}

// Where the file name begins: behind the drive and the last separator.
std::size_t name_position(std::string_view path) {
    const std::size_t drive = path.find(':') + 1;
    const std::size_t directory = path.find_last_of(separators) + 1;
    return std::max(drive, directory);
}

} // namespace

std::string path_drive_name(std::string_view path) {
    path = str_strip_chars(path, separators);
    return part(path.substr(0, path.find(':')));
}

std::string path_get_drive(std::string_view path) {
    if (const std::size_t colon = path.find(':'); colon != path.npos)
        return part(path.substr(0, colon + 1));
    if (path.empty() || !is_separator(path.front())) return {};
    path.remove_prefix(1);
    return part(whole({"/", path.substr(0, path.find_first_of(separators))}));
}

std::string path_get_dir(std::string_view path) {
    return whole({path.substr(0, name_position(path))});
}

std::string path_get_filename(std::string_view path) {
    return part(path.substr(name_position(path)));
}

std::string path_get_extension(std::string_view path) {
    const std::string_view name = path.substr(name_position(path));
    const std::size_t dot = name.rfind('.');
    return dot != name.npos ? part(name.substr(dot + 1)) : std::string();
}

std::string path_set_extension(std::string_view path, std::string_view extension) {
    const std::string_view stem = path.substr(0, path.find('.', name_position(path)));
    if (extension.starts_with('.')) extension.remove_prefix(1);
    return whole({stem, extension.empty() ? "" : ".", extension.substr(0, longest_part)});
}

std::string path_join(std::string_view directory, std::string_view name) {
    if (directory.empty() || directory.ends_with(':')) return whole({directory, name});
    if (!name.empty() && is_separator(name.front())) name.remove_prefix(1);
    return whole({is_separator(directory.front()) ? "" : "/", directory,
                  is_separator(directory.back()) ? "" : "/", name});
}

std::string path_append(std::string_view directory, std::string_view name) {
    const bool ends = directory.ends_with('/') || directory.ends_with(':');
    return whole({directory, ends ? "" : "/", name});
}

std::string path_fix_slashes(std::string_view path) {
    std::string fixed(path);
    std::replace(fixed.begin(), fixed.end(), '\\', '/');
    return fixed;
}
