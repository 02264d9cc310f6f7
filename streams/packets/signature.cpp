#include "streams/packets/signature.h"

#include "runtime/bytes/bytes.h"
#include "web/hmac/hmac.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>

namespace {

constexpr std::string_view number_label = "FrameNum: ", mac_label = "HMAC1: ";
constexpr std::size_t digits = 128;

// Behind the picture's number, which stands before everything that signs it.
std::optional<std::uint32_t> number_of(std::string_view comment) {
    const std::size_t at = comment.find(number_label);
    if (at == std::string_view::npos) return std::nullopt;
    const std::string_view text = comment.substr(at + number_label.size());
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc()) return std::nullopt;
    return number;
}

std::string mac_of(std::span<const std::uint8_t> key, std::uint32_t number,
                   const pic_struct &picture, std::span<const std::uint8_t> data) {
    std::array<std::uint8_t, 64> message{};
    bytes::store_le32(&message[0], number);
    bytes::store_le32(&message[4], picture.time);
    bytes::store_le32(&message[8], picture.milliseconds);
    std::ranges::copy(data.first(std::min<std::size_t>(data.size(), 52)), &message[12]);
    std::array<std::uint8_t, 64> mac{};
    hmac_sha512(key, message, mac);
    std::string text;
    for (const std::uint8_t byte : mac) {
        text += "0123456789ABCDEF"[byte >> 4];
        text += "0123456789ABCDEF"[byte & 15];
    }
    return text;
}

} // namespace

std::string stream_signature(std::span<const std::uint8_t> key, const pic_struct &picture,
                             std::string_view comment, std::span<const std::uint8_t> data) {
    const auto number = number_of(comment);
    if (!number) return {};
    return std::string(mac_label) + mac_of(key, *number, picture, data) + "\r\n";
}

stream_trust stream_check_signature(std::span<const std::uint8_t> key, const pic_struct &picture,
                                    std::string_view comment, std::span<const std::uint8_t> data) {
    const auto number = number_of(comment);
    const std::size_t label =
        number ? comment.find(mac_label, comment.find(number_label)) : std::string_view::npos;
    if (label == std::string_view::npos) return stream_trust::is_unsigned;
    const std::string_view told = comment.substr(label + mac_label.size()).substr(0, digits);
    return told == mac_of(key, *number, picture, data) ? stream_trust::is_signed
                                                       : stream_trust::is_untrusted;
}
