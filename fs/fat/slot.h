// The 32 bytes of a directory entry, as they are stored: a file's own entry, or a piece of the long
// name that stands in front of it.
#pragma once

#include "fs/fat/boot.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace fat {

inline constexpr unsigned slot_size = 32;
inline constexpr unsigned slots_per_sector = sector_size / slot_size;

enum attribute : std::uint8_t {
    attr_read_only = 0x01,
    attr_hidden = 0x02,
    attr_system = 0x04,
    attr_label = 0x08,
    attr_directory = 0x10,
    attr_archive = 0x20,
    attr_long_name = 0x0F,
};

using short_name = std::array<char, 11>;
using slot_bytes = std::array<std::uint8_t, slot_size>;

// A view: copies of it show and change the same bytes.
class slot {
  public:
    static constexpr std::uint8_t deleted = 0xE5;

    explicit slot(std::uint8_t *at) : at_(at) {}

    bool is_end() const { return at_[0] == 0; }
    bool is_deleted() const { return at_[0] == deleted; }
    bool is_long_name() const { return (attributes() & 0x3F) == attr_long_name; }
    bool is_label() const { return (attributes() & (attr_label | attr_directory)) == attr_label; }
    bool is_directory() const { return (attributes() & attr_directory) != 0; }
    // "." and ".."
    bool is_dots() const { return at_[0] == '.'; }
    void mark_deleted() const { at_[0] = deleted; }

    short_name name() const {
        short_name name;
        std::copy_n(at_, name.size(), name.begin());
        return name;
    }
    void set_name(const short_name &name) const { std::ranges::copy(name, at_); }

    std::uint8_t attributes() const { return at_[11]; }
    void set_attributes(std::uint8_t attributes) const { at_[11] = attributes; }

    // Both entries of a file carry it while the file moves from one to the other, so that the
    // checker knows which of two entries with the same clusters may go.
    bool is_moving() const { return (at_[12] & moving) != 0; }
    void set_moving(bool on) const {
        at_[12] = static_cast<std::uint8_t>(on ? at_[12] | moving : at_[12] & ~moving);
    }

    cluster start() const {
        return std::uint32_t{bytes::load_le16(at_ + 20)} << 16 | bytes::load_le16(at_ + 26);
    }
    void set_start(cluster first) const {
        bytes::store_le16(at_ + 20, static_cast<std::uint16_t>(first >> 16));
        bytes::store_le16(at_ + 26, static_cast<std::uint16_t>(first));
    }
    std::uint32_t size() const { return bytes::load_le32(at_ + 28); }
    void set_size(std::uint32_t size) const { bytes::store_le32(at_ + 28, size); }

    std::uint16_t time() const { return bytes::load_le16(at_ + 22); }
    std::uint16_t date() const { return bytes::load_le16(at_ + 24); }
    void set_time(std::uint16_t date, std::uint16_t time) const {
        bytes::store_le16(at_ + 22, time);
        bytes::store_le16(at_ + 24, date);
    }
    void set_creation(std::uint16_t date, std::uint16_t time) const {
        bytes::store_le16(at_ + 14, time);
        bytes::store_le16(at_ + 16, date);
        bytes::store_le16(at_ + 18, date); // last access
    }

    // A piece of a long name.
    std::uint8_t ordinal() const { return at_[0]; }
    std::uint8_t checksum() const { return at_[13]; }
    std::uint8_t *bytes() const { return at_; }
    slot_bytes copy() const {
        slot_bytes copied;
        std::copy_n(at_, slot_size, copied.begin());
        return copied;
    }

  private:
    static constexpr std::uint8_t moving = 0x40;
    std::uint8_t *at_;
};

} // namespace fat
