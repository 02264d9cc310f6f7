/*
 * Runs one viewer's live stream on the calling thread. live_push() opens a picture source sized
 * for the request and hands it to a viewer, whose run() begins the push and then loops. Each pass
 * reads an image, treats it as hidden, failed, a document or a picture, and then gives the
 * companions, the camera rotation, the recovery after losses and the rate report their turn. What
 * one pass leaves for later ones is kept per camera. The loop ends when enough was sent, the time
 * is over, a send found the viewer gone, or the regular check of rights and connection says so.
 */
#include "delivery/live/viewer.h"

#include "cameras/camfail/camfail.h"
#include "cameras/capabilities/capabilities.h"
#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "delivery/live/clients.h"
#include "delivery/live/failures.h"
#include "delivery/live/live.h"
#include "delivery/live/source.h"
#include "net/interfaces/interfaces.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "web/realms/realms.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

// ---------------------------------------------------------------- what the network port has

int buffers_for(const live_request &wanted, int port) {
    constexpr int usual = 3;
    constexpr int most = 8;
    int buffers = wanted.buffers;
    if (buffers == 0) buffers = port != 0 ? static_cast<int>(sys_tx_image_buffers(port)) : usual;
    // The limits apply to one camera's share, before it is multiplied: 20 buffers asked for with 2
    // cameras become 8 * 2 = 16. A request without cameras counts as one, so that the queue still
    // has room.
    return std::clamp(buffers, 1, most) * std::max(mask64_count_bits(wanted.cameras), 1);
}

int rate_for(const live_request &wanted, int port) {
    if (wanted.rate != 0 || port == 0) return wanted.rate;
    return static_cast<int>(sys_tx_rate(port));
}

// ---------------------------------------------------------------- the stream

// While a viewer watches.
class presence {
  public:
    // The notices hang on the lifetime of the object, so a viewer whose push can't begin is signed
    // off again as well.
    presence(const ip_address &peer, const live_request &wanted) : peer_(peer), wanted_(wanted) {
        live_client_add(peer_);
        tell(true);
    }
    ~presence() {
        tell(false);
        live_client_remove(peer_);
    }
    presence(const presence &) = delete;
    presence &operator=(const presence &) = delete;

  private:
    void tell(bool begins) const {
        const bool is_video =
            wanted_.format == picture_format::mp4 || wanted_.format == picture_format::asf;
        live_calls.watched(wanted_.cameras, begins, wanted_.level, is_video);
    }

    ip_address peer_;
    // Read again by the destructor, so the request has to outlive this object.
    const live_request &wanted_;
};

struct camera_state {
    // True from the start and again after a gap, since video can't be decoded from the middle:
    // pictures are held back until a key picture comes.
    bool waits_for_key = true;    // of a video
    std::uint32_t due = 0;        // when its next picture is wanted, in milliseconds
    bool is_reported = false;     // as failed
    // With 0 the next failure is shown without waiting.
    std::int64_t next_report = 0; // of the failure
};

class viewer {
  public:
    viewer(const live_request &wanted, const http_request &request, live_source &source,
           std::span<const std::unique_ptr<live_companion>> companions)
        : wanted_(wanted), request_(request), source_(source), companions_(companions),
          visit_(request.realm, request.user), failures_(source, wanted.cameras),
          present_(request.peer, wanted) {}

    void run();

  private:
    bool begin();
    bool announce();
    bool send_capabilities();
    bool is_wanted_still();
    bool has_ended();

    void serve(const img_struct *img);
    void serve_document(const img_struct *img);
    void serve_failure(const pic_struct &picture);
    bool comes_too_early(const pic_struct &picture);
    bool lacks_key_picture(const pic_struct &picture);
    void serve_companions();
    void resume_lost();
    void go_on_to_next_camera();
    void remind_of_failures();
    void send(const img_struct *img);
    void report_rate();

    // Pictures without a camera number can't be hidden, and the test also keeps the shift by
    // camera - 1 from going below zero.
    bool is_hidden(const pic_struct &picture) const {
        return picture.camera > 0 &&
               !mask64_test_bit(shown_, static_cast<unsigned>(picture.camera - 1));
    }
    // Entry 0 belongs to pictures without a camera. Numbers out of range share the entry at the
    // nearer end, so at() doesn't throw for them.
    camera_state &state_of(const pic_struct &picture) {
        return cameras_.at(static_cast<std::size_t>(std::clamp(picture.camera, 0, most_cameras)));
    }

    const live_request &wanted_;
    const http_request &request_;
    live_source &source_;
    const std::span<const std::unique_ptr<live_companion>> companions_;
    const realm_visit visit_;
    const failure_watch failures_;
    const presence present_;
    http_push_owner push_;
    picture_stream_owner stream_;

    std::array<camera_state, most_cameras + 1> cameras_{};
    int turn_ = wanted_.camera;      // whose it is, of cameras that come one after the other
    // Holds the wish only until the first has_ended(), whose check is due at once and which then
    // narrows it to what may be seen.
    mask64 shown_ = wanted_.cameras; // those that are switched on and that he may see
    // Has to stay ahead of the times below, which are initialised from it in the order of
    // declaration.
    const std::int64_t begin_ = kernel::now_ms();
    std::int64_t next_camera_ = begin_ + std::int64_t{wanted_.dwell} * 1000;
    std::int64_t next_reminder_ = begin_;
    std::int64_t next_check_ = begin_;
    std::int64_t last_rate_ = begin_;
    std::int64_t last_sent_ = begin_;
    int sent_ = 0;
    int sent_before_ = 0; // when the rate was reported last
    std::uint64_t bytes_before_ = 0;
    bool has_failed_ = false;
};

bool viewer::begin() {
    const bool suppresses =
        wanted_.is_single_answer() || suppresses_boundaries(wanted_.format, wanted_.mode);
    if (suppresses) log_printf(LOG_DEBUG, "DISP_PIC: Suppressing push boundaries\n");
    push_ = http_begin_controlled_push(
        request_.socket,
        {.bit_rate = std::int64_t{rate_for(wanted_, net_socket_port(request_.socket))} * 8192,
         .packet_size = wanted_.packet_size,
         .udp_port = wanted_.udp_port,
         .suppress_boundaries = suppresses});
    if (push_ == nullptr) {
        log_printf(LOG_DEBUG, "DISP_PIC: couldn't begin push\n");
        if (wanted_.udp_port > 0) http_send_response_code(request_.socket, HTTP_UNAVAILABLE);
        return false;
    }
    stream_ = picture_stream_begin(*push_, {.format = wanted_.format,
                                            .mode = wanted_.mode,
                                            .key_pictures_only = wanted_.key_pictures_only,
                                            .with_masks = wanted_.with_masks,
                                            .tells_titles = true,
                                            .cipher = wanted_.cipher});
    return announce() && send_capabilities();
}

// Streams without parts tell once what comes.
bool viewer::announce() {
    // The stream has no known length, so the largest signed 32-bit number is given.
    if (wanted_.format == picture_format::asf)
        return http_send_header(request_.socket, {.content_type = "video/x-ms-asf",
                                                  .content_length = 2147483647}) == 0;
    if (!is_block_mode(wanted_.mode)) return true;
    // Negative answers of the profile count as 0, so that they don't get into the sums below.
    const auto parameter = [&](int which) {
        return std::max(profile_get_param(which, std::max(wanted_.camera - 1, 0), source_.level()),
                        0);
    };
    const bool is_jpeg = parameter(PROFILE_COMPRESSION) == PROFILE_JPEG;
    const int interval = parameter(is_jpeg ? PROFILE_JPEG_INTERVAL : PROFILE_MPEG_INTERVAL);
    const int pps = interval > 0 ? 1000 / interval : 0;
    const int resolution = parameter(PROFILE_RESOLUTION);
    // The bit rate of JPEG is worked out from the size of a picture: an interval of 200 ms gives 5
    // pictures a second, and at 25600 bytes each 5 * 25600 / 128 = 1000 units of 1024 bits.
    stream_announcement stream{.resolution = imgrequest_resolution_name(resolution),
                               .is_jpeg = is_jpeg,
                               .kbps = is_jpeg
                                           ? std::int64_t{pps} * parameter(PROFILE_JPEG_SIZE) / 128
                                           : parameter(PROFILE_BIT_RATE) / 1024,
                               .pps = pps};
    compress_res_size(resolution, &stream.width, &stream.height);
    return http_send_header(request_.socket, {.content_type = stream_content_type(stream)}) == 0;
}

bool viewer::send_capabilities() {
    if (!wanted_.with_xml) return true;
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    // Taken once, so that the documents of all cameras carry the same time.
    time_ms(&seconds, &milliseconds);
    for (int camera = 1; camera <= most_cameras; ++camera) {
        const mask64 bit = mask64{1} << (camera - 1);
        if ((wanted_.cameras & bit) == 0) continue;
        const std::string xml = capability_str_to_xml(bit, seconds, milliseconds);
        if (picture_stream_send_xml(*stream_, camera, xml) == STREAM_GONE) return false;
    }
    return true;
}

// Sending notices as well who has left, but there may be nothing to send. Who would be refused now
// doesn't go on watching either, nor in the clear when a cipher has been chosen.
bool viewer::has_ended() {
    constexpr std::int64_t pause_ms = 1000;
    const std::int64_t now = kernel::now_ms();
    if (now < next_check_) return false;
    next_check_ = now + pause_ms;
    // A camera is shown while it is asked for, switched on and allowed to this user. If some drop
    // out, the stream goes on with the others.
    shown_ = wanted_.cameras & sys_nonlive_cam_mask() & visit_.cameras(camera_kind::live);
    // A request without cameras has nothing to show from the start, so an empty set ends only
    // those that named some.
    return (shown_ == 0 && wanted_.cameras != 0) || cipher_for_sending() != wanted_.cipher ||
           sock_has_left(request_.socket, now - last_sent_);
}

bool viewer::is_wanted_still() {
    const std::int64_t lasts = kernel::now_ms() - begin_;
    // has_ended() stands last because it does work of its own: it renews shown_ and looks at the
    // connection, which is needless when another reason has already ended the stream. Only
    // pictures really sent count towards the number asked for.
    return !has_failed_ && (wanted_.pictures == 0 || sent_ < wanted_.pictures) &&
           (wanted_.duration == 0 || lasts < std::int64_t{wanted_.duration} * 1000) && !has_ended();
}

// ---------------------------------------------------------------- pictures

void viewer::send(const img_struct *img) {
    const int status = picture_stream_send(*stream_, img);
    if (status == STREAM_SENT) ++sent_;
    // Packets don't tell whether the viewer's connection still has an end.
    if (status == STREAM_SENT && wanted_.udp_port == 0) last_sent_ = kernel::now_ms();
    if (status != STREAM_GONE) return;
    log_printf(LOG_DEBUG, "DISP_PIC: send image data (%d) failed, status = %d\n",
               static_cast<int>(img->data.size()), status);
    // Only noted here; the rest of the pass still runs, and is_wanted_still() then ends the loop.
    has_failed_ = true;
}

// Of video every picture is needed; others are left out to keep the pace that was asked for.
bool viewer::comes_too_early(const pic_struct &picture) {
    if (wanted_.pps == 0 || !pic_is_jpeg(picture)) return false;
    // With 4 pictures a second the interval is 250. A first picture at 1000 is sent and makes 1250
    // due; one at 1200 is left out; one at 1300 is sent and makes 1500 due, not 1550, so small
    // delays don't add up. One at 2000 is 500 late and starts a new rhythm with 2250. More than
    // 1000 a second gives an interval of 0, which leaves nothing out.
    const int interval = 1000 / wanted_.pps;
    std::uint32_t &due = state_of(picture).due;
    // The unsigned difference read as signed holds across the counter's return to zero: due at
    // 4294967290, a picture at 10 is 16 late.
    const auto late = static_cast<std::int32_t>(picture.milliseconds - due);
    // After a pause it begins anew: the milliseconds start over after some weeks.
    const bool is_in_step = due != 0 && late >= -interval && late < interval;
    if (is_in_step && late < 0) return true;
    due = (is_in_step ? due : picture.milliseconds) + static_cast<std::uint32_t>(interval);
    return false;
}

bool viewer::lacks_key_picture(const pic_struct &picture) {
    bool &waits = state_of(picture).waits_for_key;
    // Once a key picture has come this stays false, until serve() or resume_lost() sets the flag
    // again.
    waits = waits && !is_key_picture(picture);
    return waits;
}

void viewer::serve(const img_struct *img) {
    const pic_struct &picture = *img->picture;
    if (is_hidden(picture)) {
        // What is left out here leaves a gap, so if the camera is shown again its video has to
        // start with a key picture.
        state_of(picture).waits_for_key = true;
        return;
    }
    // An image without data is the notice of a failure, with the reason in the picture's size.
    if (img->data.empty()) return serve_failure(picture);
    if (vid_format_to_codec_class(picture.vid_format) < 0) return serve_document(img);
    camera_state &state = state_of(picture);
    if (state.is_reported) log_printf(LOG_DEBUG, "DISP_PIC: Camera %d restored\n", picture.camera);
    // A good picture ends the failure: the next one is logged anew and shown without regard to the
    // repeat time.
    state.is_reported = false;
    state.next_report = 0;
    // The key check comes first, so that a picture it holds back doesn't move the camera's due
    // time on.
    if (!lacks_key_picture(picture) && !comes_too_early(picture)) send(img);
}

// What analytics found out, between the pictures that it belongs to.
void viewer::serve_document(const img_struct *img) {
    const pic_struct &picture = *img->picture;
    const bool is_xml =
        picture.vid_format == PIC_MODE_XML || picture.vid_format == PIC_MODE_XML_ALL_CAMS;
    if (!is_xml || !wanted_.with_xml) return;
    const std::string_view xml = bytes::as_text(img->data);
    // Goes past send(), so documents don't count towards the number of pictures asked for.
    if (picture_stream_send_xml(*stream_, picture.camera, xml) == STREAM_GONE) has_failed_ = true;
}

// ---------------------------------------------------------------- failures

void log_error(const pic_struct &picture) {
    // The size field holds an error code here instead of a length. These errors are only logged;
    // the viewer gets no picture for them.
    const int camera = picture.camera;
    switch (picture.size) {
    case IMG_NOT_FINISHED:
        if (vidfncs_camera_mode(camera) != CAMERA_IP)
            log_printf(LOG_DEBUG, "DISP_PIC: Not finished collection on camera %d\n", camera);
        return;
    case IMG_INCOMPLETE:
        log_printf(LOG_DEBUG, "DISP_PIC: Incomplete image on camera %d\n", camera);
        return;
    case IMG_COMPRESSION_FAIL:
        log_printf(LOG_DEBUG, "DISP_PIC: Compression fail on camera %d\n", camera);
        return;
    case IMG_OVERSIZE:
        log_printf(LOG_DEBUG, "DISP_PIC: Oversize image on camera %d, Q=%d\n", camera,
                   picture.q_factor);
        return;
    default:
        log_printf(LOG_DEBUG,
                   "DISP_PIC: Error code cam = %d, code = %d, valid=%d, version=0x%08X\n", camera,
                   picture.size, 0, picture.version);
    }
}

void viewer::serve_failure(const pic_struct &picture) {
    if (picture.size != IMG_CAMERA_FAIL) return log_error(picture);
    // While cameras take turns, only the one whose turn it is may show its failure.
    if (wanted_.dwell > 0 && picture.camera != turn_) return;
    // One that fails for a moment only isn't worth a word.
    const auto bit = static_cast<unsigned>(picture.camera - 1);
    if (picture.camera > 0 && !mask64_test_bit(camfail_get_mask(), bit)) return;
    camera_state &state = state_of(picture);
    const std::int64_t now = kernel::now_ms();
    if (now < state.next_report) return;
    // With a repeat time of 10 seconds, notices that come within 10 seconds of this one are
    // dropped; with 0 each gets through.
    state.next_report = now + std::int64_t{wanted_.repeat_failure} * 1000;
    // Logged once for each failure; serve() clears the flag when a good picture comes.
    if (!std::exchange(state.is_reported, true))
        log_printf(LOG_DEBUG, "DISP_PIC: Camera fail on camera %d, reason=%s, offset = %u\n",
                   picture.camera, camfail_reason(picture.flags),
                   static_cast<unsigned>(picture.comment_length));
    // Sent like any other picture, so it counts too: who asks for a single picture of a failed
    // camera gets this one and is done.
    if (const img_ref shown = live_failure_picture(picture.camera)) send(shown.get());
}

// Nobody collects pictures of a camera that was found to have failed and isn't asked for again.
void viewer::remind_of_failures() {
    const std::int64_t now = kernel::now_ms();
    if (now < next_reminder_) return;
    // At least a second apart, since a repeat time of 0 would otherwise bring a reminder with each
    // empty read.
    next_reminder_ = now + std::max<std::int64_t>(wanted_.repeat_failure, 1) * 1000;
    if (wanted_.camera != 0) return failures_.remind();
    pic_struct nothing;
    nothing.size = IMG_CAMERA_FAIL;
    serve_failure(nothing);
}

// ---------------------------------------------------------------- the rest of the stream

void viewer::serve_companions() {
    for (const auto &each : companions_)
        if (each->send(*stream_) == STREAM_GONE) has_failed_ = true;
}

void viewer::resume_lost() {
    // Takes the lowest set bit and then clears it: binary 1010 marks camera 2, then camera 4. The
    // skipped pictures left a gap that only a key picture can close.
    for (mask64 resumed = source_.resume(); resumed != 0; resumed &= resumed - 1)
        cameras_.at(static_cast<std::size_t>(std::countr_zero(resumed)) + 1).waits_for_key = true;
}

void viewer::go_on_to_next_camera() {
    const std::int64_t now = kernel::now_ms();
    if (wanted_.dwell == 0 || now < next_camera_) return;
    // Counted from now and not from the time that was due, so a late change doesn't shorten the
    // next camera's stay.
    next_camera_ = now + std::int64_t{wanted_.dwell} * 1000;
    turn_ = source_.step(shown_);
    // Its picture takes the place of the last camera's also when it has failed.
    cameras_.at(static_cast<std::size_t>(std::clamp(turn_, 0, most_cameras))).next_report = 0;
    // Asked for at once, since a failed camera may send nothing by itself and the reminder in
    // run() waits for its own time.
    failures_.remind();
}

void viewer::report_rate() {
    constexpr std::int64_t minute = 60'000;
    const std::int64_t now = kernel::now_ms();
    if (now < last_rate_ + minute) return;
    // At least 60 after the check above, so the divisions below can't meet a zero. The 30 added
    // there rounds: 100 pictures in 60 seconds give 130 / 60 = 2, not 1.
    const auto seconds = static_cast<std::uint64_t>(now - last_rate_) / 1000;
    const std::uint64_t bytes = picture_stream_bytes(*stream_) - bytes_before_;
    const auto pictures = static_cast<std::uint64_t>(sent_ - sent_before_);
    const ip_address &peer = request_.peer;
    log_printf(LOG_DEBUG,
               "DISP_PIC: %d pix pushed at %d pix per sec to %d.%d.%d.%d, %llu bytes at %llu bytes "
               "per second\n",
               static_cast<int>(pictures), static_cast<int>((pictures + 30) / seconds), peer[0],
               peer[1], peer[2], peer[3], static_cast<unsigned long long>(bytes),
               static_cast<unsigned long long>((bytes + 30) / seconds));
    last_rate_ = now;
    sent_before_ = sent_;
    // The difference is added to the old total, which gives the stream's total as it was read
    // above.
    bytes_before_ += bytes;
}

void viewer::run() {
    if (!begin()) return;
    // A read waits two seconds at most, and less if a companion wants its turn sooner: with ticks
    // of 10 ms, one that asks for 40 ms makes it 4 ticks. One tick is the least, so that the loop
    // doesn't spin.
    int pause = 2 * os_ticks_per_second();
    for (const auto &each : companions_)
        pause = std::min(pause, std::max(each->pause_ms() / kernel::ms_per_tick, 1));
    while (is_wanted_still()) {
        // The image is let go at the end of this statement, before the other steps take their
        // time. Without a camera there is nothing to read, and the pass goes straight to the
        // failure picture.
        if (const img_ref img = wanted_.camera != 0 ? source_.read(pause) : img_ref())
            serve(img.get());
        else
            remind_of_failures();
        serve_companions();
        go_on_to_next_camera();
        resume_lost();
        report_rate();
        // Nothing was waited for in this case, so the loop has to sleep by itself. The check
        // before it spares a viewer who has got his last picture the extra second.
        if (wanted_.camera == 0 && is_wanted_still()) OS_SLEEP(os_ticks_per_second());
    }
    log_printf(LOG_DEBUG,
               "DISP_PIC: end push, push_fail=%d, continuous=%d, fields=%d, connected=%s, "
               "ms_end=%d, diff=%d\n",
               has_failed_, wanted_.pictures == 0, wanted_.pictures,
               OS_SOCK_IS_CONNECTED(request_.socket) != 0 ? "TRUE" : "FALSE",
               static_cast<int>(std::int64_t{wanted_.duration} * 1000),
               static_cast<int>(kernel::now_ms() - begin_));
}

} // namespace

void live_push(const live_request &wanted, const http_request &request,
               std::span<const std::unique_ptr<live_companion>> companions) {
    // Has to outlive the viewer, which holds a reference to it; the viewer ends within its own
    // statement below.
    const auto source =
        live_source::open(wanted, buffers_for(wanted, net_socket_port(request.socket)));
    if (source == nullptr)
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
    else
        viewer(wanted, request, *source, companions).run();
}
