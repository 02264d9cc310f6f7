#include "alarms/text/block.h"

#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace text_block {

static constexpr std::uint32_t version = 0xABCDEF01;

void store_root(const root &from, std::uint8_t *at) {
    bytes::store_le32(at, from.records);
    bytes::store_le32(at + 4, static_cast<std::uint32_t>(from.utc_offset));
    bytes::store_le32(at + 8, from.data_end);
    bytes::store_le32(at + 12, from.last_time);
    bytes::store_le32(at + 16, 0);
    bytes::store_le32(at + 20, version);
}

std::optional<root> load_root(const std::uint8_t *at) {
    const root found{bytes::load_le32(at), static_cast<std::int32_t>(bytes::load_le32(at + 4)),
                     bytes::load_le32(at + 8), bytes::load_le32(at + 12)};
    const std::uint32_t its_version = bytes::load_le32(at + 20);
    if (its_version == version) return found;
    log_printf(LOG_DEBUG,
               "ADDTEXT: invalid text block header version=0x%08X utc_offset=%d current_record=%u "
               "data_offset=%u\n",
               its_version, found.utc_offset, found.records, found.data_end);
    return std::nullopt;
}

void store_entry(const entry &from, std::uint8_t *at) {
    std::fill_n(at, entry_size, std::uint8_t{0});
    bytes::store_le32(at, from.position);
    bytes::store_le32(at + 4, from.time);
    bytes::store_le16(at + 10, from.channel);
    bytes::store_le16(at + 12, from.length);
}

entry load_entry(const std::uint8_t *at) {
    return {bytes::load_le32(at), bytes::load_le32(at + 4), bytes::load_le16(at + 10),
            bytes::load_le16(at + 12)};
}

std::string stored_text(const captured_line &line) {
    return line.text + "\n";
}

std::optional<captured_line> line_of(const entry &from, std::span<const std::uint8_t> data) {
    if (from.length == 0 || from.position > data.size() ||
        from.length > data.size() - from.position || from.channel >= text_channels)
        return std::nullopt;
    const auto text = bytes::as_text(data.subspan(from.position, from.length));
    if (text.find('\0') < text.size() - 1) return std::nullopt; // part of it couldn't be read
    return captured_line{from.time, from.channel + 1,
                         std::string(text.substr(0, text.find_last_not_of("\r\n") + 1))};
}

std::vector<captured_line> load(std::span<const std::uint8_t> block) {
    std::vector<captured_line> lines;
    if (block.size() < root_size) return lines;
    const auto from = load_root(block.data());
    if (!from) return lines;
    const std::size_t records =
        std::min<std::size_t>(from->records, (block.size() - root_size) / entry_size);
    const auto data = block.subspan(root_size + records * entry_size);
    lines.reserve(records);
    for (std::size_t i = 0; i < records; ++i)
        if (auto line = line_of(load_entry(&block[root_size + i * entry_size]), data))
            lines.push_back(std::move(*line));
    return lines;
}

} // namespace text_block
