// Inside alarms/feeders.
#pragma once

#include <string>
#include <string_view>

namespace feeders {

inline constexpr int most_channels = 32;

void register_text_variables();
void show_text_with_pictures();
void show_documents_with_pictures();

// Pictures carry whole lines, and nobody shall add one of another kind.
std::string one_line(std::string_view text);

} // namespace feeders
