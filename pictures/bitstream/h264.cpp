/*
 * Tells H.264 key pictures from others and works out the picture size from a sequence parameter
 * set. The functions for whole frames look for start codes and pass on what lies behind them, from
 * the header byte on, to the functions for a single NAL unit. Those read their fields in stream
 * order, so a field of no interest must still be passed over. Past the end the reader yields
 * zeros, which is why ok() is asked before a result counts.
 */
#include "pictures/bitstream/bits.h"
#include "pictures/bitstream/bitstream.h"

#include <algorithm>
#include <array>
#include <limits>

using bitstream::bit_reader;

namespace {

enum nal_type { slice = 1, idr_slice = 5, sps = 7, access_unit = 9, end_of_sequence = 10 };

constexpr std::array<std::uint8_t, 4> start_code = {0, 0, 0, 1};

int type_of(std::span<const std::uint8_t> nal) {
    return nal.empty() ? 0 : nal[0] & 0x1F;
}

bool starts_with_code(std::span<const std::uint8_t> bytes) {
    return bytes.size() >= start_code.size() &&
           std::ranges::equal(bytes.first(start_code.size()), start_code);
}

// From the next start code on that has at least two bytes behind it; empty when there is none.
std::span<const std::uint8_t> find_start_code(std::span<const std::uint8_t> bytes) {
    // Without a match the search gives the end, so `rest` is empty and fails the length test too.
    // That test lets callers cut off the start code and the header byte unchecked.
    const auto found =
        std::search(bytes.begin(), bytes.end(), start_code.begin(), start_code.end());
    const auto rest = bytes.subspan(static_cast<std::size_t>(found - bytes.begin()));
    return rest.size() > start_code.size() + 1 ? rest : std::span<const std::uint8_t>();
}

void skip_scaling_list(bit_reader &bits, int size) {
    int last = 8;
    int next = 8;
    for (int i = 0; i < size && bits.ok(); ++i) {
        // The remainder lies between -255 and 255, so adding 512 keeps the sum positive. A 0 means
        // that the rest of the list repeats `last` and has no codes in the stream: with last = 8
        // and a difference of -8, 512 % 256 is 0 and reading stops.
        if (next != 0) next = (last + bits.se() % 256 + 512) % 256;
        if (next != 0) last = next;
    }
}

// The profiles whose header tells the chroma format. Other profiles count as format 0.
std::uint32_t read_chroma_format(bit_reader &bits, int profile) {
    constexpr std::array with_chroma_format = {100, 110, 122, 144};
    // Leaves before any bit is read, so that for such a profile the reader still stands right
    // behind the set's number.
    if (std::ranges::find(with_chroma_format, profile) == with_chroma_format.end()) return 0;
    const std::uint32_t format = bits.ue();
    if (format == 3) bits.skip(1);
    bits.ue(); // bit depths
    bits.ue();
    bits.skip(1);
    if (bits.flag())
        for (int list = 0; list < 8; ++list)
            if (bits.flag()) skip_scaling_list(bits, list < 6 ? 16 : 64);
    return format;
}

// Type 0 has one more code, type 2 none, and type 1 a bit, two signed codes and a counted list.
void skip_picture_order(bit_reader &bits) {
    const std::uint32_t type = bits.ue();
    if (type == 0) bits.ue();
    if (type != 1) return;
    bits.skip(1);
    bits.se();
    bits.se();
    // The count comes from the stream and can be close to 2^32; ok() ends the loop once the data
    // has run out.
    for (std::uint32_t count = bits.ue(); count > 0 && bits.ok(); --count) bits.se();
}

} // namespace

bool h264_is_sps(std::span<const std::uint8_t> nal) {
    return type_of(nal) == sps;
}

int h264_nal_frame_type(std::span<const std::uint8_t> nal) {
    switch (type_of(nal)) {
    case idr_slice: return H264_KEY_PICTURE;
    case slice: {
        bit_reader bits(nal.subspan(1), bitstream::escapes::h264);
        bits.ue(); // first macroblock
        const std::uint32_t type = bits.ue();
        const bool intra = type == 2 || type == 4 || type == 7 || type == 9;
        // A slice that ends before its type is read counts as another picture, not as none.
        return bits.ok() && intra ? H264_KEY_PICTURE : H264_OTHER_PICTURE;
    }
    case access_unit: {
        if (nal.size() < 2) return H264_NO_PICTURE;
        const int type = nal[1] >> 5;
        return type == 0 || (type >= 3 && type <= 5) ? H264_KEY_PICTURE : H264_OTHER_PICTURE;
    }
    default: return H264_NO_PICTURE;
    }
}

int h264_get_frame_type(std::span<const std::uint8_t> frame) {
    if (!starts_with_code(frame)) return H264_NO_PICTURE;
    for (auto rest = find_start_code(frame); !rest.empty(); rest = find_start_code(rest)) {
        const auto nal = rest.subspan(start_code.size());
        if (h264_is_sps(nal)) return H264_KEY_PICTURE;
        const int type = h264_nal_frame_type(nal);
        if (type != H264_NO_PICTURE) return type;
        // Goes on behind the header byte, so that the next search can't find the same start code
        // again.
        rest = nal.subspan(1);
    }
    return H264_NO_PICTURE;
}

bool h264_is_key_frame(std::span<const std::uint8_t> frame) {
    return h264_get_frame_type(frame) == H264_KEY_PICTURE;
}

// Doesn't go through find_start_code, which wants two bytes behind the code: this NAL unit may be
// its header byte alone.
bool h264_is_end_of_seq(std::span<const std::uint8_t> frame) {
    return starts_with_code(frame) && type_of(frame.subspan(start_code.size())) == end_of_sequence;
}

std::span<const std::uint8_t> h264_find_sps(std::span<const std::uint8_t> frame) {
    const auto first = find_start_code(frame);
    if (first.empty() || !h264_is_sps(first.subspan(start_code.size()))) return {};
    return first;
}

std::optional<frame_size> h264_get_size(std::span<const std::uint8_t> frame) {
    const auto found = h264_find_sps(frame);
    if (found.empty()) return std::nullopt;
    return h264_parse_sps_size(found.subspan(start_code.size()));
}

std::optional<frame_size> h264_parse_sps_size(std::span<const std::uint8_t> nal) {
    // Header byte, profile, constraint flags and level come first; the codes begin at the fifth
    // byte.
    if (nal.size() < 5) return std::nullopt;
    bit_reader bits(nal.subspan(4), bitstream::escapes::h264);
    bits.ue(); // its number
    const std::uint32_t chroma = read_chroma_format(bits, nal[1]);
    bits.ue(); // frame numbers
    skip_picture_order(bits);
    bits.ue(); // reference frames
    bits.skip(1);
    // A code can reach 2^32 - 2, so sums and products are kept in 64 bits.
    const std::int64_t columns = std::int64_t{bits.ue()} + 1;
    const std::int64_t rows = std::int64_t{bits.ue()} + 1;
    // Without the flag, rows are counted for one field and the frame has twice as many: 18 rows
    // make 18 * 16 * 2 = 576 lines.
    const int fields = bits.flag() ? 1 : 2;
    if (fields == 2) bits.skip(1);
    bits.skip(1);

    std::int64_t crop_x = 0;
    std::int64_t crop_y = 0;
    if (bits.flag()) {
        crop_x = std::int64_t{bits.ue()} + bits.ue();
        crop_y = std::int64_t{bits.ue()} + bits.ue();
    }
    // ok() never turns true again, so one check covers the fields above.
    if (!bits.ok()) return std::nullopt;

    const std::int64_t unit_x = chroma == 3 ? 1 : 2;
    // Cropping is counted in chroma samples. With format 1 and whole frames a unit is 2 lines, so
    // 4 units take 1088 lines down to 1080; with format 2 it is 1 line.
    const std::int64_t unit_y = chroma == 0 ? 2 : chroma == 1 ? 2 * fields : fields;
    const std::int64_t width = columns * 16 - unit_x * crop_x;
    const std::int64_t height = rows * 16 * fields - unit_y * crop_y;
    constexpr std::int64_t most =
        std::numeric_limits<std::uint16_t>::max(); // in a picture's header
    // Cropping can take away more than there is, which leaves a size below 1.
    if (width < 1 || height < 1 || width > most || height > most) return std::nullopt;
    return frame_size{static_cast<int>(width), static_cast<int>(height)};
}
