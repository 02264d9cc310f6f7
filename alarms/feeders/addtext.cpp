// The last lines of each channel.
#include "alarms/feeders/feeders.h"

#include "alarms/feeders/internal.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

namespace feeders {

namespace {

constexpr std::size_t most_lines = 10;
constexpr std::size_t longest_text = 80;
constexpr std::uint32_t last_number = 0x3FFFFFFF;

sv_int text_timeout;
sv_word line_length{longest_text};
sv_word line_count{most_lines};

struct text_line {
    std::uint32_t number = 0;
    std::string text; // without its end
    bool is_begun = false;
};

struct channel {
    std::array<text_line, most_lines> lines;
    std::size_t current = 0;
    std::uint32_t number = 0; // of the current line
    std::uint64_t changed = 0;
    bool has_new = false;
    std::uint32_t first_new = 0;
    std::uint32_t new_count = 0;
};

std::mutex lock;
std::array<channel, most_channels> channels;

std::size_t lines_kept() {
    return std::clamp<std::size_t>(line_count, 1, most_lines);
}

void close_line(channel &own) {
    ++own.new_count;
    own.number = own.number == last_number ? 0 : own.number + 1;
    own.current = (own.current + 1) % lines_kept();
    own.lines[own.current] = {};
}

void write_comment(int camera, std::string &text, std::uint32_t *flags) {
    constexpr std::uint32_t has_new_text = 8;
    if (stream_addtext_get(camera - 1, text, true) && flags != nullptr) *flags |= has_new_text;
}

} // namespace

void register_text_variables() {
    const sv_definition table[] = {
        {"text_timeout", SV_SIGNED, &text_timeout, 4, 1, nullptr,
         "Seconds after which captured text leaves the pictures, 0 for never"},
        {"text_line_length", SV_UNSIGNED, &line_length, 4, 1, nullptr,
         "Characters of a line of it, up to 80"},
        {"text_nlines", SV_UNSIGNED, &line_count, 4, 1, nullptr, "Lines of it, up to 10"},
    };
    sv_register(SV_TEXT, table);
}

void show_text_with_pictures() {
    vidfncs_set_comment_writer(COMMENT_TEXT_HINTS, write_comment);
}

std::string one_line(std::string_view text) {
    std::string line(text);
    std::ranges::replace_if(
        line, [](char each) { return static_cast<unsigned char>(each) < ' '; }, ' ');
    return line;
}

} // namespace feeders

using namespace feeders;

bool stream_addtext_add(int number, std::string_view text) {
    if (number < 0 || number >= most_channels) {
        log_printf(LOG_DEBUG,
                   "STREAM_ADDTEXT: attempting to add text for non-existant channel %d\n", number);
        return false;
    }
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    const bool is_whole = text.ends_with('\n');
    const std::string added = one_line(str_trim_right_set(text, "\r\n"));
    const std::size_t length = std::clamp<std::size_t>(line_length, 1, longest_text);

    const std::lock_guard hold(lock);
    channel &own = channels[static_cast<std::size_t>(number)];
    if (!std::exchange(own.has_new, true)) {
        own.first_new = own.number;
        own.new_count = 0;
    }
    own.changed = timer_get_ticks64();
    text_line &line = own.lines[own.current];
    line.number = own.number;
    line.is_begun = true;
    const std::size_t room = length - std::min(length, line.text.size());
    line.text += added.substr(0, room);
    if (is_whole || added.size() > room) close_line(own);
    return true;
}

bool stream_addtext_get(int number, std::string &text, bool hint) {
    if (number < 0 || number >= most_channels) return false;
    const std::lock_guard hold(lock);
    channel &own = channels[static_cast<std::size_t>(number)];
    const std::int32_t timeout = text_timeout;
    if (timeout > 0 && timer_get_ticks64() - own.changed >= std::uint64_t(timeout) * 1000) {
        own.lines = {};
        own.has_new = false;
    }
    const bool tells_new = hint && own.has_new;
    if (tells_new) {
        text += str_printf("Texthint: %u %u\n", own.first_new, own.new_count);
        own.has_new = false;
    }
    const std::size_t count = lines_kept();
    for (std::size_t i = 0; i < count; ++i) {
        const text_line &line = own.lines[(own.current + i) % count];
        if (line.is_begun) text += str_printf("Text: %u : %s\n", line.number, line.text.c_str());
    }
    return tells_new;
}
