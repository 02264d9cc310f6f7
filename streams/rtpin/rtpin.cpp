#include "streams/rtpin/rtpin.h"

#include "pictures/bitstream/bitstream.h"
#include "runtime/bytes/bytes.h"
#include "runtime/encodings/encodings.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <utility>

namespace {

constexpr std::array<std::uint8_t, 4> start_code = {0, 0, 0, 1};
constexpr std::size_t largest_picture = 4 << 20; // a stream without marks isn't a picture

struct rtp_head {
    bool has_mark = false;
    int type = 0;
    std::uint16_t sequence = 0;
    std::uint32_t timestamp = 0, source = 0;
    std::span<const std::uint8_t> payload;
};

// None for a packet that isn't whole.
std::optional<rtp_head> parse(std::span<const std::uint8_t> packet) {
    constexpr std::size_t fixed = 12;
    if (packet.size() < fixed || packet[0] >> 6 != 2) return {};
    std::size_t begin = fixed + 4U * (packet[0] & 15U);
    if ((packet[0] & 0x10) != 0) {
        if (begin + 4 > packet.size()) return {};
        begin += 4 + 4U * bytes::load_be16(&packet[begin + 2]);
    }
    const std::size_t padding = (packet[0] & 0x20) != 0 ? packet.back() : 0;
    if (begin + padding > packet.size()) return {};
    return rtp_head{
        (packet[1] & 0x80) != 0,      packet[1] & 0x7f,
        bytes::load_be16(&packet[2]), bytes::load_be32(&packet[4]),
        bytes::load_be32(&packet[8]), packet.subspan(begin, packet.size() - begin - padding)};
}

} // namespace

// An old packet changes nothing; a gap costs what comes up to the next key picture.
bool rtp_receiver::is_next(std::uint16_t sequence) {
    constexpr int most_late = 32766;
    const auto expected = static_cast<std::uint16_t>(last_ + 1);
    if (has_last_ && sequence == last_) {
        ++counts_.duplicate;
        return false;
    }
    const auto behind = static_cast<std::uint16_t>(expected - sequence);
    if (has_last_ && sequence != expected && behind <= most_late) {
        ++counts_.out_of_order;
        return false;
    }
    if (has_last_ && sequence != expected) {
        counts_.lost += static_cast<std::uint16_t>(sequence - expected);
        has_gap_ = true;
    }
    if (has_last_ && sequence < last_) cycles_ += 0x10000;
    has_last_ = true;
    last_ = sequence;
    return true;
}

void rtp_receiver::lose() {
    picture_.clear();
    waits_for_key_ = true;
    is_broken_ = true;
    is_in_fragment_ = false;
}

void rtp_receiver::packet(std::span<const std::uint8_t> packet) {
    const auto head = parse(packet);
    if (!head || head->type != stream_.payload_type) return;
    if (!knows_source_) expect_source(head->source);
    if (head->source != source_ || !is_next(head->sequence)) return;
    ++counts_.packets;
    counts_.bytes += packet.size();
    // A camera that sends no marks tells by the time that a new picture begins.
    if (has_gap_) picture_.clear();
    if (head->timestamp != timestamp_ && (!picture_.empty() || is_broken_)) finish();
    timestamp_ = head->timestamp;
    // Nobody can tell to which picture the lost packets belonged.
    if (std::exchange(has_gap_, false)) lose();
    if (picture_.size() + head->payload.size() > largest_picture) lose();
    if (stream_.codec == rtp_payload::h264)
        add_h264(head->payload);
    else if (stream_.codec == rtp_payload::jpeg)
        add_jpeg(head->payload);
    else if (!is_broken_)
        picture_.insert(picture_.end(), head->payload.begin(), head->payload.end());
    if (head->has_mark) finish();
}

// ---------------------------------------------------------------- H.264

void rtp_receiver::add_unit(std::span<const std::uint8_t> unit) {
    if (unit.empty() || is_broken_) return;
    picture_.insert(picture_.end(), start_code.begin(), start_code.end());
    picture_.insert(picture_.end(), unit.begin(), unit.end());
}

void rtp_receiver::add_h264(std::span<const std::uint8_t> payload) {
    constexpr int several = 24, fragment = 28, fragment_b = 29;
    if (payload.empty()) return;
    const int type = payload[0] & 0x1f;
    if (type >= 1 && type < several) return add_unit(payload);
    if (type == several) {
        for (std::size_t at = 1; at + 2 <= payload.size();) {
            const std::size_t size = bytes::load_be16(&payload[at]);
            if (at + 2 + size > payload.size()) return lose();
            add_unit(payload.subspan(at + 2, size));
            at += 2 + size;
        }
        return;
    }
    const std::size_t head = type == fragment_b ? 4 : 2;
    if ((type != fragment && type != fragment_b) || payload.size() < head) return;
    const bool begins = (payload[1] & 0x80) != 0, ends = (payload[1] & 0x40) != 0;
    if (begins) {
        const auto first = static_cast<std::uint8_t>((payload[0] & 0xe0) | (payload[1] & 0x1f));
        add_unit({&first, 1});
        is_in_fragment_ = !is_broken_;
    }
    if (!is_in_fragment_) return;
    picture_.insert(picture_.end(), payload.begin() + static_cast<std::ptrdiff_t>(head),
                    payload.end());
    is_in_fragment_ = !ends;
}

// ---------------------------------------------------------------- whole pictures

void rtp_receiver::finish() {
    std::vector<std::uint8_t> whole;
    whole.swap(picture_);
    const bool was_broken = std::exchange(is_broken_, false);
    is_in_fragment_ = false;
    if (whole.empty() || was_broken) return;
    if (stream_.codec == rtp_payload::jpeg) { // each stands alone
        if (whole.size() < 2 || whole.back() != 0xD9) whole.insert(whole.end(), {0xFF, 0xD9});
        ++counts_.pictures;
        return take_({whole, true, timestamp_, width_, height_});
    }

    const bool is_h264 = stream_.codec == rtp_payload::h264;
    // A key picture may come without what it begins with.
    const bool has_begin = is_h264 ? !h264_find_sps(whole).empty() : mp4_is_vos_start(whole);
    bool is_key = is_h264 ? h264_is_key_frame(whole) : mp4_is_key_frame(whole);
    if (is_h264 && !is_key)
        for (std::size_t at = 0; at + 5 <= whole.size() && !is_key; ++at)
            is_key = std::equal(start_code.begin(), start_code.end(),
                                whole.begin() + static_cast<std::ptrdiff_t>(at)) &&
                     (whole[at + 4] & 0x1f) == 5;
    if (is_key && !has_begin)
        whole.insert(whole.begin(), stream_.begin.begin(), stream_.begin.end());
    if (!is_key && waits_for_key_) return;
    if (is_key) {
        const auto size = is_h264 ? h264_get_size(whole) : mp4_parse_vol_size(whole);
        if (size) {
            width_ = size->width;
            height_ = size->height;
        }
    }
    if (width_ == 0 || height_ == 0) return; // nobody could show it
    waits_for_key_ = false;
    ++counts_.pictures;
    take_({whole, is_key, timestamp_, width_, height_});
}

std::vector<std::uint8_t> rtp_begin_of(rtp_payload codec, const std::string &text) {
    std::vector<std::uint8_t> begin;
    if (codec == rtp_payload::mpeg4) {
        for (std::size_t i = 0; i + 2 <= text.size() && str_is_hex(text.substr(i, 2)); i += 2)
            begin.push_back(
                static_cast<std::uint8_t>(std::strtoul(text.substr(i, 2).c_str(), nullptr, 16)));
        return begin;
    }
    for (const std::string &each : str_split(text, ',')) {
        const std::string unit = web_base64_decode(each);
        if (unit.empty()) continue;
        begin.insert(begin.end(), start_code.begin(), start_code.end());
        begin.insert(begin.end(), unit.begin(), unit.end());
    }
    return begin;
}
