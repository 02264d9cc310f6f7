#include "runtime/inifile/inifile.h"

#include <algorithm>
#include <optional>

namespace {

// Nothing for a line that isn't a section's first. Brackets in the value of a setting begin none:
// passwords may have them.
std::optional<std::string> section_name(const std::string &line) {
    const std::size_t open = line.find('[');
    if (line.find('=') < open) return std::nullopt;
    const std::size_t shut = open != line.npos ? line.find(']', open) : line.npos;
    if (shut == line.npos) return std::nullopt;
    const std::string name = line.substr(open + 1, shut - open - 1);
    const std::size_t first = name.find_first_not_of(" \t");
    if (first == name.npos) return "";
    return name.substr(first, name.find_last_not_of(" \t") - first + 1);
}

} // namespace

std::vector<std::string> text_lines(std::string_view text) {
    text = text.substr(0, text.find('\0'));
    std::vector<std::string> lines;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find_first_of("\r\n"), text.size());
        if (end > 0) lines.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

std::vector<ini_section> ini_sections(std::string_view text) {
    std::vector<ini_section> sections{{}}; // the first takes what belongs to none
    for (std::string &line : text_lines(text)) {
        if (line.starts_with('#')) continue;
        if (std::optional<std::string> name = section_name(line))
            sections.push_back({*std::move(name), {}});
        else
            sections.back().lines.push_back(std::move(line));
    }
    std::erase_if(sections, [](const ini_section &each) { return each.name.empty(); });
    return sections;
}
