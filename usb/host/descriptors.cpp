// What a device says of itself.
#include "usb/host/plugged.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>

namespace {

enum descriptor : std::uint8_t {
    DEVICE = 1,
    CONFIGURATION = 2,
    TEXT = 3,
    INTERFACE = 4,
    ENDPOINT = 5,
    HID = 0x21,
};

constexpr std::uint8_t get_descriptor = 6;
constexpr std::size_t longest_text = 255;

// Gives the count of bytes alone: callers notice a failure by comparing it with the length they
// need. Language is 0 for all kinds but texts.
std::size_t read_descriptor(usb_device &device, descriptor kind, std::uint8_t index,
                            std::uint16_t language, std::span<std::uint8_t> answer) {
    const auto value = static_cast<std::uint16_t>(kind << 8 | index);
    return usb_ask(device, {USB_FROM_DEVICE, get_descriptor, value, language}, answer).count;
}

// Reads up to byte 7; usb_read_interfaces() has checked the length before.
usb_interface read_interface(std::span<const std::uint8_t> each) {
    return {.number = each[2],
            .device_class = each[5],
            .subclass = each[6],
            .protocol = each[7],
            .endpoints = {}};
}

usb_endpoint read_endpoint(std::span<const std::uint8_t> each) {
    constexpr unsigned packet_size_bits = 0x7FF; // above them: packets in a microframe
    // The low two bits are the transfer type, in the order of usb_transfer_type; the upper ones
    // say other things.
    return {.address = each[2],
            .type = static_cast<usb_transfer_type>(each[3] & 3),
            .packet_size =
                static_cast<std::uint16_t>(bytes::load_le16(&each[4]) & packet_size_bits),
            .interval = each[6]};
}

void read_hid(std::span<const std::uint8_t> each, usb_interface &interface) {
    constexpr std::uint8_t report = 0x22;
    // From byte 6 on there are entries of three bytes, a kind and a 16-bit length. An incomplete
    // entry at the end is left out, and of several report entries the last one counts.
    for (std::size_t at = 6; at + 3 <= each.size(); at += 3)
        if (each[at] == report) interface.report_descriptor_size = bytes::load_le16(&each[at + 1]);
}

} // namespace

// Walks through the descriptors by their own lengths and gives nothing if one doesn't fit.
// Endpoints and HID descriptors belong to the interface before them, so the order matters. Unknown
// kinds are skipped.
std::optional<std::vector<usb_interface>> usb_read_interfaces(std::span<const std::uint8_t> all) {
    constexpr std::size_t interface_size = 9, endpoint_size = 7, most_interfaces = 32;
    std::vector<usb_interface> found;
    bool is_alternative = false; // another setting of the interface before, which isn't used
    while (!all.empty()) {
        const std::size_t length = all[0];
        // A length of 0 would keep the loop at the same place forever, and the kind in byte 1
        // needs a length of at least 2.
        if (length < 2 || length > all.size()) return {};
        const auto each = all.first(length);
        all = all.subspan(length);
        switch (each[1]) {
        case INTERFACE:
            if (length < interface_size || found.size() == most_interfaces) return {};
            // Holds until the next interface descriptor, so the endpoints of an alternative
            // setting don't end up with the interface before it.
            is_alternative = each[3] != 0;
            if (!is_alternative) found.push_back(read_interface(each));
            break;
        case ENDPOINT:
            if (length < endpoint_size) return {};
            if (!is_alternative && !found.empty())
                found.back().endpoints.push_back(read_endpoint(each));
            break;
        case HID:
            if (!is_alternative && !found.empty()) read_hid(each, found.back());
            break;
        default: break;
        }
    }
    return found;
}

std::string usb_device::read_text(std::uint8_t index, std::uint16_t language) {
    std::array<std::uint8_t, longest_text> answer{};
    // Index 0 means that the device has no such text.
    if (index == 0) return {};
    const std::size_t arrived = read_descriptor(*this, TEXT, index, language, answer);
    // Neither the bytes that arrived nor the length the text claims may be exceeded. When nothing
    // arrives the zeroed buffer gives 0 and the text stays empty.
    const std::size_t length = std::min<std::size_t>(arrived, answer[0]);
    std::string text;
    // Letters of 16 bits follow the length and the kind. Of 255 bytes that makes (255 - 2) / 2 =
    // 126 letters.
    for (std::size_t at = 2; at + 2 <= length; at += 2) {
        const std::uint16_t letter = bytes::load_le16(&answer[at]);
        text += letter >= ' ' && letter <= '~' ? static_cast<char>(letter) : '?';
    }
    return std::string(str_trim(text));
}

// Fills in the interfaces, the configuration and the identity, then makes the configuration
// active. Gives true only when it is; missing texts don't count as a failure.
bool usb_device::learn() {
    std::array<std::uint8_t, 18> own{};
    std::array<std::uint8_t, 9> first{};
    // Both have to arrive in full, since fixed positions in them are read below. The first failure
    // skips the remaining requests.
    if (read_descriptor(*this, DEVICE, 0, 0, own) != own.size() || own[1] != DEVICE ||
        read_descriptor(*this, CONFIGURATION, 0, 0, first) != first.size() ||
        first[1] != CONFIGURATION) {
        log_printf(LOG_ERROR, "USB: port %d, the device doesn't say what it is\n", port);
        return false;
    }
    // The first nine bytes hold the total length of the configuration with its interfaces and
    // endpoints. The maximum keeps a smaller claim from making the buffer shorter than that
    // header.
    std::vector<std::uint8_t> all(std::max<std::size_t>(bytes::load_le16(&first[2]), first.size()));
    // Drops what didn't arrive. If that cuts a descriptor in two, usb_read_interfaces() refuses
    // the lot.
    all.resize(read_descriptor(*this, CONFIGURATION, 0, 0, all));
    auto found = usb_read_interfaces(all);
    if (!found) {
        log_printf(LOG_ERROR, "USB: port %d, the device's descriptors are broken\n", port);
        return false;
    }
    interfaces = std::move(*found);
    configuration = first[5];

    identity = {.vendor = bytes::load_le16(&own[8]),
                .product = bytes::load_le16(&own[10]),
                .version = bytes::load_le16(&own[12]),
                .maker = {},
                .name = {},
                .serial = {}};
    std::array<std::uint8_t, longest_text> languages{};
    constexpr std::uint16_t english = 0x0409;
    // Text 0 is the list of languages. Its first entry is in bytes 2 and 3, so fewer than 4 bytes
    // hold none, and English is tried.
    const bool has_languages = read_descriptor(*this, TEXT, 0, 0, languages) >= 4;
    const std::uint16_t language = has_languages ? bytes::load_le16(&languages[2]) : english;
    identity.maker = read_text(own[14], language);
    identity.name = read_text(own[15], language);
    identity.serial = read_text(own[16], language);

    // Choosing the active configuration again would take its endpoints back to their beginning for
    // nothing.
    if (line_->configuration() == configuration) return true;
    const usb_result result = usb_configure(*this);
    if (result != USB_DONE)
        log_printf(LOG_ERROR, "USB: port %d, set config failed %s\n", port,
                   usb_result_text(result));
    return result == USB_DONE;
}
