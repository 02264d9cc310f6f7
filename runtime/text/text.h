// Text helpers that every service uses: comparing without regard to case, copying into fixed
// fields, trimming, numbers, lists of numbers and UTF-8.
//
// For every context. Only a-z and A-Z count as letters. A view that a function returns points into
// its argument.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <ctime>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- comparing and finding

// Negative, 0 or positive, without regard to case.
int stricmp(std::string_view a, std::string_view b);
// Of the first n characters; the sign is that of the characters as they stand.
int strnicmp(std::string_view a, std::string_view b, std::size_t n);

// Where the word begins, without regard to case; null when it doesn't occur.
const char *stristr(std::string_view text, std::string_view word);
// The same in the part before `stop`.
const char *str_find_nocase(std::string_view text, std::string_view word, char stop);
// Every byte counts, 0 included.
const void *mem_search(const void *buffer, std::size_t length, const void *pattern,
                       std::size_t pattern_length);

// ---------------------------------------------------------------- copying

std::string str_lower_copy(std::string_view text);
std::string str_upper_copy(std::string_view text);

// Into a field of fixed size. What doesn't fit is cut; the end mark is always there.
void strncpy_term(std::span<char> field, std::string_view text);
// Into a field that has an end mark only when there is room for one.
void strncpy_lower(std::span<char> field, std::string_view text);
void strncpy_upper(std::span<char> field, std::string_view text);

// ---------------------------------------------------------------- trimming, padding, splitting

inline constexpr std::string_view white_space = " \t\r\n\v\f";

std::string_view str_trim_left_set(std::string_view text, std::string_view set);
std::string_view str_trim_right_set(std::string_view text, std::string_view set);
std::string_view str_strip_chars(std::string_view text, std::string_view set); // both ends
std::string_view str_trim_left(std::string_view text);
std::string_view str_trim_right(std::string_view text);
std::string_view str_trim(std::string_view text);
std::size_t str_count_trailing_set(std::string_view text, std::string_view set);
std::string str_pad_right(std::string_view text, char character, std::size_t width);

// The parts between the marks; a mark at the end begins none.
std::vector<std::string> str_split(std::string_view text, char mark);

// As printf writes it, whole.
std::string str_printf(const char *format, ...) __attribute__((format(printf, 1, 2)));
std::string str_vprintf(const char *format, std::va_list arguments)
    __attribute__((format(printf, 1, 0)));

// True for an empty text.
bool str_is_digits(std::string_view text);
bool str_is_hex(std::string_view text);

// ---------------------------------------------------------------- numbers

// A positive width fills up with zeros, behind the sign; a negative one with blanks at the end.
std::string int_to_dec_str(std::int32_t value, int width);
std::string uint_to_hex_str(std::uint32_t value, int width); // upper case
// "1,234,567"; a separator of 0 is none.
std::string u64_to_dec_grouped(std::uint64_t value, char separator);

// "1.2 (34.5678) name 2024-05-06 07:08". A development build is marked " dev" in place of `suffix`.
std::string version_date_str(std::uint32_t version, const char *suffix, const char *build_name,
                             const std::tm &built);
constexpr bool version_is_development(std::uint32_t version) {
    return (version >> 16 & 1) != 0;
}

// ---------------------------------------------------------------- lists of numbers
//
// "1-4,7": what users write for cameras and alarms. Item n is bit n - 1 of a 64-bit set. What isn't
// a number is passed over.

int list_string_max(std::string_view list); // 0 when it names none
bool list_string_contains(std::string_view list, int number);
std::uint64_t list_string_to_mask64(std::string_view list);
std::uint64_t list_string_and_mask64(std::string_view list, std::uint64_t set);
std::string mask64_to_list_string(std::uint64_t set);
// Into `size` characters; items that don't fit are left out.
void mask64_to_list_string_n(char *list, std::uint64_t set, std::size_t size);

// ---------------------------------------------------------------- UTF-8

inline constexpr char32_t utf8_replacement = 0xFFFD;

// Takes the first character off `text`, which isn't empty. A byte that belongs to none gives
// utf8_replacement.
char32_t utf8_next(std::string_view &text);
void utf8_append(std::string &text, char32_t character);
std::u32string utf8_to_codepoints(std::string_view text);
// The longest beginning of at most `size` bytes that ends with a whole character.
std::string_view utf8_cut(std::string_view text, std::size_t size);
