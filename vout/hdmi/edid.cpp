/*
 * Turns one 256-byte segment of a monitor's EDID, two blocks of 128 bytes, into capabilities and
 * tells the caller which segment to fetch next. A parser lives for a single call; what has to last
 * between segments, such as the number of extensions and the list from the block map, stays in the
 * caller's capabilities, so segment 0 must come first. Timings of the base block and of CEA blocks
 * end in one list, in the order they are met.
 */
#include "vout/hdmi/edid.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace hdmi {

namespace {

constexpr std::size_t block_size = 128;
constexpr std::size_t timing_size = 18;
using block = std::span<const std::uint8_t, block_size>;
using bytes_view = std::span<const std::uint8_t>;

enum block_tag : std::uint8_t { tag_base = 0x00, tag_cea = 0x02, tag_map = 0xf0 };
constexpr bool is_known(std::uint8_t tag) {
    return tag == tag_base || tag == tag_cea || tag == tag_map;
}

class segment_parser {
  public:
    segment_parser(const edid_rules &rules, int index, hdmi_sink_caps &caps)
        : rules_(rules), index_(index), caps_(caps) {}

    // The base block goes first, because the number of extensions it stores decides whether the
    // two blocks are then looked at as extensions. A later segment finds that number still in
    // caps_.
    int parse(std::span<const std::uint8_t, 2 * block_size> bytes) {
        const block first = bytes.first<block_size>();
        const block second = bytes.last<block_size>();
        if (std::ranges::all_of(bytes, [](std::uint8_t each) { return each == 0; })) {
            log_printf(LOG_DEBUG, "%s:\n\rAll Zeros\n\r", rules_.name);
            return EDID_BAD;
        }
        if (index_ == 0 && !is_known(first[0])) return no_blocks();
        if (first[0] == 0 && first[1] == 0xff && !parse_base(first)) return EDID_BAD;
        // Block 0 passes through here too, but its tag fits neither a map nor a CEA block, so it
        // isn't read twice.
        if (caps_.extensions > 0)
            for (const block &each : {first, second})
                if (!parse_extension(each)) return EDID_BAD;
        return next_step();
    }

  private:
    void say(const char *what) {
        log_printf(LOG_DEBUG, "%s:%s%s", rules_.name, what, rules_.line_end);
    }

    int no_blocks() {
        log_printf(LOG_ERROR, "%s:Error: Trying to parse edid segment with no valid blocks\n",
                   rules_.name);
        return EDID_BAD;
    }

    // False when reading is to end here.
    bool check_sum(block bytes) {
        // The 128 bytes, the checksum among them, must add up to a multiple of 256. If not, the
        // rules decide whether reading ends or the block is parsed all the same.
        if (std::accumulate(bytes.begin(), bytes.end(), 0) % 256 == 0) {
            say("checksum ok");
            return true;
        }
        log_printf(LOG_ERROR, "%s:Check sum does not match, EDID information corrupted%s",
                   rules_.name, rules_.line_end);
        return !rules_.damage_ends_reading;
    }

    bool parse_base(block bytes) {
        constexpr std::size_t first_descriptor = 54;
        constexpr std::size_t descriptors = 4;
        say("Block 0 found");
        if (!check_sum(bytes)) return false;
        found_ = true;
        caps_.extensions = bytes[126];
        caps_.vga = (bytes[35] & 0x20) != 0;
        // The descriptors stand at bytes 54, 72, 90 and 108; one that begins with two zeros has no
        // pixel clock and so is no timing.
        for (std::size_t n = 0; n < descriptors; ++n) {
            const bytes_view one = bytes.subspan(first_descriptor + n * timing_size, timing_size);
            if (one[0] != 0 || one[1] != 0) add_timing(one);
        }
        return true;
    }

    bool parse_extension(block bytes) {
        if (bytes[0] == tag_map) parse_map(bytes);
        return bytes[0] != tag_cea || parse_cea(bytes);
    }

    // From its second byte on it has a tag for each of the blocks 2, 3 ...
    void parse_map(block bytes) {
        if (index_ != 0) {
            log_printf(LOG_ERROR, "%s:Error: Block Map in Wrong Location\n", rules_.name);
            return;
        }
        found_ = true;
        caps_.has_map = true;
        // Byte i holds the tag of block i + 1, and two blocks make a segment: bytes 1 and 2 stand
        // for blocks 2 and 3 in segment 1, byte 3 for block 4 in segment 2. A segment is listed
        // once, however many of its blocks are CEA ones. Byte 127 is the checksum.
        for (std::size_t i = 1; i + 1 < block_size; ++i) {
            const int segment = static_cast<int>(i + 1) / 2;
            if (bytes[i] != tag_cea || std::ranges::count(caps_.mapped_segments, segment) != 0)
                continue;
            caps_.mapped_segments.push_back(segment);
        }
    }

    bool parse_cea(block bytes) {
        constexpr std::size_t collection = 4;
        say("cea extension block found");
        if (!check_sum(bytes)) return false;
        found_ = true;
        caps_.cea_revision = bytes[1];
        // There may be several CEA blocks, so flags are only ever added and a later block can't
        // take back what an earlier one told.
        caps_.underscan |= (bytes[3] & 0x80) != 0;
        caps_.audio |= (bytes[3] & 0x40) != 0;
        caps_.ycc444 |= (bytes[3] & 0x20) != 0;
        caps_.ycc422 |= (bytes[3] & 0x10) != 0;
        caps_.native_formats = std::max(caps_.native_formats, bytes[3] & 0x0f);

        // Data blocks lie between byte 4 and this offset, timings behind it. The monitor may claim
        // up to 255, so it is held to 127 to keep both loops inside the block.
        const std::size_t timings = std::min<std::size_t>(bytes[2], block_size - 1);
        for (std::size_t at = collection; at < timings;) {
            // The lower five bits are the length, the upper three the tag: 0x65 is tag 3 with 5
            // bytes. At byte 4, with timings at 10, it just fits, as 4 + 1 + 5 is 10; a longer one
            // ends the loop.
            const std::size_t length = bytes[at] & 0x1f;
            if (at + 1 + length > timings) break;
            parse_data_block(bytes[at] >> 5, bytes.subspan(at + 1, length));
            at += 1 + length;
        }
        // An offset below 4 means no timings; without this return the block's own header would be
        // taken for one.
        if (timings < collection) return true;
        for (std::size_t at = timings; at + timing_size < block_size && bytes[at] != 0;
             at += timing_size)
            add_timing(bytes.subspan(at, timing_size));
        return true;
    }

    void parse_data_block(int tag, bytes_view data) {
        static constexpr std::array names = {
            "Reserved",
            "Short Audio Descriptor",
            "Short Video Descriptor",
            "Vendor Specific Data Block",
            "Speaker Allocation Block",
            "Reserved",
            "Reserved",
            "Extended Tag Block",
        };
        constexpr int vendor_specific = 3;
        constexpr int extended = 7;
        constexpr std::array<std::uint8_t, 3> hdmi_vendor = {0x03, 0x0c, 0x00};
        say(names[static_cast<std::size_t>(tag)]);
        if (tag == vendor_specific && data.size() >= hdmi_vendor.size() &&
            std::ranges::equal(data.first(hdmi_vendor.size()), hdmi_vendor))
            caps_.is_hdmi = true;
        if (tag == extended && !data.empty()) parse_extended(data);
    }

    void parse_extended(bytes_view data) {
        constexpr int video_capability = 0;
        constexpr int colorimetry = 5;
        if (data[0] == colorimetry) say("Colorimetry Data Block");
        if (data[0] != video_capability || data.size() < 2) return;
        say("Video Capability Data Block");
        // For example 0x4a gives qy 0, qs 1, s_pt 0, s_it 2 and s_ce 2.
        caps_.qy = data[1] >> 7;
        caps_.qs = data[1] >> 6 & 1;
        caps_.s_pt = data[1] >> 4 & 3;
        caps_.s_it = data[1] >> 2 & 3;
        caps_.s_ce = data[1] & 3;
    }

    void add_timing(bytes_view data) {
        say("DTB");
        if (caps_.timings.size() >= rules_.most_timings) return;
        // Takes a field's upper bits out of a shared byte and puts them at bit 8. With data[2]
        // 0x00 and data[4] 0x52, h_active is 0x500, or 1280. The vertical sync fields have only
        // four low bits, so there the result goes back down by 4.
        const auto high = [&](std::size_t at, int shift, int mask) {
            return (data[at] >> shift & mask) << 8;
        };
        caps_.timings.push_back({
            .preferred = caps_.timings.empty(),
            .pixel_clock = data[0] | data[1] << 8,
            .h_active = data[2] | high(4, 4, 0xf),
            .h_blank = data[3] | high(4, 0, 0xf),
            .v_active = data[5] | high(7, 4, 0xf),
            .v_blank = data[6] | high(7, 0, 0xf),
            .hsync_offset = data[8] | high(11, 6, 3),
            .hsync_width = data[9] | high(11, 4, 3),
            .vsync_offset = data[10] >> 4 | high(11, 2, 3) >> 4,
            .vsync_width = (data[10] & 0xf) | high(11, 0, 3) >> 4,
            .h_image_size = data[12] | high(14, 4, 0xf),
            .v_image_size = data[13] | high(14, 0, 0xf),
            .h_border = data[15],
            .v_border = data[16],
            .interlaced = (data[17] & 0x80) != 0,
            .stereo = (data[17] >> 4 & 6) | (data[17] & 1),
            .sync_kind = data[17] >> 3 & 3,
            .v_polarity = data[17] >> 2 & 1,
            .h_polarity = data[17] >> 1 & 1,
        });
    }

    int next_step() {
        if (caps_.has_map) {
            std::erase(caps_.mapped_segments, index_);
            if (!caps_.mapped_segments.empty()) return caps_.mapped_segments.front();
            return EDID_DONE;
        }
        // Segment n holds blocks 2n and 2n + 1. With 3 extensions, segment 0 leads on to segment
        // 1, which ends the reading since 3 is less than 4.
        if (caps_.extensions >= 2 * index_ + 2) return index_ + 1;
        // Extensions of other kinds tell nothing that is needed here.
        return found_ || index_ > 0 ? EDID_DONE : no_blocks();
    }

    const edid_rules &rules_;
    const int index_;
    hdmi_sink_caps &caps_;
    // Set once a block of this segment was understood; without one, segment 0 counts as bad.
    bool found_ = false;
};

} // namespace

int parse_edid_segment(const edid_rules &rules, std::span<const std::uint8_t, 256> bytes, int index,
                       hdmi_sink_caps &caps) {
    return segment_parser(rules, index, caps).parse(bytes);
}

} // namespace hdmi
