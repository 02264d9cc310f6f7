#include "vout/connections/feed.h"

#include "delivery/ciphers/ciphers.h"
#include "delivery/formats/formats.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "vout/framestore/framestore.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <set>
#include <utility>

namespace {

constexpr int most_cameras_of_source = 64;

bool is_replay(const vout_connection &connection) {
    return connection.type == VOUT2_LOCAL_REPLAY || connection.type == VOUT2_REMOTE_REPLAY;
}

bool can_be_shown(const pic_struct &picture) {
    switch (picture.vid_format) {
    case PIC_MODE_JPEG_422:
    case PIC_MODE_JPEG_411:
    case PIC_MODE_MPEG4_P:
    case PIC_MODE_MPEG4_I:
    case PIC_MODE_MPEG4_GOV_P:
    case PIC_MODE_MPEG4_GOV_I:
    case PIC_MODE_H264_I:
    case PIC_MODE_H264_P: return true;
    default: return false;
    }
}

bool is_too_large(const pic_struct &picture) {
    return picture.width > 0 && picture.height > fsto_most_pixels / picture.width;
}

std::size_t place_of(int camera) {
    return static_cast<std::size_t>(std::clamp(camera, 0, most_cameras_of_source));
}

} // namespace

std::uint32_t recording_pacing::timestamp(const pic_struct &picture) {
    const std::int64_t now = std::int64_t{picture.time} * 1000 + picture.milliseconds % 1000;
    auto &first = first_.at(place_of(picture.camera));
    if (!first)
        log_printf(LOG_DEBUG, "VOUTPUT2: set_pacing_timestamp, PIC_PACING_RESET cam %d, %lld ms\n",
                   picture.camera, static_cast<long long>(now));
    // A recording that runs backwards, or was left for an earlier time, has no pace.
    if (!first || now <= *first || now - *first > UINT32_MAX) {
        first = now;
        return 0;
    }
    return static_cast<std::uint32_t>(now - *first);
}

// Sound of a camera goes with that camera's pictures, other sound with the first ones.
std::uint32_t recording_pacing::timestamp(const aud_header &sound) const {
    const auto &own = first_.at(place_of(static_cast<int>(std::min<std::uint32_t>(
        sound.channel, static_cast<std::uint32_t>(most_cameras_of_source)))));
    const auto any =
        std::ranges::find_if(first_, [](const auto &each) { return each.has_value(); });
    if (!own && any == first_.end()) return 0;
    const std::int64_t now = std::int64_t{sound.seconds} * 1000 + sound.milliseconds % 1000;
    const std::int64_t first = own ? *own : **any;
    return now > first && now - first <= UINT32_MAX ? static_cast<std::uint32_t>(now - first) : 0;
}

connection_feed::connection_feed(vout_connection &connection)
    : connection_(connection), is_replay_(is_replay(connection)), looked_at_(kernel::now_ms()),
      begin_(looked_at_) {
    connection.got_iframe_mask = 0;
}

// False for a camera that nobody asked for. A source of one camera needn't say which it is.
bool connection_feed::find_camera(pic_struct &picture) const {
    const mask64 wanted = connection_.cameras;
    if (picture.camera == 0 && std::popcount(wanted) <= 1)
        picture.camera = wanted != 0 ? std::countr_zero(wanted) + 1 : 1;
    if (picture.camera < 1 || picture.camera > most_cameras_of_source) return false;
    return wanted == 0 || mask64_test_bit(wanted, static_cast<unsigned>(picture.camera - 1));
}

// A decoder begins with a key picture, and once more after an error.
bool connection_feed::can_be_decoded(const pic_struct &picture) {
    const mask64 bit = mask64{1} << (picture.camera - 1);
    if (is_key_picture(picture))
        connection_.got_iframe_mask |= bit;
    else
        connection_.has_predicted = true;
    if ((connection_.got_iframe_mask & bit) != 0) return true;
    if (without_key_.at(place_of(picture.camera))++ == 0)
        log_printf(LOG_DEBUG, "VOUTPUT2: send_video_data, no I frame yet for camera %d\n",
                   picture.camera);
    return false;
}

// Cameras that can be followed are interrupted for another one only once a minute.
bool connection_feed::is_hopeless(int camera) {
    constexpr int patience = 100;
    const int missed = without_key_.at(place_of(camera));
    if (missed < patience) return false;
    const mask64 bit = mask64{1} << (camera - 1);
    const bool was_in_vain =
        (std::exchange(connection_.begun_anew, connection_.begun_anew | bit) & bit) != 0;
    const bool has_others = (connection_.got_iframe_mask & ~bit) != 0;
    if (!was_in_vain || !has_others) return true;
    if (missed == patience) connection_show_status(connection_, "noimage.jpg", camera);
    return false;
}

// Told once, since the next ones are like it.
void connection_feed::skip(const pic_struct &picture, const char *why) {
    if (std::exchange(has_told_, true)) return;
    log_printf(LOG_DEBUG, "VOUTPUT2: Skipping vid_format %d%s\n", picture.vid_format, why);
    if (*why != 0) connection_show_status(connection_, "noimage.jpg");
}

bool connection_feed::show(pic_struct picture, std::span<const std::uint8_t> content,
                           const std::string &site) {
    if (picture.vid_format == PIC_MODE_XML) {
        const auto begin = static_cast<std::size_t>(std::max(picture.comment_length, 0));
        connection_note_lenses(connection_,
                               bytes::as_text(content.subspan(std::min(begin, content.size()))));
        return true;
    }
    if (!find_camera(picture)) return true;
    const bool is_enciphered = (picture.flags & PIC_CIPHER) != 0;
    if (is_enciphered || !can_be_shown(picture)) {
        skip(picture, is_enciphered ? ", enciphered" : "");
        return true;
    }
    if (!can_be_decoded(picture)) return !is_hopeless(picture.camera);
    if (is_too_large(picture))
        skip(picture, ", too large");
    else if (!deliver(picture, content, site))
        return false;
    if (!is_replay_) {
        record_image(connection_, picture, content);
        look_for_silent_cameras(picture.camera);
    }
    count(picture);
    return true;
}

// The last picture of a camera that was switched off at its unit mustn't pass for a live one, while
// others of that unit go on.
void connection_feed::look_for_silent_cameras(int seen) {
    constexpr std::int64_t patience_ms = 20'000;
    constexpr int enough_pictures = 100; // slow links take longer
    seen_cameras_ |= mask64{1} << (seen - 1);
    const std::int64_t now = kernel::now_ms();
    if (++seen_pictures_ < enough_pictures || now < looked_at_ + patience_ms) return;
    for (mask64 silent = connection_.cameras & ~seen_cameras_; silent != 0; silent &= silent - 1)
        connection_show_status(connection_, "noimage.jpg", std::countr_zero(silent) + 1);
    looked_at_ = now;
    seen_pictures_ = 0;
    seen_cameras_ = 0;
}

bool connection_feed::deliver(const pic_struct &picture, std::span<const std::uint8_t> content,
                              const std::string &site) {
    const auto is_stopped = [](void *connection) {
        return static_cast<vout_connection *>(connection)->is_stopped.load();
    };
    pic_buffer *const buffer =
        get_pic_buffer(pic_header_size + content.size(), is_stopped, &connection_);
    if (buffer == nullptr) {
        log_printf(LOG_DEBUG, "VOUTPUT2: send_video_data, failed to get pic buff\n");
        connection_.got_iframe_mask = 0; // what builds on this picture can't be decoded
        return true;
    }
    std::memcpy(buffer->memory, &picture, pic_header_size);
    std::ranges::copy(std::as_bytes(content), buffer->memory + pic_header_size);
    const std::uint32_t due = is_replay_ ? pacing_.timestamp(picture) : 0;
    if (connection_deliver(connection_, buffer, due, site.c_str()) == 0) return true;
    log_printf(LOG_DEBUG, "VOUTPUT2: send_video_data, decompression problem\n");
    return false;
}

void connection_feed::play(const aud_header &sound, std::span<const std::uint8_t> coded) const {
    if (coded.empty()) return;
    std::set<int> monitors;
    for (const vout_route &each : connection_routes(connection_)) monitors.insert(each.monitor);
    const std::uint32_t due = is_replay_ ? pacing_.timestamp(sound) : 0;
    if (vout_sound_calls.play != nullptr)
        for (const int monitor : monitors) vout_sound_calls.play.load()(monitor, sound, coded, due);
    if (!is_replay_) record_audio(sound, coded);
}

// ---------------------------------------------------------------- statistics

void connection_feed::count(const pic_struct &picture) {
    constexpr std::int64_t window_ms = 60'000;
    ++pictures_;
    bytes_ += picture.size;
    for (const vout_route &each : connection_routes(connection_, picture.camera))
        ++shown_.at(static_cast<std::size_t>(each.segment));
    const std::int64_t now = kernel::now_ms();
    if (now < begin_ + window_ms) return;
    const std::int64_t seconds = (now - begin_) / 1000;
    const auto each_second = [&](std::int64_t count) {
        return static_cast<int>((count + seconds / 2) / seconds);
    };
    std::string segments;
    for (std::size_t i = 0; i < shown_.size(); ++i)
        if (shown_[i] > 0)
            segments += str_printf(" %zu:%d(%d)", i, shown_[i], each_second(shown_[i]));
    log_printf(LOG_DEBUG, "VOUTPUT2: Segments 0-%zu%s\n", shown_.size() - 1, segments.c_str());
    log_printf(
        LOG_DEBUG, "VOUTPUT2: %d pix pushed at %d pix per sec, %lld bytes at %d bytes per second\n",
        pictures_, each_second(pictures_), static_cast<long long>(bytes_), each_second(bytes_));
    begin_ = now;
    pictures_ = 0;
    bytes_ = 0;
    shown_ = {};
    without_key_ = {}; // a few a minute are no reason to begin anew
    connection_.begun_anew = 0;
}
