// From packets to pictures. What the codecs' units say stands in video.cpp and jpeg.cpp.
#include "streams/rtpin/rtpin.h"

#include "pictures/images/images.h"
#include "runtime/bytes/bytes.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

namespace {

// payload is a view into the packet and lives no longer than that.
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
    // The low four bits count further sources of four bytes each: with 3 of them the payload
    // begins at 24.
    std::size_t begin = fixed + 4U * (packet[0] & 15U);
    if ((packet[0] & 0x10) != 0) {
        if (begin + 4 > packet.size()) return {};
        // The length is in words of four bytes and leaves out the extension's own first four: a 1
        // there skips 8 bytes.
        begin += 4 + 4U * bytes::load_be16(&packet[begin + 2]);
    }
    // The last byte tells how many bytes of padding there are, itself included.
    const std::size_t padding = (packet[0] & 0x20) != 0 ? packet.back() : 0;
    // One check for sources, extension and padding together; without it the length of the payload
    // below could wrap around.
    if (begin + padding > packet.size()) return {};
    return rtp_head{
        (packet[1] & 0x80) != 0,      packet[1] & 0x7f,
        bytes::load_be16(&packet[2]), bytes::load_be32(&packet[4]),
        bytes::load_be32(&packet[8]), packet.subspan(begin, packet.size() - begin - padding)};
}

} // namespace

// The stream's parameter sets pass through own_begin_ so that learn_begin() can take them like
// those of a picture. They are cleared afterwards, or they would count as having come with the
// first one.
rtp_receiver::rtp_receiver(stream wanted, picture_function take)
    : stream_(std::move(wanted)), take_(std::move(take)), own_begin_(stream_.begin) {
    learn_begin();
    own_begin_.clear();
}

// An old packet changes nothing; a gap costs what comes up to the next key picture.
bool rtp_receiver::is_next(std::uint16_t sequence) {
    // Distances are taken modulo 65536. With 100 expected, 98 is 2 behind and late, while 103 is
    // 65533 behind and so 3 ahead: three packets are lost.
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
    // Going from 65535 to 0 starts another round, which highest_sequence() puts above the 16 bits.
    if (has_last_ && sequence < last_) cycles_ += 0x10000;
    has_last_ = true;
    last_ = sequence;
    return true;
}

void rtp_receiver::note_arrival(std::uint32_t timestamp) {
    constexpr std::uint32_t clock_khz = 90;
    // Ticks times 90 are in the stream's clock. The sum may wrap, as only the difference between
    // two packets counts.
    const std::uint32_t transit = timer_get_ticks() * clock_khz - timestamp;
    const auto change = static_cast<std::int32_t>(transit - std::exchange(last_transit_, transit));
    // The first packet has none to be compared with; packet() has counted it already.
    if (counts_.packets <= 1) return;
    constexpr std::uint32_t most = 1U << 24;
    // Each step moves the jitter by a sixteenth, kept 16 times as large to stay in whole numbers.
    // From 0 a change of 160 gives 160, or a jitter of 10; an even packet after it gives 150. The
    // limit keeps a jump of the camera's clock from overflowing the sum.
    jitter_16_ += std::min(static_cast<std::uint32_t>(std::abs(std::int64_t{change})), most) -
                  (jitter_16_ + 8) / 16;
}

// Gives up the present picture. is_broken_ holds until finish(), waits_for_key_ until a key
// picture comes. What is known in begin_ and jpeg_tables_ stays.
void rtp_receiver::lose() {
    picture_.clear();
    own_begin_.clear();
    waits_for_key_ = true;
    is_broken_ = true;
    is_in_fragment_ = false;
}

// Mostly nobody can tell to which picture the lost packets belonged.
void rtp_receiver::pass_gap(bool is_same_picture, std::span<const std::uint8_t> payload) {
    if (!is_same_picture) {
        is_broken_ = true; // the one before lacks its end, if that hadn't come
        finish();
        lose();
        // The gap lay between two pictures or took the beginning of this one. Only a payload that
        // surely begins a picture may be used; otherwise all up to the next one is dropped.
        is_broken_ = !begins_picture(payload);
        return;
    }
    if (is_in_fragment_) end_unit(); // its beginning tells enough
    if (stream_.codec == rtp_payload::mpeg4) look_at_mpeg4();
    const bool can_be_missed =
        stream_.goes_on_after_lost_b && facts_.has_data && !facts_.is_referred_to;
    // lose() always asks for a key picture. If no other picture refers to this one, the state
    // before is put back and the next can follow at once.
    const bool was_waiting = waits_for_key_;
    lose();
    if (can_be_missed) waits_for_key_ = was_waiting;
}

void rtp_receiver::packet(std::span<const std::uint8_t> packet) {
    const auto head = parse(packet);
    if (!head || head->type != stream_.payload_type) return;
    // With has_one_source a camera may change its source in the middle; otherwise the first one
    // known stays.
    if (!knows_source_ || stream_.has_one_source) expect_source(head->source);
    if (head->source != source_ && !wrong_source_) wrong_source_ = head->source;
    // Strangers are dropped before is_next(), so that their numbers can't make gaps in the
    // camera's.
    if (head->source != source_ || !is_next(head->sequence)) return;
    ++counts_.packets;
    counts_.bytes += packet.size();
    note_arrival(head->timestamp);
    const bool is_same_picture = is_under_way_ && head->timestamp == timestamp_;
    if (std::exchange(has_gap_, false))
        pass_gap(is_same_picture, head->payload);
    else if (!is_same_picture)
        finish(); // a camera that sends no marks tells by the time that a new picture begins
    timestamp_ = head->timestamp;
    is_under_way_ = true;
    // Checked before anything is added. lose() marks the picture as broken, so the branches below
    // leave the payload out.
    if (picture_.size() + own_begin_.size() + head->payload.size() > pic_max_size()) lose();
    if (stream_.codec == rtp_payload::h264)
        add_h264(head->payload);
    else if (stream_.codec == rtp_payload::jpeg)
        add_jpeg(head->payload);
    else if (!is_broken_)
        picture_.insert(picture_.end(), head->payload.begin(), head->payload.end());
    if (head->has_mark) finish();
}

// Reached by the mark, by a new timestamp or by a gap. A picture of parameter sets alone still
// goes on to finish_video(), which learns them. waits_for_key_ isn't reset here, since it belongs
// to the stream and not to one picture.
void rtp_receiver::finish() {
    if (is_in_fragment_) lose(); // of a unit without an end
    if (!is_broken_ && !(picture_.empty() && own_begin_.empty()))
        stream_.codec == rtp_payload::jpeg ? finish_jpeg() : finish_video();
    picture_.clear();
    own_begin_.clear();
    facts_ = {};
    is_broken_ = false;
    is_under_way_ = false;
}
