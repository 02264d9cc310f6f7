#include "runtime/text/text.h"

#include <algorithm>
#include <cstdio>

namespace {

constexpr char upper(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}
constexpr char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

// The end of a text compares as the character 0.
int character_at(std::string_view text, std::size_t at) {
    return at < text.size() ? static_cast<unsigned char>(text[at]) : 0;
}

std::size_t first_difference(std::string_view a, std::string_view b) {
    const auto equal = [](char x, char y) { return upper(x) == upper(y); };
    return static_cast<std::size_t>(
        std::mismatch(a.begin(), a.end(), b.begin(), b.end(), equal).first - a.begin());
}

template <typename Convert>
void copy_converted(std::span<char> field, std::string_view text, Convert convert) {
    text = text.substr(0, field.size());
    std::transform(text.begin(), text.end(), field.begin(), convert);
    if (text.size() < field.size()) field[text.size()] = 0;
}

template <typename Convert> std::string converted(std::string_view text, Convert convert) {
    std::string copy(text);
    std::transform(copy.begin(), copy.end(), copy.begin(), convert);
    return copy;
}

} // namespace

int stricmp(std::string_view a, std::string_view b) {
    const std::size_t at = first_difference(a, b);
    return upper(static_cast<char>(character_at(a, at))) -
           upper(static_cast<char>(character_at(b, at)));
}

int strnicmp(std::string_view a, std::string_view b, std::size_t n) {
    a = a.substr(0, n);
    b = b.substr(0, n);
    const std::size_t at = first_difference(a, b);
    return character_at(a, at) - character_at(b, at);
}

const char *stristr(std::string_view text, std::string_view word) {
    const auto found = std::search(text.begin(), text.end(), word.begin(), word.end(),
                                   [](char x, char y) { return upper(x) == upper(y); });
    return found != text.end() || word.empty() ? text.data() + (found - text.begin()) : nullptr;
}

const char *str_find_nocase(std::string_view text, std::string_view word, char stop) {
    return stristr(text.substr(0, text.find(stop)), word);
}

const void *mem_search(const void *buffer, std::size_t length, const void *pattern,
                       std::size_t pattern_length) {
    const std::string_view bytes(static_cast<const char *>(buffer), length);
    const std::size_t at = bytes.find({static_cast<const char *>(pattern), pattern_length});
    return at != bytes.npos ? bytes.data() + at : nullptr;
}

std::string str_lower_copy(std::string_view text) {
    return converted(text, lower);
}
std::string str_upper_copy(std::string_view text) {
    return converted(text, upper);
}

void strncpy_term(std::span<char> field, std::string_view text) {
    if (field.empty()) return;
    field[text.copy(field.data(), field.size() - 1)] = 0;
}

void strncpy_lower(std::span<char> field, std::string_view text) {
    copy_converted(field, text, lower);
}

void strncpy_upper(std::span<char> field, std::string_view text) {
    copy_converted(field, text, upper);
}

std::string_view str_trim_left_set(std::string_view text, std::string_view set) {
    return text.substr(std::min(text.find_first_not_of(set), text.size()));
}

std::string_view str_trim_right_set(std::string_view text, std::string_view set) {
    return text.substr(0, text.find_last_not_of(set) + 1);
}

std::string_view str_strip_chars(std::string_view text, std::string_view set) {
    return str_trim_left_set(str_trim_right_set(text, set), set);
}

std::string_view str_trim_left(std::string_view text) {
    return str_trim_left_set(text, white_space);
}
std::string_view str_trim_right(std::string_view text) {
    return str_trim_right_set(text, white_space);
}
std::string_view str_trim(std::string_view text) {
    return str_strip_chars(text, white_space);
}

std::vector<std::string> str_split(std::string_view text, char mark) {
    std::vector<std::string> parts;
    while (!text.empty()) {
        const std::string &part = parts.emplace_back(text.substr(0, text.find(mark)));
        text.remove_prefix(std::min(part.size() + 1, text.size()));
    }
    return parts;
}

std::size_t str_count_trailing_set(std::string_view text, std::string_view set) {
    return text.size() - str_trim_right_set(text, set).size();
}

std::string str_pad_right(std::string_view text, char character, std::size_t width) {
    std::string padded(text);
    if (padded.size() < width) padded.resize(width, character);
    return padded;
}

std::string str_printf(const char *format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    std::string text = str_vprintf(format, arguments);
    va_end(arguments);
    return text;
}

std::string str_vprintf(const char *format, std::va_list arguments) {
    std::va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    std::string text(length > 0 ? static_cast<std::size_t>(length) + 1 : 1, '\0');
    std::vsnprintf(text.data(), text.size(), format, arguments);
    text.pop_back();
    return text;
}

bool str_is_digits(std::string_view text) {
    return text.find_first_not_of("0123456789") == text.npos;
}

bool str_is_hex(std::string_view text) {
    return text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}
