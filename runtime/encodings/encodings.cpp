/*
 * Converts text and bytes to and from the forms that URLs, base64, web pages and script literals
 * need. The functions keep no state and return new strings. The decoders don't report errors: the
 * URL decoder leaves a broken escape as it is, and the base64 decoder passes over characters that
 * aren't digits.
 */
#include "runtime/encodings/encodings.h"

#include "runtime/text/text.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <optional>

namespace {

constexpr std::string_view base64_digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The value of exactly `count` hexadecimal digits.
std::optional<unsigned> hex_value(std::string_view text, std::size_t count) {
    unsigned value = 0;
    if (text.size() < count) return std::nullopt;
    const auto [end, error] = std::from_chars(text.data(), text.data() + count, value, 16);
    // from_chars stops at the first character that is no digit and calls that a success, so "4g"
    // is only refused by comparing the end.
    if (error != std::errc() || end != text.data() + count) return std::nullopt;
    return value;
}

void append_escape(std::string &text, unsigned char byte) {
    // Needs an unsigned byte: a negative char would index before the digits.
    text += '%';
    text += "0123456789ABCDEF"[byte >> 4];
    text += "0123456789ABCDEF"[byte & 15];
}

} // namespace

std::string http_url_decode(std::string_view text) {
    std::string decoded;
    decoded.reserve(text.size());
    while (!text.empty()) {
        if (text[0] == '%') {
            // "%41" becomes "A". If no two digits follow, the form with "u" and four digits is
            // tried: "%u20AC" becomes the euro sign in UTF-8.
            if (const auto byte = hex_value(text.substr(1), 2)) {
                decoded += static_cast<char>(*byte);
                text.remove_prefix(3);
                continue;
            }
            if (text.size() > 1 && (text[1] == 'u' || text[1] == 'U')) {
                if (const auto character = hex_value(text.substr(2), 4)) {
                    utf8_append(decoded, static_cast<char32_t>(*character));
                    text.remove_prefix(6);
                    continue;
                }
            }
        }
        // A "%" that begins no escape stands for itself, so "100%" stays whole.
        decoded += text[0] == '+' ? ' ' : text[0];
        text.remove_prefix(1);
    }
    return decoded;
}

std::string http_url_encode(std::string_view text) {
    // "+" must be escaped because a blank turns into one, and "%" because it begins an escape.
    // Bytes from 128 on pass unchanged, as do "/", "?" and "=".
    constexpr std::string_view special = "+,\\%&#\"'<>";
    std::string encoded;
    encoded.reserve(text.size());
    for (const char each : text) {
        const auto byte = static_cast<unsigned char>(each);
        if (each == ' ')
            encoded += '+';
        else if (byte < ' ' || byte == 127 || special.find(each) != std::string_view::npos)
            append_escape(encoded, byte);
        else
            encoded += each;
    }
    return encoded;
}

std::string web_base64_encode(std::string_view bytes) {
    std::string encoded;
    encoded.reserve((bytes.size() + 2) / 3 * 4);
    // The last group may be shorter than three bytes, and remove_prefix must not take more than
    // there is.
    for (; !bytes.empty(); bytes.remove_prefix(std::min<std::size_t>(3, bytes.size()))) {
        std::uint32_t group = 0;
        for (std::size_t i = 0; i < 3; ++i)
            group = group << 8 | (i < bytes.size() ? static_cast<unsigned char>(bytes[i]) : 0U);
        // Bytes left give one digit more than their number, the rest is padding: "M" alone is the
        // group 0x4D0000 and becomes "TQ==".
        for (std::size_t i = 0; i < 4; ++i)
            encoded += i <= bytes.size() ? base64_digits[group >> (18 - 6 * i) & 63] : '=';
    }
    return encoded;
}

std::string web_base64_decode(std::string_view text) {
    std::string decoded;
    std::uint32_t group = 0;
    int bits = 0;
    for (std::size_t i = 0; i < text.size() && text[i] != '='; ++i) {
        if (text[i] == '%') {
            // With the loop's own step this passes over three characters, a whole URL escape such
            // as "%0D".
            i += 2;
            continue;
        }
        const std::size_t digit = base64_digits.find(text[i]);
        if (digit == std::string_view::npos) continue;
        // Old bits aren't cleared; they move up and the mask below drops them. "TQ" gives 19, then
        // 19 * 64 + 16 = 0x4D0 with 12 bits; shifted by 4 that is 0x4D, "M". The 4 bits left over
        // are dropped.
        group = group << 6 | static_cast<std::uint32_t>(digit);
        bits += 6;
        if (bits < 8) continue;
        bits -= 8;
        decoded += static_cast<char>(group >> bits & 0xff);
    }
    return decoded;
}

std::string html_escape(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size());
    // Going by single characters keeps the "&" of an inserted entity from being escaped again.
    // With both quotes replaced, the result also fits into an attribute in either kind.
    for (const char each : text) {
        switch (each) {
        case '&': escaped += "&amp;"; break;
        case '<': escaped += "&lt;"; break;
        case '>': escaped += "&gt;"; break;
        case '"': escaped += "&quot;"; break;
        case '\'': escaped += "&#39;"; break;
        default: escaped += each;
        }
    }
    return escaped;
}

std::string script_text(std::string_view text) {
    std::string literal = "\"";
    for (const char each : text) {
        const auto byte = static_cast<unsigned char>(each);
        // Quotes and backslashes would end or change the literal, and "<" could begin a
        // "</script>" that ends the script in a web page: "a<b" becomes "a\x3Cb". Single quotes
        // pass, so the double quotes that the function adds must stay around the text.
        if (byte < ' ' || byte == 127 || each == '"' || each == '\\' || each == '<') {
            literal += "\\x";
            literal += "0123456789ABCDEF"[byte >> 4];
            literal += "0123456789ABCDEF"[byte & 15];
        } else {
            literal += each;
        }
    }
    return literal + '"';
}
