#include "usb/tscreen/decode.h"

#include "runtime/logger/logger.h"
#include "usb/pointers/pointers.h"

#include <algorithm>

namespace {

constexpr std::uint32_t most_buttons = 3;

std::optional<hid_field> find(const hid_report &report, std::uint32_t usage) {
    const hid_field *const found = hid_parse_find_usage(report, usage);
    return found != nullptr ? std::optional(*found) : std::nullopt;
}

// From 0 to touch_edge; nothing when it hasn't arrived.
std::optional<int> read_place(const std::optional<hid_field> &field,
                              std::span<const std::uint8_t> packet) {
    if (!field || !field->is_in(packet)) return {};
    std::int64_t value = bits_get32(packet, field->position, field->size);
    const std::uint32_t size = std::min(field->size, 32U);
    const std::int64_t sign = std::int64_t{1} << (size - 1);
    if (field->minimum < 0 && (value & sign) != 0) value -= 2 * sign;
    const std::int64_t place = std::clamp(value, field->minimum, field->maximum) - field->minimum;
    return static_cast<int>(place * (touch_edge + 1) / (field->maximum - field->minimum + 1));
}

bool is_set(const hid_field &field, std::span<const std::uint8_t> packet) {
    return field.is_in(packet) && bits_get32(packet, field.position, field.size) != 0;
}

} // namespace

std::vector<touch_format> find_touch_formats(const hid_description &description) {
    std::vector<touch_format> formats;
    for (const hid_report &report : description.reports) {
        if (report.type != hid_report_type::input || !find(report, HID_X)) continue;
        touch_format format{
            .report_id = report.id,
            .tip = find(report, HID_TIP_SWITCH),
            .in_range = find(report, HID_IN_RANGE),
            .places = {find(report, HID_X), find(report, HID_Y), find(report, HID_Z)},
            .buttons = {}};
        for (std::uint32_t i = 1; i <= most_buttons; ++i)
            if (const auto button = find(report, HID_BUTTON + i)) format.buttons.push_back(*button);
        // Most screens have no other button.
        if (format.buttons.empty() && format.tip) format.buttons.push_back(*format.tip);
        log_printf(
            LOG_DEBUG, "TSCREEN: Found XCOORD usage, report ID = %d, %u bits, range %lld-%lld\n",
            report.id, format.places[0]->size, static_cast<long long>(format.places[0]->minimum),
            static_cast<long long>(format.places[0]->maximum));
        formats.push_back(std::move(format));
    }
    return formats;
}

void touch_decoder::tell_place(int x, int y) {
    if (x == last_[0] && y == last_[1]) return;
    last_[0] = x;
    last_[1] = y;
    tell_(POINTER_AT, static_cast<std::uint32_t>(y) << 16 | static_cast<std::uint32_t>(x));
}

// Only those that have arrived.
void touch_decoder::tell_buttons(std::uint32_t pressed, std::uint32_t known) {
    const std::uint32_t changed = (pressed ^ pressed_) & known;
    pressed_ ^= changed;
    for (std::uint32_t i = 0; i < most_buttons; ++i)
        if ((changed >> i & 1) != 0) tell_(POINTER_BUTTON + static_cast<int>(i), pressed >> i & 1);
}

void touch_decoder::decode(std::span<const std::uint8_t> packet,
                           const std::vector<touch_format> &formats) {
    const auto format = std::ranges::find_if(formats, [&](const touch_format &each) {
        return each.report_id == 0 || (!packet.empty() && packet[0] == each.report_id);
    });
    if (format == formats.end()) return;
    // A finger that is lifted is nowhere, but releases the button.
    const bool is_there = (!format->tip || is_set(*format->tip, packet)) &&
                          (!format->in_range || is_set(*format->in_range, packet));
    if (is_there) {
        const auto x = read_place(format->places[0], packet);
        const auto y = read_place(format->places[1], packet);
        const auto z = read_place(format->places[2], packet);
        if (x || y)
            tell_place(x.value_or(std::max(last_[0], 0)), y.value_or(std::max(last_[1], 0)));
        if (z && *z != last_[2]) {
            last_[2] = *z;
            tell_(POINTER_AXIS_AT, static_cast<std::uint32_t>(*z));
        }
    }
    std::uint32_t pressed = 0, known = 0;
    for (std::size_t i = 0; i < format->buttons.size(); ++i) {
        if (format->buttons[i].is_in(packet)) known |= std::uint32_t{1} << i;
        if (is_set(format->buttons[i], packet)) pressed |= std::uint32_t{1} << i;
    }
    tell_buttons(pressed, known);
}

void touch_decoder::decode_legacy(std::span<const std::uint8_t> packet) {
    constexpr std::size_t packet_size = 5;
    if (packet.size() < packet_size || (packet[0] & 0x80) == 0) return;
    const unsigned shift = (packet[0] >> 1 & 3) ^ 3U;
    const auto from_the_far_edge = [&](std::size_t at) {
        return touch_edge - std::min((packet[at] * 128 + packet[at + 1]) << shift, touch_edge);
    };
    tell_place(from_the_far_edge(1), from_the_far_edge(3));
    tell_buttons((packet[0] & 1U) | (packet[0] >> 5 & 1U) << 1, 3);
}
