// What becomes of a packet that came through a stream.
#include "streams/imgstreams/internal.h"

#include "alarms/detectors/detectors.h"
#include "alarms/events/events.h"
#include "analytics/vmdserv/vmdserv.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/privacy/privacy.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "streams/packets/packets.h"
#include "streams/packets/signature.h"
#include "web/hmac/hmac.h"
#include "web/seclog/seclog.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

// Its entry begins as a function that does nothing, so take_sound can call it without asking
// whether a service has set its own.
img_stream_services img_stream_calls;

namespace imgstreams {

namespace {

// ---------------------------------------------------------------- signed video

struct signature_counts {
    // Pictures since the last report, counted apart by what was wrong with them.
    std::uint32_t is_unsigned = 0, is_untrusted = 0;
};
std::array<signature_counts, most_cameras> signatures; // "streamrx" only

// Cameras for which somebody set a key have to sign their pictures.
void check_signature(int camera, const pic_struct &header, const pic_parts &parts) {
    // Cameras count from 1, keys and the arrays here from 0. The outcome is counted and logged; it
    // doesn't hold the picture back.
    const auto key = hkm_get_receiver_key(camera - 1);
    if (!key || key->empty()) return;
    const std::string_view comment(reinterpret_cast<const char *>(parts.comment.data()),
                                   parts.comment.size());
    signature_counts &counts = signatures.at(static_cast<std::size_t>(camera - 1));
    const auto tell = [camera](std::uint32_t &count, const char *how, const char *event) {
        // Counts each picture but logs just the first of its kind. Of 300 unsigned pictures in a
        // minute, one is told at once, and report_signatures gives the number 300 and sets the
        // count back to 0.
        if (count++ > 0) return; // once between two reports
        log_printf(LOG_DEBUG, "HMAC: %s video received cam %d\n", how, camera);
        eh_sec_log_event(SEC_EVENT_DATABASE | SEC_EVENT_ZONE, camera, event, "%s", "");
    };
    switch (stream_check_signature(*key, header, comment, parts.data)) {
    case stream_trust::is_signed: return;
    case stream_trust::is_unsigned:
        return tell(counts.is_unsigned, "Unsigned", "Unsigned Video Received");
    case stream_trust::is_untrusted:
        return tell(counts.is_untrusted, "Untrusted", "Untrusted Video Received");
    }
}

// ---------------------------------------------------------------- pictures

// Pictures and sound keep the time at which they were taken, unless that clock is far off: what is
// recorded has to be found under this unit's time. A clock that is hardly too far off mustn't
// change sides with every picture, whose times would go to and fro. The milliseconds of this unit's
// time.
std::uint32_t correct_time(int camera, std::uint32_t &time, std::uint32_t &time_milliseconds) {
    constexpr std::int64_t tolerated = 5, trusted_again = 2; // seconds
    // Begins as false: a camera's clock is believed until it is more than 5 seconds off. Pictures
    // and sound share the entry, so both change sides together.
    static std::array<bool, most_cameras> is_off;            // "streamrx" only
    bool &own = is_off.at(static_cast<std::size_t>(camera - 1));
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    time_ms(&seconds, &milliseconds);
    // The limit depends on the side the camera is on. At 6 seconds off it gets this unit's time;
    // at 3 it still does, and at 2 its own clock counts again. The 64 bits let the difference of
    // two unsigned times go below zero.
    own = std::abs(std::int64_t{time} - seconds) > (own ? trusted_again : tolerated);
    if (own) {
        time = seconds;
        time_milliseconds = milliseconds;
    }
    // This unit's milliseconds, even when the camera's own time was kept.
    return milliseconds;
}

// Takes the header by value because time, camera and title are changed for this unit, while the
// caller's stays as it came.
void hand_out(int camera, pic_struct header, const pic_parts &parts) {
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return;
    // Holds the image until the function returns, also when it does so early.
    const img_ref held(img);
    // Has to come before the header is copied into the image, since it corrects the time in that
    // header.
    img->timestamp = correct_time(camera, header.time, header.milliseconds);
    header.camera = camera;
    strncpy_term(header.title, vidfncs_get_camera_title(camera));
    *img_header(img) = header;
    const std::string_view comment(reinterpret_cast<const char *>(parts.comment.data()),
                                   parts.comment.size());
    // Only another unit's comment is followed for privacy and camera settings; an RTSP camera in
    // another mode has no such unit behind it.
    if (vidfncs_camera_mode(camera) == CAMERA_REMOTE) {
        privacy_follow_source(camera, comment);
        vidfncs_follow_source(camera, comment);
    }
    // An empty span means there is no room: the picture is dropped here, though it has been
    // counted as received.
    const auto room = img_make_room(img, comment, parts.data.size(), parts.masks);
    if (room.empty()) return;
    std::ranges::copy(parts.data, room.begin());
    imgrequest_distribute_img_struct(camera, -1, 0, img);
}

// Returns 0, "no camera's picture", so callers can count, log and leave in one statement. Sound
// uses it, too.
int refuse_picture(stream_counts &counts, const char *text, int number) {
    ++counts.errors;
    log_printf(LOG_DEBUG, "IMG_STREAMS: %s (%d)\n", text, number);
    return 0;
}

// Goes from cheap checks to costly ones, and each makes the next possible: a whole header, a
// camera within the arrays, one that this stream brings, a known format, and parts that fit the
// payload. Only then is the picture counted and used.
int take_picture(std::span<const std::uint8_t> payload, mask64 cameras, stream_counts &counts) {
    if (payload.size() < pic_header_size)
        return refuse_picture(counts, "Bad image_size", static_cast<int>(payload.size()));
    pic_struct header = pic_header_load(payload.first<pic_header_size>());
    const int camera = header.camera;
    if (camera < 1 || camera > most_cameras)
        return refuse_picture(counts, "Bad camera number received", camera);
    // A source may speak just for the cameras that were joined to it. With camera 7 alone the mask
    // is 0x40, and a picture for camera 3 is refused.
    if (!mask64_test_bit(cameras, static_cast<unsigned>(camera - 1)))
        return refuse_picture(counts, "Invalid camera number received", camera);
    if (vid_format_to_codec_class(header.vid_format) < 0)
        return refuse_picture(counts, "Bad image format", header.vid_format);
    const auto parts = pic_find_parts(header, payload.subspan(pic_header_size));
    if (!parts || parts->data.empty()) return refuse_picture(counts, "Bad image_size", header.size);
    ++counts.pictures;
    counts.picture_bytes += payload.size();
    // Before hand_out, because the signature covers the time as the sender wrote it, which
    // hand_out may correct.
    check_signature(camera, header, *parts);
    if (vidfncs_camera_mode(camera) == CAMERA_REMOTE)
        alarms_ip_stream_alarm_status_changed(camera, header.active_alarms);
    hand_out(camera, header, *parts);
    return camera;
}

// ---------------------------------------------------------------- others

int take_sound(int camera, std::span<const std::uint8_t> payload, stream_counts &counts) {
    // Returns 0 for good sound as well: it mustn't renew last_picture, or a unit that sends sound
    // but no pictures would never be asked again for being silent.
    if (payload.size() < aud_header_size)
        return refuse_picture(counts, "Bad audio size", static_cast<int>(payload.size()));
    aud_header sound = aud_header_load(payload.data());
    const std::span<const std::uint8_t> behind = payload.subspan(aud_header_size);
    // Compares in two steps rather than adding two lengths from the packet. With 100 bytes behind
    // the header and a first_length of 20, length may be 80 at most; the first test keeps the
    // subtraction from going below 0.
    if (sound.first_length > behind.size() || sound.length > behind.size() - sound.first_length)
        return refuse_picture(counts, "Bad audio size", static_cast<int>(sound.length));
    ++counts.sounds;
    counts.sound_bytes += payload.size();
    correct_time(camera, sound.seconds, sound.milliseconds);
    // Skips the first_length bytes and passes on the samples alone. The span points into the
    // reader's buffer, which the next packet overwrites, so a service that needs them longer has
    // to copy them.
    img_stream_calls.sound(camera, sound, behind.subspan(sound.first_length, sound.length));
    return 0;
}

// What the camera's own unit says about it. Only the picture's header names the camera.
void take_description(std::span<const std::uint8_t> payload, mask64 cameras) {
    // What doesn't fit is passed over here without counting an error, unlike pictures and sound.
    if (payload.size() < pic_header_size) return;
    const pic_struct header = pic_header_load(payload.first<pic_header_size>());
    const int camera = header.camera;
    const auto parts = pic_find_parts(header, payload.subspan(pic_header_size));
    if (!parts || header.vid_format != PIC_MODE_XML || camera < 1 || camera > most_cameras ||
        !mask64_test_bit(cameras, static_cast<unsigned>(camera - 1)))
        return;
    const std::string_view text(reinterpret_cast<const char *>(parts->data.data()),
                                parts->data.size());
    // The text ends at its first zero byte; without one find gives npos and all of it is taken.
    capability_str_build(camera, nullptr, text.substr(0, text.find('\0')));
}

// Reads ten little-endian words, 40 bytes, whatever this machine's byte order is. The cast
// compiles only for a type of exactly that size.
template <typename Results> bool load_results(std::span<const std::uint8_t> from, Results &to) {
    std::array<std::uint32_t, 10> words{};
    if (from.size() != sizeof words) return false; // other messages have that number, too
    for (std::size_t n = 0; n < words.size(); ++n) words[n] = bytes::load_le32(&from[4 * n]);
    to = std::bit_cast<Results>(words);
    return true;
}

// Results are used only when load_results has filled them; a message of another type or size ends
// here without a word.
void take_message(const stream_packet &packet) {
    vmd_zone_results zones;
    vmd_activity_results activity;
    if (packet.type == STREAM_MOTION && load_results(packet.payload, zones))
        vmd_serv_zone_results_in(packet.camera, zones);
    if (packet.type == STREAM_ACTIVITY && load_results(packet.payload, activity))
        vmd_serv_activity_results_in(packet.camera, activity);
}

} // namespace

// The result tells the reader whose last_picture to renew, so it is above 0 for pictures alone.
// The mask is the reader's copy of the cameras that come with this stream.
int take_packet(std::span<const std::uint8_t> record, mask64 cameras, stream_counts &counts) {
    const auto packet = stream_packet_parse(record);
    if (!packet) {
        ++counts.errors;
        log_printf(LOG_DEBUG, "IMG_STREAMS: invalid magic\n");
        return 0;
    }
    if ((packet->flags & STREAM_FOR_US) == 0) return 0;
    switch (packet->type) {
    // Pictures and descriptions name their camera in the picture's header, so they leave before
    // the packet's own number is checked below.
    case STREAM_PICTURE:
    case STREAM_PICTURE_2:
    case STREAM_PICTURE_3: return take_picture(packet->payload, cameras, counts);
    case STREAM_CAMERA: take_description(packet->payload, cameras); return 0;
    default: break;
    }
    // The range is tested first, as the bit's number is formed from the camera's.
    const bool is_ours = packet->camera >= 1 && packet->camera <= most_cameras &&
                         mask64_test_bit(cameras, static_cast<unsigned>(packet->camera - 1));
    if (!is_ours) return refuse_picture(counts, "Invalid camera number received", packet->camera);
    if (packet->type == STREAM_SOUND) return take_sound(packet->camera, packet->payload, counts);
    take_message(*packet);
    return 0;
}

void report_signatures() {
    for (int camera = 1; camera <= most_cameras; ++camera) {
        // Takes the counts and sets them to zero together, which also lets check_signature log the
        // next bad picture at once.
        const signature_counts counts =
            std::exchange(signatures.at(static_cast<std::size_t>(camera - 1)), {});
        const auto tell = [camera](std::uint32_t count, const char *how) {
            if (count == 0) return;
            eh_sec_log_event(SEC_EVENT_LOG, camera, "", "%u %s video frames", count, how);
            log_printf(LOG_DEBUG, "HMAC: Cam %d received %u %s video frames\n", camera, count, how);
        };
        tell(counts.is_unsigned, "unsigned");
        tell(counts.is_untrusted, "untrusted");
    }
}

} // namespace imgstreams
