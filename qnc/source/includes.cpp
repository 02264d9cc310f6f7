/*
 * Looks up what an #include asks for and gives back its path and text. qnc_find_include() takes
 * the quotes or brackets off the name, tries the folders in a fixed order and falls back on a
 * header built into the program, whose path is then its bare name. Not finding it gives an empty
 * result; a malformed name throws QNC_DIRECTIVE.
 */
#include "qnc/source/includes.h"

#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "qnc/errors/errors.h"
#include "qnc/library/headers.h"
#include "qnc/source/internal.h"
#include "qnc/source/source.h"
#include "runtime/logger/logger.h"
#include "runtime/turn/turn.h"

#include <algorithm>

namespace {

// Without its quotes or brackets.
std::string_view take_name(std::string_view quoted) {
    const char last = quoted.starts_with('"') ? '"' : '>';
    const auto belongs = [](char each) {
        return is_name_character(each) || each == '.' || each == '$' || each == '\\';
    };
    if (!quoted.starts_with('"') && !quoted.starts_with('<')) throw qnc_fault{QNC_DIRECTIVE, {}};
    quoted.remove_prefix(1);
    // '/' isn't among these characters, so "sub/x.h" throws. What stands behind the closing mark
    // is left unread.
    const auto end = std::ranges::find_if_not(quoted, belongs);
    if (end == quoted.end() || *end != last) throw qnc_fault{QNC_DIRECTIVE, {}};
    return quoted.substr(0, static_cast<std::size_t>(end - quoted.begin()));
}

std::optional<qnc_include> read(const std::string &path) {
    posix::stat_record found;
    // Whatever isn't a regular file counts as not found, so the search goes on to the next place.
    if (posix::stat(path.c_str(), &found) != 0 || (found.mode & posix::MODE_REG) == 0) return {};
    std::optional<std::string> text = fs_read_text(path.c_str());
    if (!text) return {};
    return qnc_include{path, std::move(*text)};
}

} // namespace

std::string qnc_folder() {
    return "/" + std::string(eeprom_boot.appdrive) + "/qnc/";
}

std::optional<qnc_include> qnc_find_include(std::string_view quoted, const std::string &from) {
    const std::string name(take_name(quoted));
    const turn_pause files;
    if (quoted.front() == '"') {
        // Beside the file that asks first: the current folder may be any.
        const std::string folder = from.substr(0, from.rfind('/') + 1);
        if (auto found = read(folder + name)) return found;
        if (auto found = read(name)) return found;
    }
    if (auto found = read(qnc_folder() + "include/" + name)) return found;
    if (const char *const own = qnc_header(name)) return qnc_include{name, own};
    log_printf(LOG_DEBUG, "PREPROC: failed stat %s\n", name.c_str());
    return {};
}
