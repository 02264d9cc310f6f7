// JPEG pictures come without their headers, which follow from a few bytes in each packet.
#include "streams/rtpin/rtpin.h"

#include "pictures/jfif/jfif.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>

namespace {

// Lengths in bytes of what may stand before the coded data, in this order. The last one comes only
// at offset 0 and with a quality of 128 or more.
constexpr std::size_t main_head = 8, restart_head = 4, table_head = 4;

// rest is a view into the packet and shrinks as each header is read, so it must not outlive the
// call.
struct jpeg_head {
    std::size_t offset = 0; // of the data within the picture
    jfif_layout layout;
    int quality = 0;
    std::span<const std::uint8_t> rest;
};

// Nothing for what no camera of this kind sends.
bool parse(std::span<const std::uint8_t> payload, jpeg_head *head) {
    // Types from 64 to 127 mean the same as 0 to 63 but bring a restart header: 65 is type 1 with
    // restarts. 2 or 66 is refused, and so is 128.
    constexpr int with_restarts = 64;
    if (payload.size() < main_head) return false;
    const int type = payload[4];
    // The first byte isn't part of the offset, which has 24 bits.
    head->offset = bytes::load_be32(&payload[0]) & 0xFFFFFF;
    head->quality = payload[5];
    // Sides are counted in blocks of 8 pixels: 80 stands for 640, and the largest byte, 255, for
    // 2040. A 0 stays 0 for add_jpeg() to fill in.
    head->layout = {payload[6] * 8, payload[7] * 8, type % with_restarts == 1, 0};
    head->rest = payload.subspan(main_head);
    if (type % with_restarts > 1 || type >= 2 * with_restarts) return false;
    if (type >= with_restarts) {
        if (head->rest.size() < restart_head) return false;
        head->layout.restart_interval = bytes::load_be16(head->rest.data());
        head->rest = head->rest.subspan(restart_head);
    }
    return true;
}

} // namespace

void rtp_receiver::add_jpeg(std::span<const std::uint8_t> payload) {
    constexpr int own_tables = 128; // qualities from here on say which
    jpeg_head head;
    // Once a packet is missing the others of this picture are of no use; finish() lifts the flag.
    if (is_broken_) return;
    if (!parse(payload, &head)) return lose();
    // Sides of more than 2040 pixels don't fit there.
    if (head.layout.width == 0) head.layout.width = stream_.width;
    if (head.layout.height == 0) head.layout.height = stream_.height;
    if (head.layout.width <= 0 || head.layout.height <= 0) return lose();
    // The first packet makes the file's header; later ones only add their data behind it.
    if (head.offset == 0) {
        jfif_tables tables = jfif_standard_tables(head.quality);
        if (head.quality >= own_tables) {
            if (head.rest.size() < table_head) return lose();
            // Byte 1 tells of values wider than a byte, bytes 2 and 3 the length of the tables
            // that follow.
            const std::size_t size = bytes::load_be16(&head.rest[2]);
            const bool has_wide_values = head.rest[1] != 0; // which these pictures can't use
            if (head.rest.size() < table_head + size || has_wide_values) return lose();
            const auto brought = head.rest.subspan(table_head, size);
            // A length of 0 means the tables sent earlier, which therefore outlast lose() and
            // finish(). If none ever came, the size check below gives the picture up.
            if (size != 0) jpeg_tables_.assign(brought.begin(), brought.end());
            head.rest = head.rest.subspan(table_head + size);
            const std::size_t one = tables.luminance.size();
            if (jpeg_tables_.size() < one) return lose();
            std::copy_n(jpeg_tables_.begin(), one, tables.luminance.begin());
            // With 128 bytes the second table begins at 64; a single table of 64 bytes serves for
            // both.
            const std::size_t second = jpeg_tables_.size() >= 2 * one ? one : 0;
            std::copy_n(jpeg_tables_.begin() + static_cast<std::ptrdiff_t>(second), one,
                        tables.chrominance.begin());
        }
        std::array<std::uint8_t, jfif_header_room> file;
        jpeg_head_ = static_cast<std::size_t>(jfif_write_plain_header(tables, head.layout, file));
        picture_.assign(file.begin(), file.begin() + static_cast<std::ptrdiff_t>(jpeg_head_));
        width_ = head.layout.width;
        height_ = head.layout.height;
    }
    // Offsets count without the made header: with one of 600 bytes, a packet for offset 1000 fits
    // only if 1600 bytes are there. This also catches a first packet that never came.
    if (picture_.size() != jpeg_head_ + head.offset || picture_.empty()) return lose();
    picture_.insert(picture_.end(), head.rest.begin(), head.rest.end());
}

// Each stands alone.
void rtp_receiver::finish_jpeg() {
    constexpr std::uint8_t mark = 0xFF, end = 0xD9;
    const std::size_t size = picture_.size();
    // The end mark is added only where the camera left it out, so a file never gets a second one
    // here.
    if (size < 2 || picture_[size - 2] != mark || picture_[size - 1] != end)
        picture_.insert(picture_.end(), {mark, end});
    ++counts_.pictures;
    take_({picture_, true, timestamp_, width_, height_});
}
