#include "runtime/text/text.h"

#include <array>
#include <charconv>
#include <cstdio>

namespace {

std::string to_width(std::string number, int width) {
    if (width < 0) return str_pad_right(number, ' ', static_cast<std::size_t>(-width));
    const std::size_t wanted = static_cast<std::size_t>(width);
    if (number.size() < wanted)
        number.insert(number.starts_with('-') ? 1 : 0, wanted - number.size(), '0');
    return number;
}

} // namespace

std::string int_to_dec_str(std::int32_t value, int width) {
    return to_width(std::to_string(value), width);
}

std::string uint_to_hex_str(std::uint32_t value, int width) {
    std::array<char, 8> digits;
    const char *const end =
        std::to_chars(digits.data(), digits.data() + digits.size(), value, 16).ptr;
    return to_width(str_upper_copy({digits.data(), end}), width);
}

std::string u64_to_dec_grouped(std::uint64_t value, char separator) {
    std::string digits = std::to_string(value);
    if (separator == 0) return digits;
    for (std::size_t at = digits.size(); at > 3;) digits.insert(at -= 3, 1, separator);
    return digits;
}

std::string version_date_str(std::uint32_t version, const char *suffix, const char *build_name,
                             const std::tm &built) {
    std::array<char, 256> text{};
    std::snprintf(text.data(), text.size(), "%X.%X (%X.%04X%s) %s %d-%02d-%02d %02d:%02d",
                  version >> 28, version >> 24 & 15, version >> 16 & 255, version & 0xFFFF,
                  version_is_development(version) ? " dev" : suffix, build_name,
                  built.tm_year + 1900, built.tm_mon + 1, built.tm_mday, built.tm_hour,
                  built.tm_min);
    return text.data();
}
