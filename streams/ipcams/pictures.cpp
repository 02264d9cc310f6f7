// What the parts of a camera's answer are.
#include "streams/ipcams/parts.h"

#include "pictures/jfif/jfif.h"
#include "pictures/picture/picture.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

namespace ipcams {

namespace {

using byte_view = std::span<const std::uint8_t>;

// Takes start codes of three and of four bytes. Asking for more than 4 bytes also lets
// find_video() look at the third without a check of its own.
bool begins_with_code(byte_view data) {
    constexpr std::array<std::uint8_t, 3> code = {0, 0, 1};
    return data.size() > 4 && (std::ranges::equal(data.first(3), code) ||
                               (data[0] == 0 && std::ranges::equal(data.subspan(1, 3), code)));
}

// The length of what stands before the picture itself: headers of the sequence. All of it where no
// picture follows.
std::size_t header_length(byte_view data, bool is_h264) {
    constexpr std::uint8_t group = 0xB3, picture = 0xB6;
    for (std::size_t at = 0; at + 3 < data.size(); ++at) {
        if (data[at] != 0 || data[at + 1] != 0 || data[at + 2] != 1) continue;
        const std::uint8_t code = data[at + 3];
        // In H.264 the low five bits tell the kind of unit; 1 and 5 are slices of a picture.
        const int unit = code & 0x1F;
        // A fourth byte in front of an H.264 code belongs to it: with 00 00 00 01 at 20 the search
        // hits at 21, and the result is 20.
        if (is_h264 ? unit == 1 || unit == 5 : code == group || code == picture)
            return is_h264 && at > 0 && data[at - 1] == 0 ? at - 1 : at;
    }
    return data.size();
}

std::optional<network_picture> find_jpeg(byte_view content) {
    // What comes back stops short of the end mark, so its two bytes are added again. Without an
    // end mark the sum exceeds the content.
    const byte_view inside = jfif_find_eoi(content);
    constexpr std::size_t end_size = 2;
    if (inside.size() + end_size > content.size()) return std::nullopt; // it was cut off
    // Anything the camera sent behind the end mark is left out.
    const byte_view file = content.first(inside.size() + end_size);
    pic_struct header;
    if (parse_jfif_header_ext(file, &header, nullptr, false) <= 0 || header.width == 0 ||
        header.height == 0)
        return std::nullopt;
    return network_picture{.vid_format = header.vid_format,
                           .width = header.width,
                           .height = header.height,
                           .data = file};
}

// Where a picture begins, behind a header of the camera's own; the end where none does.
std::size_t find_begin(byte_view fragment) {
    // Searching further would take chance bytes within a picture's data for a beginning.
    constexpr std::size_t longest_header = 256;
    for (std::size_t at = 0; at + 4 <= fragment.size() && at < longest_header; ++at) {
        const auto next = fragment.subspan(at, 4);
        const bool is_jpeg = next[0] == 0xFF && next[1] == 0xD8 && next[2] == 0xFF;
        // The beginning of a sequence, of a group of pictures, or of a picture.
        const bool is_mpeg4 = next[0] == 0 && next[1] == 0 && next[2] == 1 &&
                              (next[3] == 0xB0 || next[3] == 0xB3 || next[3] == 0xB6);
        if (is_jpeg || is_mpeg4) return at;
    }
    return fragment.size();
}

} // namespace

std::optional<network_picture> picture_finder::find(byte_view content) {
    // The bytes decide, not the type that the camera claims.
    if (content.size() > 2 && content[0] == 0xFF && content[1] == 0xD8) return find_jpeg(content);
    return begins_with_code(content) ? find_video(content) : std::nullopt;
}

std::optional<network_picture> picture_finder::find_video(byte_view content) {
    constexpr std::size_t longest_header = 1024;
    // The length of the first start code tells the two apart: with four bytes the third is 0 and
    // it is taken as H.264, with three it is 1 and is taken as MPEG-4.
    const bool is_h264 = content[2] == 0;
    const std::size_t header = header_length(content, is_h264);
    const bool is_key = is_h264 ? h264_is_key_frame(content) : mp4_is_key_frame(content);
    if (header > 0 && header <= longest_header) {
        if (const auto size = is_h264 ? h264_get_size(content) : mp4_parse_vol_size(content)) {
            // Size and headers change together, so that a remembered header always fits the size
            // that is reported.
            video_size_ = *size;
            begin_.assign(content.begin(), content.begin() + std::ptrdiff_t(header));
        }
    }
    // Content that is all header has done its work above. Without remembered headers the size
    // isn't known either.
    if (header == content.size() || begin_.empty()) return std::nullopt;
    network_picture found{
        .width = video_size_.width, .height = video_size_.height, .data = content};
    if (is_h264)
        found.vid_format = is_key ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    else
        found.vid_format = is_key ? PIC_MODE_MPEG4_I : PIC_MODE_MPEG4_P;
    if (is_key && header == 0) {
        log_printf(LOG_DEBUG, "IPCAM: I frame with no start of sequence data\n");
        // Built in a member, because the result just points at the data and has to outlive this
        // call.
        with_begin_ = begin_;
        with_begin_.insert(with_begin_.end(), content.begin(), content.end());
        found.data = with_begin_;
    }
    return found;
}

void fragment_joiner::add(std::span<const std::uint8_t> fragment, const take_picture &take) {
    const std::size_t begin = find_begin(fragment);
    if (begin < fragment.size()) {
        if (!picture_.empty()) take(picture_); // a video's picture ends where the next one begins
        picture_.assign(fragment.begin() + std::ptrdiff_t(begin), fragment.end());
        // The position in it counted within the picture before.
        end_ = {};
    } else if (!picture_.empty()) {
        // A fragment that arrives before the first beginning is dropped.
        picture_.insert(picture_.end(), fragment.begin(), fragment.end());
    }
    // Noted before the cut below, but a JPEG file whose end has been found is handed over all the
    // same. A video never has such an end, and this limit is what stops it from growing.
    const bool is_too_long = picture_.size() > largest_;
    if (const auto end = end_.find(picture_); end.value_or(0) > 0) {
        picture_.resize(*end);
        // The receiver has to use the bytes during the call, as they are cleared right after it.
        take(picture_);
        picture_.clear();
    } else if (is_too_long) {
        picture_.clear();
    }
}

} // namespace ipcams
