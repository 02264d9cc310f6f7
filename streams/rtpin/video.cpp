// H.264 and MPEG-4: which pictures a receiver can begin with, and what these begin with.
#include "streams/rtpin/rtpin.h"

#include "pictures/bitstream/bitstream.h"
#include "runtime/bytes/bytes.h"
#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace {

using byte_view = std::span<const std::uint8_t>;

constexpr std::array<std::uint8_t, 4> start_code = {0, 0, 0, 1};
// Most bytes of parameter sets that are kept, so that a camera which keeps sending new ones can't
// make them grow without end.
constexpr std::size_t longest_begin = 4096;

// The low five bits of a unit's first byte. Up to 23 they name a unit that stands alone; from 24
// on they tell how RTP packed units together or cut them.
enum h264_unit : int {
    SLICE = 1,
    SLICE_PARTS_END = 4,
    KEY_SLICE = 5,
    MESSAGES = 6,
    SEQUENCE_PARAMETERS = 7,
    PICTURE_PARAMETERS = 8,
    NEW_PICTURE = 9,
    FILLER = 12,
    SEQUENCE_EXTENSION = 13,
    SEVERAL = 24,
    FRAGMENT = 28,
    FRAGMENT_B = 29,
};

bool is_parameters(int type) {
    return type == SEQUENCE_PARAMETERS || type == PICTURE_PARAMETERS || type == SEQUENCE_EXTENSION;
}

// The first slice of a picture begins with a 1, then a number tells what it refers to: 1 and 6 are
// both sides.
bool is_b_slice(byte_view unit) {
    // Written out in bits, 1 010 is 0xA0 and gives the number 1, while 1 00111 is 0x9C and gives
    // 6. The masks leave out the bits that follow.
    return unit.size() > 1 && ((unit[1] & 0xF0) == 0xA0 || (unit[1] & 0xFC) == 0x9C);
}

// Among its messages: a receiver can begin here.
bool has_recovery_point(byte_view unit) {
    constexpr std::uint8_t recovery_point = 6;
    // Numbers from 255 on are written as bytes of 0xFF and a rest: FF 05 is 260. At the end of the
    // unit it returns what it has so far.
    const auto number = [&unit](std::size_t &at) {
        std::size_t sum = 0;
        while (at < unit.size() && unit[at] == 0xFF) sum += unit[at++];
        return at < unit.size() ? sum + unit[at++] : sum;
    };
    // Starts behind the unit's head. Every message has its kind, its length and then its content.
    for (std::size_t at = 1; at + 2 < unit.size();) {
        if (number(at) == recovery_point) return true;
        // number() moves at behind the length first, and only then is the length added. With a
        // length of 2 at position 2, at becomes 3 and then 5.
        at += number(at);
    }
    return false;
}

} // namespace

// ---------------------------------------------------------------- H.264

void rtp_receiver::begin_unit(std::uint8_t head) {
    // end_unit() reads the unit from here, or cuts the picture back to this place.
    unit_ = picture_.size();
    picture_.insert(picture_.end(), start_code.begin(), start_code.end());
    picture_.push_back(head);
}

// The first slice decides what kind of picture it is. Later ones can only add that others refer to
// it, for one such slice is enough.
void rtp_receiver::note_slice(byte_view unit) {
    const int type = unit[0] & 0x1f;
    // These two bits are 0 when no other picture needs this one.
    const bool is_referred_to = (unit[0] & 0x60) != 0;
    if (std::exchange(facts_.has_data, true)) {
        facts_.is_referred_to |= is_referred_to;
        return;
    }
    facts_.is_referred_to = is_referred_to;
    facts_.is_b = type != KEY_SLICE && is_b_slice(unit);
    facts_.is_closed = type == KEY_SLICE;
    // Others made of themselves alone are for beginners only where the camera says so.
    const bool is_offered = facts_.is_key || !h264_find_sps(own_begin_).empty();
    // Before this facts_.is_key says whether a message offered a beginning, afterwards whether the
    // picture really is one. So the message must have been seen before the first slice.
    facts_.is_key =
        type == KEY_SLICE || (is_offered && h264_nal_frame_type(unit) == H264_KEY_PICTURE);
}

// Parameter sets stand before the picture; what only separates pictures isn't kept.
void rtp_receiver::end_unit() {
    // A view into picture_, which resize() may shorten only after the last use of it.
    const byte_view with_code = byte_view(picture_).subspan(unit_);
    const byte_view unit = with_code.subspan(start_code.size());
    const int type = unit[0] & 0x1f;
    if (type >= SLICE && type <= KEY_SLICE) return note_slice(unit);
    if (type == MESSAGES) {
        // Messages behind the first slice come too late to say anything about where this picture
        // begins.
        facts_.is_key |= !facts_.has_data && has_recovery_point(unit);
        return;
    }
    // Sequence parameters go to the front because the picture parameters refer to them. A set
    // beyond the limit isn't kept, but is still taken out of the picture.
    if (is_parameters(type) && own_begin_.size() + with_code.size() <= longest_begin)
        own_begin_.insert(type == SEQUENCE_PARAMETERS ? own_begin_.begin() : own_begin_.end(),
                          with_code.begin(), with_code.end());
    if (is_parameters(type) || (type >= NEW_PICTURE && type <= FILLER)) picture_.resize(unit_);
}

void rtp_receiver::add_h264(byte_view payload) {
    if (payload.empty() || is_broken_) return;
    const auto add_whole = [this](byte_view unit) {
        if (unit.empty()) return;
        begin_unit(unit[0]);
        picture_.insert(picture_.end(), unit.begin() + 1, unit.end());
        end_unit();
    };
    const int type = payload[0] & 0x1f;
    // The second kind of fragment has two more bytes, for the order of decoding, behind its two
    // heads.
    const std::size_t head = type == FRAGMENT_B ? 4 : 2;
    const bool is_fragment = type == FRAGMENT || type == FRAGMENT_B;
    // The end of the fragmented unit never came, so the picture can't be whole.
    if (is_in_fragment_ && !is_fragment) return lose();
    if (type >= SLICE && type < SEVERAL) return add_whole(payload);
    if (type == SEVERAL) {
        for (std::size_t at = 1; at + 2 <= payload.size();) {
            const std::size_t size = bytes::load_be16(&payload[at]);
            // A length that reaches beyond the packet costs the whole picture, including units
            // already added.
            if (at + 2 + size > payload.size()) return lose();
            add_whole(payload.subspan(at + 2, size));
            at += 2 + size;
        }
        return;
    }
    if (!is_fragment || payload.size() < head) return;
    const bool begins = (payload[1] & 0x80) != 0, ends = (payload[1] & 0x40) != 0;
    // Both true is a new beginning before the old end, both false a piece whose beginning is
    // missing.
    if (begins == is_in_fragment_) return lose();
    // The unit's own head is put together again from both bytes: 0x7C and 0x85 give 0x60 | 0x05 =
    // 0x65, a key slice.
    if (begins) begin_unit(static_cast<std::uint8_t>((payload[0] & 0xe0) | (payload[1] & 0x1f)));
    picture_.insert(picture_.end(), payload.begin() + static_cast<std::ptrdiff_t>(head),
                    payload.end());
    is_in_fragment_ = !ends;
    if (ends) end_unit();
}

// ---------------------------------------------------------------- MPEG-4

// Headers of the whole sequence may stand before the picture, or come alone.
void rtp_receiver::look_at_mpeg4() {
    enum start : int { layer = 0x20, layer_end = 0x2F, group = 0xB3, picture = 0xB6 };
    std::size_t headers = picture_.size();
    bool has_layer = false;
    // Stops at the first picture, whose kind is in the byte behind its start code; hence the four
    // bytes that must follow at.
    for (std::size_t at = 0; at + 4 < picture_.size() && !facts_.has_data; ++at) {
        if (picture_[at] != 0 || picture_[at + 1] != 0 || picture_[at + 2] != 1) continue;
        const int code = picture_[at + 3];
        has_layer |= code >= layer && code <= layer_end;
        if (code == group || code == picture) headers = std::min(headers, at);
        if (code != picture) continue;
        const int kind = picture_[at + 4] >> 6; // 0 of itself alone, 2 refers to both sides
        facts_ = {
            .has_data = true, .is_key = kind == 0, .is_b = kind == 2, .is_referred_to = kind != 2};
    }
    // Without a layer's header nothing is cut off. If neither group nor picture follows, headers
    // is still the whole size and all of it moves to own_begin_.
    if (!has_layer || headers > longest_begin) return;
    const auto end = picture_.begin() + static_cast<std::ptrdiff_t>(headers);
    own_begin_.assign(picture_.begin(), end);
    picture_.erase(picture_.begin(), end);
}

// ---------------------------------------------------------------- both

bool rtp_receiver::begins_picture(byte_view payload) const {
    // The fourth byte is read below for JPEG and for packed units.
    if (payload.size() < 4) return false;
    switch (stream_.codec) {
    case rtp_payload::jpeg: return payload[1] == 0 && payload[2] == 0 && payload[3] == 0;
    case rtp_payload::mpeg4: return payload[0] == 0 && payload[1] == 0 && payload[2] == 1;
    case rtp_payload::h264: break;
    }
    const int type = payload[0] & 0x1f;
    // In a packet of several units the first one's head stands behind the packet's own and a
    // length of two bytes.
    const int first = type == SEVERAL ? payload[3] & 0x1f : type;
    // A slice doesn't count, since it could as well be a later one of a picture whose beginning is
    // lost.
    return first == NEW_PICTURE || first == SEQUENCE_PARAMETERS;
}

// Whether it differs from what was known before.
bool rtp_receiver::learn_begin() {
    if (own_begin_.empty()) return false;
    const bool is_h264 = stream_.codec == rtp_payload::h264;
    const bool is_whole = !is_h264 || !h264_find_sps(own_begin_).empty();
    const bool is_known = !std::ranges::search(begin_, own_begin_).empty();
    if (is_known) return false;
    // Sets with sequence parameters replace the old ones; picture parameters alone are added to
    // them. If that grew too long, only the new ones stay.
    if (is_whole || begin_.size() + own_begin_.size() > longest_begin) begin_.clear();
    begin_.insert(begin_.end(), own_begin_.begin(), own_begin_.end());
    if (const auto size = is_h264 ? h264_get_size(begin_) : mp4_parse_vol_size(begin_)) {
        width_ = size->width;
        height_ = size->height;
    }
    return true;
}

void rtp_receiver::finish_video() {
    if (stream_.codec == rtp_payload::mpeg4) look_at_mpeg4();
    // Done before any return, so that sets which come alone or with a picture nobody gets are
    // still learnt.
    const bool has_changed = learn_begin();
    if (!facts_.has_data || (waits_for_key_ && !facts_.is_key)) return;
    if (width_ == 0 || height_ == 0) return; // nobody could show it
    // After a beginning that isn't closed, B pictures refer to something never received. They are
    // left out until the first picture of another kind, from which on both sides are there.
    if (std::exchange(waits_for_key_, false))
        skips_b_ = !facts_.is_closed;
    else if (skips_b_ && facts_.is_b)
        return;
    else
        skips_b_ = false;
    if (facts_.is_key || has_changed) {
        // A key picture gets everything known, so that a player can begin there. Another one gets
        // just the sets that came with it, and only if they are new.
        const auto &before = facts_.is_key ? begin_ : own_begin_;
        picture_.insert(picture_.begin(), before.begin(), before.end());
    }
    ++counts_.pictures;
    // The callback gets a view of picture_, which finish() clears right afterwards; who wants to
    // keep it must copy.
    take_({picture_, facts_.is_key, timestamp_, width_, height_});
}

std::vector<std::uint8_t> rtp_begin_of(rtp_payload codec, const std::string &text) {
    std::vector<std::uint8_t> begin;
    if (codec == rtp_payload::mpeg4) {
        // Two digits make a byte. Reading ends at the first pair that isn't hexadecimal, and a
        // single digit at the end is dropped.
        for (std::size_t i = 0; i + 2 <= text.size() && str_is_hex(text.substr(i, 2)); i += 2)
            begin.push_back(
                static_cast<std::uint8_t>(std::strtoul(text.substr(i, 2).c_str(), nullptr, 16)));
        return begin;
    }
    for (const std::string &each : str_split(text, ',')) {
        const std::string unit = web_base64_decode(each);
        // A piece that yields nothing must not leave a start code without a unit.
        if (unit.empty()) continue;
        begin.insert(begin.end(), start_code.begin(), start_code.end());
        begin.insert(begin.end(), unit.begin(), unit.end());
    }
    return begin;
}
