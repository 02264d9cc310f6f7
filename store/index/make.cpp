// The entry of a record that is being written.
#include "store/index/index.h"

#include "runtime/numbers/numbers.h"

#include <algorithm>
#include <charconv>
#include <string_view>

namespace {

constexpr std::string_view activity_name = "Actmask:";
constexpr std::string_view frame_name = "FrameNum:";

// Both lines have fixed places for their digits, so that nobody has to scan a picture's text:
// "Actmask:0x0001,0x00A0,..." and "FrameNum: 00001234".
std::string_view line_at(std::string_view comment, std::string_view name, std::size_t length) {
    // `at` can't exceed the size here, so the subtraction doesn't wrap. A line that the comment
    // cuts short counts as missing, and the caller needs no further test of its length.
    const std::size_t at = comment.find(name);
    return at == comment.npos || comment.size() - at < length ? std::string_view()
                                                              : comment.substr(at, length);
}

void read_activity(std::string_view comment, std::array<std::uint16_t, 16> &activity) {
    // The name's eight characters and "0x" put the first digits at 10; a group with its comma,
    // "0x0001,", takes 7. The last group needs no comma, so the line must have 10 + 105 + 4 = 119
    // characters.
    constexpr std::size_t first = 10;
    constexpr std::size_t step = 7;
    const std::string_view line = line_at(comment, activity_name, first + 15 * step + 4);
    if (line.empty()) return;
    for (std::size_t group = 0; group < activity.size(); ++group)
        activity[group] =
            static_cast<std::uint16_t>(mask64_from_hex(line.substr(first + group * step, 4)));
}

// Eight digits, and more once a camera has given as many pictures.
std::uint32_t read_frame(std::string_view comment) {
    constexpr std::size_t first = 10;
    const std::size_t at = comment.find(frame_name);
    if (at == comment.npos || comment.size() - at < first + 8) return 0;
    const std::string_view rest = comment.substr(at + first);
    std::uint32_t frame = 0;
    // Stops at the first character that isn't a digit, so "00001234" before a line end gives 1234.
    // A number beyond 32 bits is an error and gives 0, as do fewer than eight digits.
    const auto [end, error] = std::from_chars(rest.begin(), rest.end(), frame);
    return error == std::errc() && end - rest.begin() >= 8 ? frame : 0;
}

std::uint32_t format_flags(std::int32_t format) {
    switch (format) {
    case PIC_MODE_MPEG4_I: return IDX_MPEG4_I;
    case PIC_MODE_MPEG4_P: return IDX_MPEG4_P;
    case PIC_MODE_MPEG4_GOV_I:
    case PIC_MODE_H264_I: return IDX_I_FRAME;
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_H264_P: return IDX_P_FRAME;
    case PIC_MODE_XML:
    case PIC_MODE_XML_ALL_CAMS: return IDX_XML;
    case PIC_MODE_SVARS:
    case PIC_MODE_SVARS_ALL_CAMS: return IDX_SVARS;
    case 13: return 0x80000;
    default: return 0;
    }
}

// An alarm is told by its text alone. Bit 3 stays in place, the five bits of 0x3E0 move up to
// 0x1F00 and 0x800 goes to 0x10000: 0x208 becomes 0x1008.
std::uint32_t picture_flags(const pic_struct &picture) {
    return (picture.alarm_text[0] != '\0' ? std::uint32_t{IDX_ALARM} : 0U) | (picture.flags & 0x8) |
           (picture.flags & 0x3E0) << 3 | (picture.flags & 0x800) << 5 |
           format_flags(picture.vid_format);
}

} // namespace

// For a picture, `head` must begin with the record and reach at least to the end of its comment;
// the image itself isn't needed. For other records it isn't looked at.
idx_entry idx_make(const record_info &info, std::span<const std::uint8_t> head,
                   std::uint32_t offset) {
    idx_entry entry{.offset = offset,
                    .length = info.length,
                    .seconds = info.seconds,
                    .camera = static_cast<std::uint32_t>(info.camera),
                    .flags = info.type == record_type::audio ? IDX_AUDIO : IDX_LAYOUT,
                    .milliseconds = static_cast<std::uint16_t>(info.milliseconds)};
    if (info.type != record_type::picture) return entry;
    const pic_struct picture = pic_header_load(head.first<pic_header_size>());
    const std::string_view comment(reinterpret_cast<const char *>(head.data()) + pic_header_size,
                                   info.comment_length);
    // Replaces the layout flag that the entry got above for whatever isn't audio.
    entry.flags = picture_flags(picture);
    entry.utc_offset = static_cast<std::uint16_t>(picture.utc_offset);
    read_activity(comment, entry.activity);
    entry.frame = read_frame(comment);
    return entry;
}

void idx_insert(std::vector<idx_entry> &index, const idx_entry &entry) {
    // The place is behind entries of the same time, so they keep the order in which they were
    // added. The index must be sorted already.
    index.insert(std::ranges::upper_bound(index, entry, idx_is_before), entry);
}
