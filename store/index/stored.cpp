// Entries as partition files hold them. docs/formats/partition.md has the tables.
#include "store/index/index.h"

#include "runtime/bytes/bytes.h"

using bytes::load_le16;
using bytes::load_le32;

namespace {

void load_activity(idx_entry &entry, const std::uint8_t *from) {
    for (std::size_t i = 0; i < entry.activity.size(); ++i)
        entry.activity[i] = load_le16(from + 2 * i);
}

// What the types before the latest begin with. Their kind byte has the low eight flags.
idx_entry load_common(const std::uint8_t *from) {
    // Bytes 14 and up differ between the types, so camera and flags are left to the callers.
    return {.offset = load_le32(from),
            .length = load_le32(from + 4),
            .seconds = load_le32(from + 8),
            .milliseconds = load_le16(from + 12)};
}

idx_entry load_standard(const std::uint8_t *from) {
    idx_entry entry = load_common(from);
    entry.camera = from[14];
    entry.flags = from[15];
    return entry;
}

idx_entry load_with_activity(const std::uint8_t *from) {
    idx_entry entry = load_common(from);
    // Bits 0 to 5 are the camera, bits 6 and 7 become flags 0x100 and 0x200, and the upper byte
    // holds the low flags: 0x0243 gives camera 3 and flags 0x102.
    const std::uint32_t word = load_le16(from + 14);
    entry.camera = word & 0x3F;
    entry.flags = (word & 0xC0) << 2 | word >> 8;
    entry.utc_offset = load_le16(from + 16);
    load_activity(entry, from + 18);
    return entry;
}

idx_entry load_with_frame(const std::uint8_t *from) {
    idx_entry entry = load_with_activity(from);
    // The masks end at 18 + 32 = 50; two bytes are skipped before the frame.
    entry.frame = load_le32(from + 52);
    return entry;
}

idx_entry load_of_streams(const std::uint8_t *from) {
    idx_entry entry = load_common(from);
    // One byte and the 16 bits above it make a single number: 7 and 2 give 0x207. Byte 15 isn't
    // read, as the flags have 16 bits of their own further on.
    entry.camera = from[14] | static_cast<std::uint32_t>(load_le16(from + 16)) << 8;
    entry.flags = load_le16(from + 18);
    return entry;
}

idx_entry load_in_order(const std::uint8_t *from) {
    // Camera and flags have 32 bits each, so a flag such as 0x10000 survives, for which the older
    // types have no room. The places must match those in `idx_store`.
    idx_entry entry{.offset = load_le32(from),
                    .length = load_le32(from + 4),
                    .seconds = load_le32(from + 8),
                    .camera = load_le32(from + 12),
                    .flags = load_le32(from + 16),
                    .frame = load_le32(from + 56),
                    .milliseconds = load_le16(from + 60),
                    .utc_offset = load_le16(from + 20)};
    load_activity(entry, from + 22);
    return entry;
}

} // namespace

const idx_handler *idx_init(std::uint32_t type) {
    // The place in this table is the type's number less one, so the rows must stay in the order of
    // the numbers. Readers step from entry to entry by the size given here.
    static constexpr std::array<idx_handler, 5> handlers{{{16, load_standard},
                                                          {52, load_with_activity},
                                                          {20, load_of_streams},
                                                          {56, load_with_frame},
                                                          {idx_stored_size, load_in_order}}};
    return type >= IDXSTD && type <= IDX_IN_ORDER ? &handlers[type - 1] : nullptr;
}

void idx_store(const idx_entry &entry, std::uint8_t *to) {
    bytes::store_le32(to, entry.offset);
    bytes::store_le32(to + 4, entry.length);
    bytes::store_le32(to + 8, entry.seconds);
    bytes::store_le32(to + 12, entry.camera);
    bytes::store_le32(to + 16, entry.flags);
    bytes::store_le16(to + 20, entry.utc_offset);
    for (std::size_t i = 0; i < entry.activity.size(); ++i)
        bytes::store_le16(to + 22 + 2 * i, entry.activity[i]);
    // The gap between the masks and the frame is cleared, so that no leftover bytes of the buffer
    // reach the file.
    bytes::store_le16(to + 54, 0);
    bytes::store_le32(to + 56, entry.frame);
    bytes::store_le16(to + 60, entry.milliseconds);
    bytes::store_le16(to + 62, 0);
}
