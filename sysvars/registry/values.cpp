// How the values of each type are stored and written as text.
#include "sysvars/registry/internal.h"

#include "runtime/text/text.h"

#include <charconv>
#include <cstring>

namespace sysvars {

std::byte *element(const sysvar_entry &variable, int index) {
    if (is_string(variable) && is_array(variable))
        return reinterpret_cast<std::byte *>(static_cast<char **>(variable.value)[index]);
    return static_cast<std::byte *>(variable.value) +
           std::ptrdiff_t{index} * record_of(variable).stride;
}

namespace {

// In one piece: owners read their numbers without the registry's lock.
template <typename Number> Number load(const std::byte *place) {
    auto &number = *reinterpret_cast<Number *>(const_cast<std::byte *>(place));
    return std::atomic_ref<Number>(number).load(std::memory_order_relaxed);
}

template <typename Number> bool store_number(std::byte *place, const std::byte *bytes) {
    Number value;
    std::memcpy(&value, bytes, sizeof value);
    return std::atomic_ref<Number>(*reinterpret_cast<Number *>(place))
               .exchange(value, std::memory_order_relaxed) != value;
}

std::string_view string_at(const sysvar_entry &variable, int index) {
    const auto *text = reinterpret_cast<const char *>(element(variable, index));
    return {text, strnlen(text, static_cast<std::size_t>(variable.element_size))};
}

} // namespace

std::int64_t number(const sysvar_entry &variable, int index) {
    const std::byte *place = element(variable, index);
    switch (type_of(variable)) {
    case SV_SIGNED: return load<std::int32_t>(place);
    case SV_UNSIGNED: return load<std::uint32_t>(place);
    case SV_SHORT: return load<std::int16_t>(place);
    case SV_USHORT: return load<std::uint16_t>(place);
    case SV_CHAR:
    case SV_INT8: return load<std::int8_t>(place);
    case SV_UCHAR:
    case SV_UINT8: return load<std::uint8_t>(place);
    default: return 0;
    }
}

bool store(record &variable, int index, const std::byte *bytes) {
    std::byte *place = element(variable, index);
    switch (type_of(variable)) {
    case SV_SIGNED:
    case SV_UNSIGNED: return store_number<std::uint32_t>(place, bytes);
    case SV_SHORT:
    case SV_USHORT: return store_number<std::uint16_t>(place, bytes);
    case SV_CHAR:
    case SV_UCHAR:
    case SV_INT8:
    case SV_UINT8: return store_number<std::uint8_t>(place, bytes);
    default: break;
    }
    const auto size = static_cast<std::size_t>(variable.element_size);
    const bool differs = std::memcmp(place, bytes, size) != 0;
    std::memcpy(place, bytes, size);
    return differs;
}

element_texts::element_texts(const sysvar_entry &variable) : variable_(variable) {
    if (type_of(variable) != SV_F_ARRAY) return;
    words_.resize(static_cast<std::size_t>(variable.n_elements));
    reinterpret_cast<sv_give_array>(variable.value)(words_.data(), variable.n_elements * 4);
}

template <typename Number> std::string_view element_texts::decimal(Number value) {
    const auto end = std::to_chars(scratch_.data(), scratch_.data() + scratch_.size(), value).ptr;
    return {scratch_.data(), static_cast<std::size_t>(end - scratch_.data())};
}

std::string_view element_texts::operator[](int index) {
    switch (type_of(variable_)) {
    case SV_SIGNED:
    case SV_UNSIGNED:
    case SV_SHORT:
    case SV_USHORT:
    case SV_INT8:
    case SV_UINT8: return decimal(number(variable_, index));
    case SV_CHAR:
    case SV_UCHAR:
        scratch_[0] = static_cast<char>(number(variable_, index));
        return {scratch_.data(), scratch_[0] != '\0' ? 1U : 0U};
    case SV_STRING:
    case SV_USTRING: return string_at(variable_, index);
    case SV_F_UINT: return decimal(reinterpret_cast<sv_give_uint>(variable_.value)());
    case SV_F_SINT: return decimal(reinterpret_cast<sv_give_sint>(variable_.value)());
    case SV_F_ARRAY: return decimal(words_[static_cast<std::size_t>(index)]);
    case SV_F_STRING: {
        const char *text = reinterpret_cast<sv_give_string>(variable_.value)();
        return text != nullptr ? text : "<null ptr>";
    }
    case SV_IP: {
        const auto *bytes = reinterpret_cast<const std::uint8_t *>(element(variable_, index));
        return decimal(std::uint32_t{bytes[0]} << 24 | std::uint32_t{bytes[1]} << 16 |
                       std::uint32_t{bytes[2]} << 8 | bytes[3]);
    }
    case SV_IP_STRING: {
        const auto *bytes = reinterpret_cast<const std::uint8_t *>(element(variable_, index));
        const int length = std::snprintf(scratch_.data(), scratch_.size(), "%u.%u.%u.%u", bytes[0],
                                         bytes[1], bytes[2], bytes[3]);
        return {scratch_.data(), static_cast<std::size_t>(length)};
    }
    case SV_HEX_STRING: {
        constexpr std::string_view digits = "0123456789ABCDEF";
        const auto *bytes = reinterpret_cast<const std::uint8_t *>(element(variable_, index));
        char *end = scratch_.data();
        for (int i = 0; i < variable_.element_size; ++i) {
            *end++ = digits[bytes[i] >> 4];
            *end++ = digits[bytes[i] & 0xf];
        }
        return {scratch_.data(), static_cast<std::size_t>(end - scratch_.data())};
    }
    default: return "undefined";
    }
}

// ---------------------------------------------------------------- whole variables

namespace {

// What a line can hold of a text, in double quotes or without.
std::string_view fitting_a_line(std::string_view text, bool quoted) {
    text = text.substr(0, text.find_first_of("\r\n"));
    if (!quoted || text.find('"') == std::string_view::npos) return text;
    const std::string line = '"' + std::string(text) + '"';
    std::string_view list = line;
    return text.substr(0, take_quoted(list).size());
}

bool is_quoted(const sysvar_entry &variable, text_style style) {
    return (is_string(variable) && is_array(variable)) || type_of(variable) == SV_IP_STRING ||
           (type_of(variable) == SV_HEX_STRING && style.one_line);
}

} // namespace

std::string_view take_quoted(std::string_view &list) {
    for (std::size_t end = list.find('"', 1); end != std::string_view::npos;
         end = list.find('"', end + 1)) {
        std::string_view rest = str_trim_left(list.substr(end + 1));
        if (!rest.empty()) {
            if (rest.front() != ',') continue;
            rest = str_trim_left(rest.substr(1));
            if (!rest.empty() && rest.front() != '"') continue;
        }
        const std::string_view piece = list.substr(1, end - 1);
        list = rest;
        return piece;
    }
    const std::string_view piece = list.substr(1);
    list = {};
    return piece;
}

int append_text(std::string &text, const sysvar_entry &variable, text_style style, int first,
                std::size_t limit) {
    const std::size_t begin = text.size();
    if (style.with_name) {
        text += variable.name;
        if (is_array(variable)) {
            text += '[';
            text += std::to_string(first);
            text += ']';
        }
        text += '=';
    }
    if (style.masked && has(variable, SV_NO_ECHO)) {
        text += "********";
        return variable.n_elements;
    }
    const bool quoted = is_quoted(variable, style);
    const bool separable = variable.n_elements > 1 && !is_string(variable);
    element_texts elements(variable);
    for (int i = first; i < variable.n_elements; ++i) {
        std::string_view piece = elements[i];
        if (style.one_line) piece = fitting_a_line(piece, quoted);
        if (style.one_line && separable && piece == ",") piece = {};
        const std::string_view separator = i == first ? "" : style.spaced ? " ," : ",";
        const std::size_t length = separator.size() + piece.size() + (quoted ? 2 : 0);
        if (text.size() - begin + length > limit) return i;
        text += separator;
        if (quoted) text += '"';
        text += piece;
        if (quoted) text += '"';
    }
    return variable.n_elements;
}

} // namespace sysvars
