#include "usb/keyboard/keys.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace {

constexpr std::uint32_t released = 0x80000000;

// PC key numbers of the keys from A (4) on.
constexpr std::uint8_t first_key = 4;
constexpr std::array<std::uint8_t, 112> key_codes = {
    30, 48,  46,  32,  18,  33,  34,  35,  23,  36,  37,  38,  50,  49,  24,  25,      // A to P
    16, 19,  31,  20,  22,  47,  17,  45,  21,  44,                                    // Q to Z
    2,  3,   4,   5,   6,   7,   8,   9,   10,  11,                                    // 1 to 0
    28, 1,   14,  15,  57,  12,  13,  26,  27,  43,  43,  39,  40,  41,  51,  52,  53, // Enter to /
    58, 59,  60,  61,  62,  63,  64,  65,  66,  67,  68,  87,  88,  // Caps, F1 to F12
    99, 70,  119, 110, 102, 104, 111, 107, 109, 106, 105, 108, 103, // Print to Up
    69, 98,  55,  74,  78,  96,  79,  80,  81,  75,  76,  77,  71,  72,  73,  82,  83, // the keypad
    86, 127, 116, 117, 183, 184, 185, 186, 187, 188, 189, 190, 191, 192, 193, 194,     // F13 to F24
};

// Those behind them, on keyboards of other countries; 0 for none.
constexpr std::array<std::uint8_t, 33> further_codes = {
    134, 138, 130, 132, 128, 129, 131, 137, 133, 135, 136, 113, 115, 114, // Open to Volume Down
    0,   0,   0,   121, 0,                                                // the keypad's comma
    89,  93,  124, 92,  94,  95,  0,   0,   0,                            // in Brazil and Japan
    122, 123, 90,  91,  85, // those that change the writing
};

std::uint8_t code_of(std::uint8_t usage) {
    std::size_t place = usage - std::size_t{first_key};
    if (place < key_codes.size()) return key_codes[place];
    place -= key_codes.size();
    return place < further_codes.size() ? further_codes[place] : 0;
}

struct modifier {
    std::uint32_t flag; // in the events of other keys; a key without one has events of its own
    std::uint8_t code;
};
// Control, shift, alt and meta, first the left ones. In the order of their bits.
constexpr std::array<modifier, 8> modifiers = {{{1U << 17, 29},
                                                {1U << 16, 42},
                                                {1U << 18, 56},
                                                {0, 125},
                                                {1U << 20, 97},
                                                {1U << 19, 54},
                                                {1U << 21, 100},
                                                {0, 126}}};

std::uint32_t flags_of(std::uint8_t pressed) {
    std::uint32_t flags = 0;
    for (std::size_t i = 0; i < modifiers.size(); ++i)
        if ((pressed >> i & 1) != 0) flags |= modifiers[i].flag;
    return flags;
}

} // namespace

void key_decoder::press_modifiers(std::uint8_t now) {
    const unsigned changed = now ^ last_[0];
    last_[0] = now;
    for (std::size_t i = 0; i < modifiers.size(); ++i)
        if ((changed >> i & 1) != 0 && modifiers[i].flag == 0)
            tell_(modifiers[i].code | flags_of(now) | ((now >> i & 1) != 0 ? 0 : released));
}

void key_decoder::press(std::uint8_t usage, bool down) {
    const std::uint8_t code = code_of(usage);
    if (code == 0) {
        if (!unknown_.test(usage)) log_printf(LOG_DEBUG, "Unknown key (scancode 0x%x)\n", usage);
        unknown_.set(usage);
        return;
    }
    tell_(code | flags_of(last_[0]) | (down ? 0 : released));
}

void key_decoder::decode(std::span<const std::uint8_t> report) {
    constexpr std::size_t keys_at = 2;
    constexpr std::uint8_t too_many_keys = 1;
    if (report.size() <= keys_at || report[keys_at] == too_many_keys) return;
    const auto now = report.first(std::min(report.size(), report_size)).subspan(keys_at);
    const auto before = std::span(last_).subspan(keys_at);
    press_modifiers(report[0]);
    const auto tell_of = [this](auto keys, auto missing_in, bool down) {
        for (const std::uint8_t each : keys)
            if (each >= first_key && std::ranges::count(missing_in, each) == 0) press(each, down);
    };
    tell_of(before, now, false);
    tell_of(now, before, true);
    std::ranges::fill(before, std::uint8_t{0});
    std::ranges::copy(now, before.begin());
}
