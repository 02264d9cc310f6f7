/*
 * Decides which names are allowed, compares them, and turns them into the bytes of short entries
 * and long-name slots and back. A name that passes `is_valid_short_name` goes through
 * `plain_short_name`; others get a numbered short name, and their full spelling is cut into pieces
 * by `store_piece`. Those pieces carry the checksum of the short name, which ties them to their
 * entry. Comparing, hashing and matching fold case by the same function, so they agree on which
 * names are equal.
 */
#include "fs/fat/names.h"

#include <algorithm>
#include <charconv>
#include <cstdint>

namespace fat {

namespace {

constexpr std::string_view not_in_short_names = ",;=+[]*?<>|\":/\\";
constexpr std::string_view not_in_long_names = "\\/:*?\"<>|";
constexpr std::array<std::string_view, 12> devices{"CON",  "PRN",  "NUL",  "AUX",  "LPT1", "LPT2",
                                                   "LPT3", "LPT4", "COM1", "COM2", "COM3", "COM4"};

constexpr std::size_t base_size = 8;
constexpr std::size_t extension_size = 3;

// Where the characters of a long name's piece stand in its slot.
constexpr std::array<std::uint8_t, name_piece> piece_offsets{1,  3,  5,  7,  9,  14, 16,
                                                             18, 20, 22, 24, 28, 30};

// Leaves the locale out of it, so bytes above 127 stay as they are.
char upper(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

// What paths can hold. A file with any other character is only reached by the name that `shown` or
// its short entry gives it.
bool is_printable(char c) {
    return c >= ' ' && c <= '~';
}

bool is_device(std::string_view name) {
    // "con " is a device as well, but "CON.TXT" isn't, because the name is compared with its
    // extension.
    name = name.substr(0, name.find_last_not_of(' ') + 1);
    return std::ranges::any_of(devices, [&](auto device) { return same_name(device, name); });
}

bool has_any(std::string_view name, std::string_view characters) {
    return name.find_first_of(characters) != name.npos;
}

std::string_view without_leading_dots(std::string_view name) {
    // For a name of nothing but dots and spaces the search gives npos, and the bound turns that
    // into an empty view instead of an exception.
    return name.substr(std::min(name.find_first_not_of(" ."), name.size()));
}

// The characters of `part` as short names can hold them, at most `most`.
std::string shortened(std::string_view part, std::size_t most, std::string_view left_out) {
    std::string result;
    for (const char c : part) {
        if (result.size() == most) break;
        // Characters left out take no place: "a b" gives "AB", while the '+' of "a+b" becomes '_'
        // and counts.
        if (left_out.find(c) != left_out.npos) continue;
        const bool allowed =
            is_printable(c) && not_in_short_names.find(c) == not_in_short_names.npos;
        result += allowed ? upper(c) : '_';
    }
    return result;
}

short_name padded(std::string_view base, std::string_view extension) {
    short_name name;
    name.fill(' ');
    std::ranges::copy(base.substr(0, base_size), name.begin());
    std::ranges::copy(extension.substr(0, extension_size), name.begin() + base_size);
    return name;
}

} // namespace

// ---------------------------------------------------------------- what is allowed

bool is_valid_component(std::string_view name) {
    return !name.empty() && name.front() != ' ' && !has_any(name, not_in_long_names);
}

bool is_valid_long_name(std::string_view name) {
    constexpr std::size_t most = 255;
    // " . ." counts as 0 characters and is refused.
    const std::size_t counted = without_leading_dots(name).size();
    return counted > 0 && counted <= most && !is_device(name) && !has_any(name, not_in_long_names);
}

bool is_valid_short_name(std::string_view name) {
    // Without a dot the whole name is the base and the extension is empty. ".profile" fails on its
    // empty base, "a.b.c" on the dot in its extension.
    const std::size_t dot = std::min(name.find('.'), name.size());
    const std::string_view extension = name.substr(std::min(dot + 1, name.size()));
    return dot > 0 && dot <= base_size && extension.size() <= extension_size &&
           !has_any(extension, ".") && !has_any(name, not_in_short_names) && !has_any(name, " ") &&
           !is_device(name);
}

// ---------------------------------------------------------------- comparing

std::string_view significant(std::string_view name) {
    // When nothing is left, npos + 1 wraps to 0 and the result is empty.
    return name.substr(0, name.find_last_not_of(" .") + 1);
}

bool same_name(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, upper, upper);
}

std::size_t hash_of(std::string_view name) {
    std::size_t hash = 0xCBF29CE484222325;
    // Case is folded as in `same_name`, so names that are equal there hash alike.
    for (const char c : name) hash = (hash ^ static_cast<unsigned char>(upper(c))) * 0x100000001B3;
    return hash;
}

bool matches(std::string_view pattern, std::string_view name) {
    // Has to be decided here, because below the dot in "*.*" would demand one in the name.
    if (pattern == "*" || pattern == "*.*") return true;
    // A star takes no dot, so only the latest one may have to take more.
    std::size_t after_star = pattern.npos;
    std::size_t star_taken = 0;
    std::size_t p = 0;
    std::size_t n = 0;
    // On a mismatch the latest star takes one character more and the pattern resumes behind it.
    // "**b" against "aab": the second star takes 'a' twice, then 'b' fits. "a*" against "a.txt"
    // fails, since the star would have to take the dot. A '?' takes any one character, even a dot,
    // but not the end.
    while (n < name.size() || p < pattern.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            after_star = ++p;
            star_taken = n;
        } else if (p < pattern.size() && n < name.size() &&
                   (pattern[p] == '?' || upper(pattern[p]) == upper(name[n]))) {
            ++p;
            ++n;
        } else if (after_star != pattern.npos && star_taken < name.size() &&
                   name[star_taken] != '.') {
            p = after_star;
            n = ++star_taken;
        } else {
            return false;
        }
    }
    return true;
}

// ---------------------------------------------------------------- short names

std::string shown(const short_name &name) {
    const std::string_view all(name.data(), name.size());
    const auto trimmed = [](std::string_view part) {
        return part.substr(0, part.find_last_not_of(' ') + 1);
    };
    std::string result(trimmed(all.substr(0, base_size)));
    const std::string_view extension = trimmed(all.substr(base_size));
    // The first byte of a deleted entry stands for the character with the same code.
    if (!result.empty() && result[0] == 0x05) result[0] = static_cast<char>(slot::deleted);
    // Without an extension there is no dot either: "PROFIL~1".
    if (!extension.empty()) result.append(".").append(extension);
    for (char &c : result)
        if (!is_printable(c) || not_in_long_names.find(c) != not_in_long_names.npos) c = '_';
    return result;
}

short_name plain_short_name(std::string_view name) {
    // Splits at the first dot, which is the only one in a valid short name. Others belong in
    // `numbered_short_name`, which splits at the last.
    const std::size_t dot = std::min(name.find('.'), name.size());
    return padded(shortened(name.substr(0, dot), base_size, ""),
                  shortened(name.substr(std::min(dot + 1, name.size())), extension_size, ""));
}

short_name numbered_short_name(std::string_view name, unsigned number) {
    constexpr std::size_t kept = 6;
    name = without_leading_dots(name);
    // Leading dots are gone by now, so ".profile" has no extension here. "archive.tar.gz" splits
    // into "archive.tar" and "gz", and the base loses its inner dot.
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    const std::string base = shortened(name.substr(0, dot), kept, " .");
    const std::string extension =
        shortened(name.substr(std::min(dot + 1, name.size())), extension_size, " ");

    std::array<char, 12> tail{'~'};
    const char *const end = std::to_chars(tail.data() + 1, tail.data() + tail.size(), number).ptr;
    const std::string_view suffix(tail.data(), static_cast<std::size_t>(end - tail.data()));
    // The longer the number, the less of the base stays: "~1" leaves the six characters of
    // "LONGFI", "~1234" only three, which gives "LON~1234". Up to seven digits fit beside the '~'.
    return padded(base.substr(0, base_size - suffix.size()).append(suffix), extension);
}

unsigned number_in(const short_name &name) {
    unsigned number = 0;
    const char *const end = name.data() + base_size;
    const char *const mark = std::find(name.data(), end, '~');
    // Reading ends at the padding or at the end of the base. Without a digit behind the mark
    // `number` stays 0.
    if (mark != end) std::from_chars(mark + 1, end, number);
    return number;
}

std::uint8_t checksum(const short_name &name) {
    // Turns the sum right by one bit within eight, so 1 becomes 0x80, and adds the next byte. All
    // 11 bytes count, padding included.
    unsigned sum = 0;
    for (const char c : name)
        sum = (((sum & 1) << 7 | sum >> 1) + static_cast<unsigned char>(c)) & 0xFF;
    return static_cast<std::uint8_t>(sum);
}

// ---------------------------------------------------------------- long names

unsigned pieces_of(std::string_view name) {
    // The end always has its place, so a name of 13 characters takes two pieces.
    return static_cast<unsigned>(name.size() + name_piece) / name_piece;
}

void store_piece(slot into, std::string_view name, unsigned piece, std::uint8_t sum) {
    std::uint8_t *const at = into.bytes();
    std::fill_n(at, slot_size, std::uint8_t{0});
    // Pieces count from 1, and the one with the end of the name is flagged as the last.
    at[0] = static_cast<std::uint8_t>(piece == pieces_of(name) ? piece | last_piece : piece);
    into.set_attributes(attr_long_name);
    at[13] = sum;
    std::size_t next = std::size_t{piece - 1} * name_piece;
    for (const std::uint8_t offset : piece_offsets) {
        // Right behind the name stands one 0, then 0xFFFF. For 13 characters, piece 2 starts at
        // `next` = 13 and so holds the 0 and twelve fillers.
        const std::uint16_t unused = next == name.size() ? 0 : 0xFFFF;
        // Through unsigned char, 0xE9 is stored as 0x00E9 and not with its sign extended.
        bytes::store_le16(at + offset,
                          next < name.size() ? static_cast<unsigned char>(name[next]) : unused);
        ++next;
    }
}

bool read_piece(slot from, std::string &name) {
    for (const std::uint8_t offset : piece_offsets) {
        const std::uint16_t code = bytes::load_le16(from.bytes() + offset);
        if (code == 0) return true;
        const char c = static_cast<char>(code);
        // The code has to be checked as well as the character: 0x0141 cut to eight bits would pass
        // for 'A'. On false, `name` keeps what was added so far.
        if (code > 0xFF || !is_printable(c) || not_in_long_names.find(c) != not_in_long_names.npos)
            return false;
        name += c;
    }
    return true;
}

} // namespace fat
