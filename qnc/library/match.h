// Inside qnc/library: texts and patterns. '*' stands for any run of characters, '?' and '%' for any
// one, and what follows a '\' for itself.
#pragma once

#include <string_view>

namespace qnc {

bool matches(std::string_view text, std::string_view pattern);
// Anywhere in the text, from the pattern's first character on.
bool contains_match(std::string_view text, std::string_view pattern);

} // namespace qnc
