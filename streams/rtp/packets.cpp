#include "streams/rtp/packets.h"

#include "pictures/bitstream/bitstream.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {

constexpr std::size_t largest_unit = 1460;
constexpr std::size_t largest_fragment = 1458;
constexpr std::size_t largest_part = 1460; // of an MPEG-4 picture
constexpr std::uint8_t marker = 0x80;

// Behind the next start code of three bytes; the end when there is none.
std::size_t next_start(std::span<const std::uint8_t> data, std::size_t from) {
    for (std::size_t at = from; at + 3 <= data.size(); ++at)
        if (data[at] == 0 && data[at + 1] == 0 && data[at + 2] == 1) return at + 3;
    return data.size();
}

} // namespace

rtp_packetiser::rtp_packetiser(rtp_codec codec, std::uint32_t source)
    : codec_(codec), counts_{.source = source}, sequence_(static_cast<std::uint16_t>(random15())) {}

void rtp_packetiser::send(std::span<const std::uint8_t> picture, std::uint32_t milliseconds,
                          int width, int height, const sender &send) {
    timestamp_ = milliseconds * rtp_clock_khz;
    if (codec_ == rtp_codec::h264) return send_h264(picture, send);
    if (!mp4_is_key_frame(picture) || mp4_is_vos_start(picture)) return send_mpeg4(picture, send);
    std::vector<std::uint8_t> &whole = with_configuration_;
    whole.resize(64);
    whole.resize(static_cast<std::size_t>(mp4_write_vos_vol_header(whole, width, height)));
    whole.insert(whole.end(), picture.begin(), picture.end());
    send_mpeg4(whole, send);
}

void rtp_packetiser::send_h264(std::span<const std::uint8_t> picture, const sender &send) {
    for (std::size_t begin = next_start(picture, 0); begin < picture.size();) {
        const std::size_t next = next_start(picture, begin);
        std::size_t end = next == picture.size() ? next : next - 3;
        // Zeros behind a unit belong to the next start code.
        while (end > begin && picture[end - 1] == 0) --end;
        const bool is_last = next == picture.size();
        if (end > begin && !send_unit(picture.subspan(begin, end - begin), is_last, send)) return;
        begin = next;
    }
}

bool rtp_packetiser::send_unit(std::span<const std::uint8_t> unit, bool is_last,
                               const sender &send) {
    if (unit.size() <= largest_unit) return emit({}, unit, is_last, send);
    constexpr std::uint8_t fragment = 28, begins = 0x80, ends = 0x40;
    const auto kind = static_cast<std::uint8_t>(unit[0] & 0x1f);
    std::array<std::uint8_t, 2> prefix = {static_cast<std::uint8_t>((unit[0] & 0xe0) | fragment),
                                          static_cast<std::uint8_t>(begins | kind)};
    for (std::size_t at = 1; at < unit.size(); at += largest_fragment) {
        const auto part = unit.subspan(at, std::min(largest_fragment, unit.size() - at));
        const bool is_end = at + part.size() == unit.size();
        if (is_end) prefix[1] = static_cast<std::uint8_t>(prefix[1] | ends);
        if (!emit(prefix, part, is_last && is_end, send)) return false;
        prefix[1] = kind;
    }
    return true;
}

void rtp_packetiser::send_mpeg4(std::span<const std::uint8_t> picture, const sender &send) {
    for (std::size_t at = 0; at < picture.size(); at += largest_part) {
        const auto part = picture.subspan(at, std::min(largest_part, picture.size() - at));
        if (!emit({}, part, at + part.size() == picture.size(), send)) return;
    }
}

bool rtp_packetiser::emit(std::span<const std::uint8_t> prefix,
                          std::span<const std::uint8_t> payload, bool is_last, const sender &send) {
    const std::uint8_t type = codec_ == rtp_codec::h264 ? 97 : 96;
    head_[0] = 0x80;
    head_[1] = static_cast<std::uint8_t>((is_last ? marker : 0) | type);
    bytes::store_be16(&head_[2], sequence_++);
    bytes::store_be32(&head_[4], timestamp_);
    bytes::store_be32(&head_[8], counts_.source);
    std::ranges::copy(prefix, head_.begin() + head_size);
    ++counts_.packets;
    counts_.bytes += static_cast<std::uint32_t>(prefix.size() + payload.size());
    return send(std::span(head_).first(head_size + prefix.size()), payload);
}

rtp_codec rtp_codec_in(const pic_struct &picture) {
    switch (picture.vid_format) {
    case PIC_MODE_MPEG4_P:
    case PIC_MODE_MPEG4_I:
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_MPEG4_GOV_I: return rtp_codec::mpeg4;
    case PIC_MODE_H264_I:
    case PIC_MODE_H264_P: return rtp_codec::h264;
    default: return rtp_codec::none;
    }
}

bool rtp_is_key(const rtp_packetiser &packets, std::span<const std::uint8_t> picture) {
    return packets.codec() == rtp_codec::h264 ? h264_is_key_frame(picture)
                                              : mp4_is_key_frame(picture);
}

std::array<std::uint8_t, 48> rtp_sender_report(const rtp_sent &from, std::uint32_t timestamp,
                                               std::uint64_t wall_ms) {
    constexpr std::uint64_t seconds_1900_to_1970 = 2208988800;
    constexpr std::string_view name = "karto";
    std::array<std::uint8_t, 48> report{};
    report[0] = 0x80;
    report[1] = 200;
    bytes::store_be16(&report[2], 6);
    bytes::store_be32(&report[4], from.source);
    bytes::store_be32(&report[8],
                      static_cast<std::uint32_t>(wall_ms / 1000 + seconds_1900_to_1970));
    bytes::store_be32(&report[12], static_cast<std::uint32_t>((wall_ms % 1000 << 32) / 1000));
    bytes::store_be32(&report[16], timestamp);
    bytes::store_be32(&report[20], from.packets);
    bytes::store_be32(&report[24], from.bytes);
    report[28] = 0x81;
    report[29] = 202;
    bytes::store_be16(&report[30], 4);
    bytes::store_be32(&report[32], from.source);
    report[36] = 1; // what it is called
    report[37] = static_cast<std::uint8_t>(name.size());
    std::ranges::copy(name, report.begin() + 38);
    return report;
}

std::array<std::uint8_t, 16> rtp_goodbye(std::uint32_t source) {
    std::array<std::uint8_t, 16> text{0x80, 201, 0, 1, 0, 0, 0, 0, 0x81, 203, 0, 1};
    bytes::store_be32(&text[4], source); // every message begins with a report, here an empty one
    bytes::store_be32(&text[12], source);
    return text;
}
