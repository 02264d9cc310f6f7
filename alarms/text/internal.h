// Inside alarms/text: its settings, the text of each record domain, and keywords.
#pragma once

#include "alarms/text/cache.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>

namespace text_capture {

inline constexpr int keywords = 32;

struct settings_record {
    template <std::size_t count> using words = std::array<sv_word, count>;

    char **keywords = nullptr, **values = nullptr; // read under sv_guard
    words<text_capture::keywords> comparisons{}, links{};
    words<text_channels> triggers{}, pulses{}, actions{};
    words<2 * text_channels> status{}; // when each one's last line came, then their counts
    sv_word takes_aux_text{1};
};
extern settings_record settings;

text_cache &cache_of(rec_domain domain);

// ---------------------------------------------------------------- keywords

// What a line's keywords ask for: zone inputs and events.
void act_on_keywords(const captured_line &line);
void begin_ending_pulses();

// What follows the word in a line; none when it doesn't occur. "café" is in "CAFÉ", in every
// script.
std::optional<std::string> text_behind(std::string_view line, std::string_view word);

void add_page(); // display_text.cgi

} // namespace text_capture

// The text that was stored with a partition.
std::vector<captured_line> load_partition_text(fs_partition_id partition);
