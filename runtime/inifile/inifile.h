// The ini files that people write for the unit: "[section]" lines, each with the lines that belong
// to it. What these mean is their service's business.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct ini_section {
    std::string name; // never empty; blanks around it don't count
    std::vector<std::string> lines;
};

// Lines end in CR, LF or both, and a zero byte ends the text. Lines that begin with "#" are
// comments. What stands before the first section, or below one without a name, is left out.
std::vector<ini_section> ini_sections(std::string_view text);

// Every line that isn't empty.
std::vector<std::string> text_lines(std::string_view text);
