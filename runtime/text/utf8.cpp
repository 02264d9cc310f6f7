#include "runtime/text/text.h"

#include <bit>

namespace {

constexpr bool continues(char byte) {
    return (byte & 0xC0) == 0x80;
}

// The smallest character that needs so many bytes; a longer form of a smaller one is malformed.
constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};

} // namespace

char32_t utf8_next(std::string_view &text) {
    const auto first = static_cast<std::uint8_t>(text.front());
    const int ones = std::countl_one(first);
    const std::size_t size = ones == 0 ? 1 : static_cast<std::size_t>(ones);
    char32_t character = first & (0xFFU >> (ones + 1));
    bool whole = ones != 1 && size <= 4 && size <= text.size();
    for (std::size_t i = 1; whole && i < size; ++i) {
        whole = continues(text[i]);
        character = character << 6 | (static_cast<std::uint8_t>(text[i]) & 0x3F);
    }
    const bool surrogate = character >= 0xD800 && character <= 0xDFFF;
    if (!whole || surrogate || character > 0x10FFFF || character < smallest[size]) {
        text.remove_prefix(1);
        return utf8_replacement;
    }
    text.remove_prefix(size);
    return character;
}

void utf8_append(std::string &text, char32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    const int continuations = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    text +=
        static_cast<char>((0xFF00 >> (continuations + 1) & 0xFF) | character >> 6 * continuations);
    for (int i = continuations - 1; i >= 0; --i)
        text += static_cast<char>(0x80 | (character >> 6 * i & 0x3F));
}

std::u32string utf8_to_codepoints(std::string_view text) {
    std::u32string characters;
    while (!text.empty()) characters += utf8_next(text);
    return characters;
}

std::string_view utf8_cut(std::string_view text, std::size_t size) {
    if (text.size() <= size) return text;
    // A run of more than three continuing bytes belongs to no character.
    for (int back = 0; back < 3 && size > 0 && continues(text[size]); ++back) --size;
    return text.substr(0, size);
}
