/*
 * Builds the frames for a shelf and takes its answers apart, without any state of its own.
 * begin_frame() writes the first ten bytes, which both kinds share, and config_frame() or
 * ata_frame() adds the rest. An answer has to pass parse_answer() first and then the parser for
 * its kind. The body of an answer and the data of an ATA answer point into the received bytes,
 * which must outlive them, while the text of a disk_config is a copy.
 */
#include "drives/aoe/frames.h"

#include "runtime/bytes/bytes.h"

#include <algorithm>

namespace aoe {

namespace {

constexpr std::size_t head_size = 10;
constexpr std::size_t config_header = 18;
constexpr std::uint8_t version = 0x10;
constexpr std::uint8_t is_answer = 0x08;
constexpr std::uint8_t is_refused = 0x04;

frame begin_frame(const frame_head &head, std::size_t size) {
    // The frame starts out as zeros, so fields that aren't set, and the data of a write without a
    // buffer, go out as 0.
    frame made(size);
    made[0] = version;
    bytes::store_be16(&made[2], head.shelf);
    made[4] = head.slot;
    made[5] = static_cast<std::uint8_t>(head.kind);
    bytes::store_be32(&made[6], head.tag);
    return made;
}

} // namespace

frame config_frame(const frame_head &head, string_command command, std::string_view text) {
    frame made = begin_frame(head, config_header + text.size());
    made[15] = version | static_cast<std::uint8_t>(command);
    // The length has 16 bits and isn't checked here. write_string() refuses texts that are too
    // long before they come this far.
    bytes::store_be16(&made[16], static_cast<std::uint16_t>(text.size()));
    std::ranges::copy(text, made.begin() + config_header);
    return made;
}

frame ata_frame(const frame_head &head, const icb &command, std::size_t offset,
                std::size_t length) {
    constexpr std::uint8_t extended = 0x40;
    constexpr std::uint8_t write = 0x03; // and without waiting for more
    const bool is_write = command.length < 0;
    const bool is_48_bit = (command.flags & ICB_48_BIT) != 0;
    // The packet goes between the header and the data, so the data of a write is moved back by its
    // size.
    const std::size_t packet = (command.flags & ICB_PACKET) != 0 ? command.packet.size() : 0;
    frame made = begin_frame(head, ata_header + packet + (is_write ? length : 0));
    const ata_registers &request = command.request;
    made[10] = static_cast<std::uint8_t>((is_48_bit ? extended : 0) | (is_write ? write : 0));
    made[11] = request.features;
    made[12] = static_cast<std::uint8_t>(request.count);
    made[13] = request.command;
    const std::uint64_t address = request.address;
    for (unsigned i = 0; i < (is_48_bit ? 6U : 3U); ++i)
        made[14 + i] = static_cast<std::uint8_t>(address >> 8 * i);
    // A 28-bit address keeps its top four bits beside the device register: 0x1234567 becomes 67,
    // 45, 23 and a 1 in the lower half of this byte.
    if (!is_48_bit) made[17] = static_cast<std::uint8_t>(request.device | (address >> 24 & 0xf));
    std::copy_n(command.packet.begin(), packet, made.begin() + ata_header);
    if (is_write && command.data != nullptr)
        std::copy_n(static_cast<const std::uint8_t *>(command.data) + offset, length,
                    made.begin() + ata_header + static_cast<std::ptrdiff_t>(packet));
    return made;
}

std::optional<answer> parse_answer(std::span<const std::uint8_t> received) {
    // The config header is the least for either kind, which lets parse_config() read its fixed
    // fields without another check. parse_ata() checks for its longer header itself.
    if (received.size() < config_header || (received[0] & is_answer) == 0) return std::nullopt;
    answer found;
    found.head.shelf = bytes::load_be16(&received[2]);
    found.head.slot = received[4];
    found.head.kind = frame_kind{received[5]};
    found.head.tag = bytes::load_be32(&received[6]);
    // A refusal with reason 0 becomes 1, so that a refusal other than 0 is enough to recognise
    // one.
    if ((received[0] & is_refused) != 0) found.refusal = std::max<int>(received[1], 1);
    found.body = received.subspan(head_size);
    return found;
}

std::optional<disk_config> parse_config(const answer &from) {
    const auto body = from.body;
    if (from.head.kind != frame_kind::config) return std::nullopt;
    const std::size_t length = bytes::load_be16(&body[6]);
    const auto text = body.subspan(config_header - head_size);
    // The text may be followed by padding, so only a length that goes beyond the received bytes is
    // wrong, not one that falls short of them.
    if (length > text.size() || length > longest_string) return std::nullopt;
    return disk_config{
        .buffers = bytes::load_be16(&body[0]),
        .firmware = bytes::load_be16(&body[2]),
        .sectors = body[4],
        .version = unsigned{body[5]} >> 4,
        .text = std::string(bytes::as_text(text.first(length))),
    };
}

std::optional<ata_answer> parse_ata(const answer &from, bool is_48_bit) {
    const auto body = from.body;
    if (from.head.kind != frame_kind::ata || body.size() < ata_header - head_size)
        return std::nullopt;
    ata_answer found;
    found.registers.features = body[1];
    found.registers.count = body[2];
    found.registers.command = body[3];
    for (unsigned i = 0; i < (is_48_bit ? 6U : 3U); ++i)
        found.registers.address |= std::uint64_t{body[4 + i]} << 8 * i;
    // With 48 bits the byte of the device register holds a part of the address, so the register is
    // put together from the flags instead.
    found.registers.device =
        is_48_bit ? static_cast<std::uint8_t>(0xA0 | (body[0] & 0x50)) : body[7];
    // May be longer than the data asked for, as padding isn't cut off here. take_data() limits it
    // to the piece.
    found.data = body.subspan(ata_header - head_size);
    return found;
}

} // namespace aoe
