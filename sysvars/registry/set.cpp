// Setting from text: every type's way in.
#include "sysvars/registry/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cctype>
#include <charconv>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

namespace sysvars {

namespace {

// A number at the text's beginning, decimal or as "0x800", as people write masks; what follows it
// doesn't matter. `text` then begins behind it.
std::optional<std::int64_t> take_number(std::string_view &text) {
    text = str_trim_left(text);
    // from_chars takes a minus sign but no plus, so the plus is removed by hand.
    if (text.starts_with('+')) text.remove_prefix(1);
    // A digit must follow the prefix. A bare "0x" is therefore read as decimal 0, with the "x"
    // left behind it.
    const bool is_hex = text.size() > 2 && stricmp(text.substr(0, 2), "0x") == 0 &&
                        std::isxdigit(static_cast<unsigned char>(text[2])) != 0;
    if (is_hex) text.remove_prefix(2);
    std::int64_t value = 0;
    const auto [end, error] =
        std::from_chars(text.data(), text.data() + text.size(), value, is_hex ? 16 : 10);
    // Either there were no digits or the number is beyond 64 bits; the narrower limits of a type
    // are checked by fits.
    if (error != std::errc{}) return std::nullopt;
    text.remove_prefix(static_cast<std::size_t>(end - text.data()));
    return value;
}

// Signed and unsigned numbers of that many bits: masks are written either way.
bool fits(std::int64_t value, int bits) {
    // For 8 bits this allows -128 to 255, for 32 bits -2147483648 to 4294967295.
    return value >= -(std::int64_t{1} << (bits - 1)) && value < std::int64_t{1} << bits;
}

// "192.168.0.1", or the address as one number.
std::optional<std::uint32_t> parse_address(std::string_view text) {
    if (text.starts_with('"')) text.remove_prefix(1);
    std::optional<std::int64_t> part = take_number(text);
    if (!part || !fits(*part, 32)) return std::nullopt;
    // Without a dot behind it, the first number is the whole address.
    if (!text.starts_with('.')) return static_cast<std::uint32_t>(*part);
    std::uint32_t address = 0;
    for (int i = 0; i < 4; ++i) {
        if (i > 0) {
            if (!text.starts_with('.')) return std::nullopt;
            text.remove_prefix(1);
            part = take_number(text);
        }
        if (!part || *part < 0 || *part > 255) return std::nullopt;
        address = address << 8 | static_cast<std::uint32_t>(*part);
    }
    return address;
}

using element_bytes = std::array<std::byte, 32>;

// Used with unsigned types for signed variables too, since the bytes are the same: -3 in 16 bits
// is stored as 0xFFFD.
template <typename Number> bool pack_number(std::string_view text, element_bytes &bytes) {
    const std::optional<std::int64_t> value = take_number(text);
    if (!value || !fits(*value, sizeof(Number) * 8)) return false;
    const auto number = static_cast<Number>(*value);
    std::memcpy(bytes.data(), &number, sizeof number);
    return true;
}

bool pack_address(std::string_view text, element_bytes &bytes) {
    const std::optional<std::uint32_t> address = parse_address(text);
    if (!address) return false;
    // Shifting by 24, 16, 8 and 0 puts the highest byte first on any processor, which is network
    // order.
    for (int i = 0; i < 4; ++i)
        bytes[static_cast<std::size_t>(i)] = static_cast<std::byte>(*address >> (24 - 8 * i));
    return true;
}

bool pack_hex(std::string_view text, element_bytes &bytes) {
    if (text.starts_with('"')) text.remove_prefix(1);
    // Two digits make a byte, and bytes the text doesn't reach keep the caller's zeros: "0A0B" in
    // four bytes becomes 0A0B0000. Digits beyond 32 bytes are ignored.
    for (std::size_t i = 0; i < bytes.size() && i * 2 < text.size(); ++i) {
        const std::string_view pair = text.substr(i * 2, 2);
        std::uint8_t value = 0;
        const auto end = std::from_chars(pair.data(), pair.data() + pair.size(), value, 16).ptr;
        // No digit here ends the value. That is fine behind at least one byte or at the closing
        // quote of an empty "", but a text that begins with something else is refused.
        if (end == pair.data()) return i > 0 || pair.front() == '"';
        bytes[i] = std::byte{value};
    }
    return true;
}

// False for a text that isn't a value of the type.
bool pack(const sysvar_entry &variable, std::string_view text, element_bytes &bytes) {
    switch (type_of(variable)) {
    case SV_SIGNED:
    case SV_UNSIGNED: return pack_number<std::uint32_t>(text, bytes);
    case SV_SHORT:
    case SV_USHORT: return pack_number<std::uint16_t>(text, bytes);
    case SV_INT8:
    case SV_UINT8: return pack_number<std::uint8_t>(text, bytes);
    case SV_CHAR:
    case SV_UCHAR: bytes[0] = text.empty() ? std::byte{} : std::byte(text.front()); return true;
    case SV_IP:
    case SV_IP_STRING: return pack_address(text, bytes);
    case SV_HEX_STRING: return pack_hex(text, bytes);
    default: return false;
    }
}

// With UTF-8 a character isn't split: "abcdefü" in 7 bytes becomes "abcdef", as the last letter
// needs two.
std::string_view cut(std::string_view text, std::size_t room) {
    return hw_config.utf8 ? utf8_cut(text, room) : text.substr(0, room);
}

// For these types an empty piece is a value, zero; for numbers and addresses it leaves the element
// alone.
bool can_be_empty(const sysvar_entry &variable) {
    const int type = type_of(variable);
    return type == SV_CHAR || type == SV_UCHAR || type == SV_HEX_STRING;
}

bool owner_refuses = false; // in the set that is being made

// One set of a variable from a text.
class text_set {
  public:
    text_set(record &variable, set_mode mode) : variable_(variable), mode_(mode) {}

    // A callback may set another variable, so sets nest. The outer set's refusal is put aside and
    // restored afterwards, and a refusal during the inner set fails only that one.
    int run(int first, const char *text) {
        const bool of_outer_set = std::exchange(owner_refuses, false);
        const int result = set(first, text);
        return std::exchange(owner_refuses, of_outer_set) ? -1 : result;
    }

  private:
    int set(int first, const char *text) {
        // A text of which no element could be used, such as ",," for numbers, counts as refused.
        if (!dispatch(first, text) || elements_set_ == 0) return -1;
        if (mode_ != set_mode::quiet) mark_changed(variable_);
        if (mode_ == set_mode::change && differs_) want_save(variable_);
        // A bad piece doesn't undo the others: ",x,-1" keeps element 0, refuses element 1, stores
        // element 2 and still returns -1.
        return refused_ ? -1 : 0;
    }

    bool dispatch(int first, const char *text) {
        switch (type_of(variable_)) {
        case SV_STRING:
        case SV_USTRING: set_strings(first, text); return true;
        // The function gets the text unsplit. differs_ stays false, so this type never asks for a
        // save.
        case SV_FUNCTION:
            reinterpret_cast<sv_take_text>(variable_.value)(text);
            elements_set_ = 1;
            return true;
        case SV_F_UINT: return set_by_function(text, "SV_F_UINT");
        case SV_F_SINT: return set_by_function(text, "SV_F_SINT");
        case SV_F_ARRAY: return set_by_array_function(first, text);
        case SV_F_STRING: break;
        default:
            if (type_of(variable_) < SV_SIGNED || type_of(variable_) > SV_HEX_STRING) break;
            set_elements(first, text);
            return true;
        }
        log_printf(LOG_ERROR, "SYS_VARS: undefined type %d\n", type_of(variable_));
        return false;
    }

    // Numbers, characters, addresses and hex strings: pieces between commas.
    void set_elements(int index, std::string_view list) {
        for (;; ++index) {
            // A variable with one element isn't split, so a comma can itself be the value of a
            // character.
            const std::size_t comma = variable_.n_elements > 1 ? list.find(',') : list.npos;
            set_element(index, list.substr(0, comma));
            // Pieces beyond the last element are dropped: "7,8,9,10" from element 1 of three
            // stores 7 and 8.
            if (comma == list.npos || index + 1 >= variable_.n_elements) break;
            list.remove_prefix(comma + 1);
        }
        all_done();
    }

    void set_element(int index, std::string_view piece) {
        if (piece.empty() && !can_be_empty(variable_)) return; // it keeps its value
        element_bytes bytes{};
        if (!pack(variable_, piece, bytes)) {
            refused_ = true;
            return;
        }
        // The value is stored before the owner is told, so a callback that reads its storage finds
        // the new one.
        differs_ |= store(variable_, index, bytes.data());
        done(index);
    }

    void set_strings(int index, std::string_view text) {
        // Only an array given a quoted text takes a list. Any other text goes into one element
        // whole, with its commas.
        if (!is_array(variable_) || !text.starts_with('"'))
            set_string(index, text);
        else
            for (; text.starts_with('"') && index < variable_.n_elements; ++index)
                set_string(index, take_quoted(text));
        all_done();
    }

    void set_string(int index, std::string_view text) {
        const auto size = static_cast<std::size_t>(variable_.element_size);
        text = cut(text, size - 1);
        char *buffer = reinterpret_cast<char *>(element(variable_, index));
        // Compared before the buffer is overwritten; strnlen stays within the buffer even if no
        // zero ends it.
        differs_ |= text != std::string_view(buffer, strnlen(buffer, size));
        // memmove allows the text to lie in this same buffer. Filling the rest with zeros ends the
        // string and leaves nothing of a longer former one.
        std::memmove(buffer, text.data(), text.size());
        std::memset(buffer + text.size(), 0, size - text.size());
        done(index);
    }

    void done(int index) {
        ++elements_set_;
        if (mode_ != set_mode::quiet) tell_owner(variable_, index);
    }

    void all_done() {
        if (mode_ != set_mode::quiet && elements_set_ > 0) tell_owner_of_all(variable_);
    }

    bool set_by_function(std::string_view text, const char *type) {
        if (variable_.callback == nullptr) {
            log_printf(LOG_ERROR,
                       "SYS_VARS: cannot set %s type (%s) without an associated function\n", type,
                       variable_.name);
            return false;
        }
        const std::optional<std::int64_t> value = take_number(text);
        if (!value || !fits(*value, 32)) return false;
        element_texts value_now(variable_);
        // A copy, because the text is fetched again after the callback. Only the function knows
        // what the owner made of the number, so the two texts decide whether anything differs.
        const std::string before(value_now[0]);
        variable_.callback({&variable_, nullptr, *value, 0});
        differs_ = value_now[0] != before;
        elements_set_ = 1;
        return true;
    }

    bool set_by_array_function(int first, std::string_view list) {
        if (variable_.callback == nullptr) return false;
        std::vector<std::uint32_t> words(static_cast<std::size_t>(variable_.n_elements));
        const int size = variable_.n_elements * 4;
        // The callback gets the whole array, so the present words are fetched first and those not
        // named in the text go back unchanged.
        reinterpret_cast<sv_give_array>(variable_.value)(words.data(), size);
        const std::vector<std::uint32_t> before = words;
        for (std::uint32_t &word : std::span(words).subspan(static_cast<std::size_t>(first))) {
            const std::size_t comma = list.find(',');
            std::string_view piece = list.substr(0, comma);
            const std::optional<std::int64_t> value = take_number(piece);
            // A piece that is empty or no number is passed over without making the set fail; only
            // when no piece is usable does the callback stay out and the set return -1.
            if (value && fits(*value, 32)) {
                word = static_cast<std::uint32_t>(*value);
                ++elements_set_;
            }
            if (comma == list.npos) break;
            list.remove_prefix(comma + 1);
        }
        differs_ = words != before;
        if (elements_set_ > 0) variable_.callback({&variable_, words.data(), words.front(), 0});
        return true;
    }

    record &variable_;
    const set_mode mode_;
    // These add up over one set and are never reset, so a text_set is good for a single run.
    int elements_set_ = 0;
    bool refused_ = false;
    bool differs_ = false;
};

} // namespace

// `first` has to be below n_elements: the loops compare only the indexes after it.
int set_from_text(record &variable, int first, const char *text, set_mode mode) {
    return text_set(variable, mode).run(first, text);
}

} // namespace sysvars

void sv_refuse() {
    // A callback runs with the variables locked already, which works because the guard can be
    // nested. Outside a set the call changes no result, as run clears the flag before it starts.
    const sv_guard guard;
    sysvars::owner_refuses = true;
}
