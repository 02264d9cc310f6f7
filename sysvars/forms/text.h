// The text of form files.
#pragma once

#include "sysvars/registry/sysvars.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace forms {

// A line for a variable that nobody has registered, or for elements that it lacks here, as it
// stands in the form.
struct kept_line {
    std::string name; // without an element
    std::string text; // without its end
};

// What every reader of these files takes, without the line's end.
inline constexpr std::size_t longest_line = 32 * 1024 - 3;

// A form's fixed length: what the text leaves is filled with zeros.
inline constexpr std::size_t file_size = 512 * 1024;

// The master form's text. Lines whose variables have their own value by now are dropped from
// `kept`. The variables are locked for a few at a time.
std::string build_master(std::uint32_t write_time, std::vector<kept_line> &kept);

// Appends a variable, on several lines where one would be too long.
void append_lines(std::string &text, const sysvar_entry &variable);

enum class apply_to {
    all,
    late, // what awaits its stored value
    one,
};

struct filter {
    apply_to which = apply_to::all;
    std::string_view name = {};   // of the one
    bool from_peripheral = false; // what the unit says isn't news to it, or to anybody
};

struct outcome {
    int set = 0;
    int refused = 0;
};

// Sets the variables that the text names. The first few lines that are damaged or refused are
// named in the log, and lines of unknown variables are added to `unknown` if it is given.
outcome apply(std::string_view text, const char *source, filter wanted,
              std::vector<kept_line> *unknown);

// What a line says of elements that the variable lacks, since this unit has fewer cameras than the
// one that wrote it; none when it has them all.
std::optional<kept_line> beyond(const kept_line &line, const sysvar_entry &variable);

// Puts newly read lines behind the old ones, as readers apply them, and drops those that they
// replace.
void keep(std::vector<kept_line> &kept, const std::vector<kept_line> &added);

// Nothing of the text came, or only the zeros that fill it up: an upload broke off, or the power
// failed.
bool is_blank(std::string_view text);
// That, or a form of a unit whose last line has no end.
bool is_cut(std::string_view text);

// When the form was written; none in a text without that line, which is no whole form.
std::optional<std::uint32_t> write_time(std::string_view text);
// A whole form, as if it had been written then.
std::string with_write_time(std::string text, std::uint32_t seconds);

} // namespace forms
