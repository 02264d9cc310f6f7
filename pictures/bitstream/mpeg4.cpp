#include "pictures/bitstream/bits.h"
#include "pictures/bitstream/bitstream.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>

using bitstream::bit_reader;

namespace {

// The byte behind 00 00 01.
enum start_code : std::uint8_t {
    video_object = 0x01,
    video_layer = 0x20,
    sequence_start = 0xB0,
    sequence_end = 0xB1,
    visual_object = 0xB5,
    picture = 0xB6,
};

constexpr std::array<std::uint8_t, 3> prefix = {0, 0, 1};
constexpr std::size_t search_range = 202; // for the layer header

bool has_prefix(std::span<const std::uint8_t> bytes) {
    return bytes.size() >= prefix.size() && std::ranges::equal(bytes.first(prefix.size()), prefix);
}

bool starts_with(std::span<const std::uint8_t> bytes, start_code code) {
    return bytes.size() > prefix.size() && has_prefix(bytes) && bytes[prefix.size()] == code;
}

// What follows the layer's start code. A buffer may begin with the second byte of it.
std::span<const std::uint8_t> find_layer(std::span<const std::uint8_t> frame) {
    constexpr std::array<std::uint8_t, 4> code = {0, 0, 1, video_layer};
    if (frame.size() >= 3 && std::ranges::equal(frame.first(3), std::span(code).last(3)))
        return frame.subspan(3);
    const auto range = frame.first(std::min(frame.size(), search_range));
    const auto found = std::search(range.begin(), range.end(), code.begin(), code.end());
    if (found == range.end()) return {};
    return frame.subspan(static_cast<std::size_t>(found - range.begin()) + code.size());
}

void marker(bit_reader &bits) {
    if (!bits.flag()) log_printf(LOG_DEBUG, "MP4STREAM: Marker bit stream error\n");
}

void skip_buffer_model(bit_reader &bits) {
    for (const int width : {15, 15, 15, 3 + 11, 15}) {
        bits.skip(width);
        marker(bits);
    }
}

// Numbers into bytes, from the top bit on. What doesn't fit is counted only.
class bit_writer {
  public:
    explicit bit_writer(std::span<std::uint8_t> output) : output_(output) {}

    void put(int bits, std::uint32_t value) {
        while (bits-- > 0) {
            if (used_ % 8 == 0 && used_ / 8 < output_.size()) output_[used_ / 8] = 0;
            if (used_ / 8 < output_.size())
                output_[used_ / 8] |=
                    static_cast<std::uint8_t>((value >> bits & 1) << (7 - used_ % 8));
            ++used_;
        }
    }
    void code(start_code which) { put(32, 0x100U + which); }
    // To the next byte: a 0 and then ones.
    void align() {
        if (used_ % 8 != 0) put(1, 0);
        while (used_ % 8 != 0) put(1, 1);
    }
    void fill_word() {
        while (used_ % 32 != 0) put(1, 0);
    }
    std::size_t length() const { return used_ / 8; }

  private:
    std::span<std::uint8_t> output_;
    std::size_t used_ = 0; // bits
};

} // namespace

int mp4_get_frame_type(std::span<const std::uint8_t> frame) {
    if (!has_prefix(frame)) return MP4_NO_FRAME;
    for (std::size_t i = 0; i + 5 < frame.size(); ++i) {
        const auto rest = frame.subspan(i);
        if (starts_with(rest, picture)) return rest[4] >> 6 == 0 ? MP4_I_VOP : MP4_OTHER_VOP;
        if (starts_with(rest, sequence_start)) return MP4_SEQUENCE;
    }
    return MP4_NO_FRAME;
}

bool mp4_is_key_frame(std::span<const std::uint8_t> frame) {
    const int type = mp4_get_frame_type(frame);
    return type == MP4_SEQUENCE || type == MP4_I_VOP;
}

bool mp4_is_vos_start(std::span<const std::uint8_t> frame) {
    return starts_with(frame, sequence_start);
}

bool mp4_is_vos_end(std::span<const std::uint8_t> frame) {
    return starts_with(frame, sequence_end);
}

std::optional<frame_size> mp4_parse_vol_size(std::span<const std::uint8_t> frame) {
    const auto layer = find_layer(frame);
    if (layer.empty()) {
        log_printf(LOG_DEBUG, "MP4STREAM: Error, start code not found\n");
        return std::nullopt;
    }
    bit_reader bits(layer);
    bits.skip(1 + 8);                     // random access, type of object
    if (bits.flag()) bits.skip(4 + 3);    // version and priority
    if (bits.get(4) == 15) bits.skip(16); // pixels of a shape of their own
    if (bits.flag()) {
        bits.skip(2 + 1); // chroma format, low delay
        if (bits.flag()) skip_buffer_model(bits);
    }
    const std::uint32_t shape = bits.get(2);
    marker(bits);
    const std::uint32_t ticks_per_second = bits.get(16);
    marker(bits);
    if (bits.flag()) bits.skip(std::bit_width(ticks_per_second));
    if (shape != 0) return std::nullopt; // only rectangles have a size here

    marker(bits);
    const auto width = static_cast<int>(bits.get(13));
    marker(bits);
    const auto height = static_cast<int>(bits.get(13));
    if (!bits.ok()) return std::nullopt;
    return frame_size{width, height};
}

int mp4_write_vos_vol_header(std::span<std::uint8_t> output, int width, int height) {
    bit_writer bits(output);
    bits.code(sequence_start);
    bits.put(8, 3); // profile and level

    bits.code(visual_object);
    bits.put(1, 0); // no identifier
    bits.put(4, 1); // video
    bits.align();

    bits.code(video_object);

    bits.code(video_layer);
    bits.put(1, 0);     // random access
    bits.put(8, 1);     // simple object
    bits.put(1, 0);     // no identifier
    bits.put(4, 1);     // square pixels
    bits.put(1, 0);     // no control parameters
    bits.put(2, 0);     // rectangular
    bits.put(1, 1);     // marker
    bits.put(16, 1000); // ticks a second
    bits.put(1, 1);     // marker
    bits.put(1, 0);     // no fixed rate
    bits.put(1, 1);     // marker
    bits.put(13, static_cast<std::uint32_t>(width));
    bits.put(1, 1); // marker
    bits.put(13, static_cast<std::uint32_t>(height));
    bits.put(1, 1); // marker
    bits.put(1, 0); // interlaced
    bits.put(1, 1); // no overlapped motion compensation
    bits.put(1, 0); // sprites
    bits.put(1, 0); // samples of other than 8 bits
    bits.put(1, 0); // quantisation by tables
    bits.put(1, 1); // no complexity estimation
    bits.put(1, 1); // no resynchronisation markers
    bits.put(1, 0); // data partitioning
    bits.put(1, 0); // scalability
    bits.align();
    bits.fill_word();
    return bits.length() <= output.size() ? static_cast<int>(bits.length()) : 0;
}
