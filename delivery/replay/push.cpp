/*
 * Sends recorded pictures to one viewer on a thread of its own, while the caller reads them.
 * begin() announces the stream and starts the thread, add() moves records into a ring, and
 * finish() marks the end and waits until the thread is through. Two semaphores join the sides,
 * room_ for records that may still be added and filled_ for those to be taken, and a lock guards
 * the ring. The thread waits until a record is due, makes an image of it, sends it and saves the
 * place in the session. Both sides consult must_end() for the reasons to stop early.
 */
#include "delivery/replay/push.h"

#include "net/interfaces/interfaces.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "store/profiles/profiles.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <utility>

#include <sys/socket.h>

namespace {

constexpr int second = 100; // in OS ticks

// Recorded pictures are made into images one at a time, just before they are sent, since the memory
// of images is that of the cameras.
img_ref make_image(std::span<const std::uint8_t> record) {
    // The record must hold at least a whole header, since first() doesn't check the length.
    const pic_struct header = pic_header_load(record.first<pic_header_size>());
    const auto parts = pic_find_parts(header, record.subspan(pic_header_size));
    if (!parts) return {};
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return {};
    // From here on the reference owns the structure, so the return for want of room below gives it
    // back too.
    img_ref made(img);
    *img_header(img) = header;
    const auto room =
        img_make_room(img, bytes::as_text(parts->comment), parts->data.size(), parts->masks);
    if (room.empty()) return {};
    std::ranges::copy(parts->data, room.begin());
    return made;
}

} // namespace

// ---------------------------------------------------------------- from the reader's thread

replay_push::replay_push(const replay_request &wanted, const http_request &request,
                         replay_session &session, std::unique_ptr<replay_sound> sound)
    : wanted_(wanted), request_(request), session_(session), sound_(std::move(sound)),
      visit_(request.realm, request.user), pacer_(wanted.pace()) {
    constexpr int fewest = 12;
    // Three pictures for each camera but at least twelve: 2 cameras get 12, 8 cameras get 24. This
    // bounds how many records wait in the ring.
    const int ahead = std::max(3 * mask64_count_bits(wanted.cameras), fewest);
    OS_SEM_CREATE(&room_, "push_ev", static_cast<unsigned>(ahead));
    OS_SEM_CREATE(&filled_, "rep_ev", 0);
}

replay_push::~replay_push() {
    if (!has_thread_) return;
    const kernel::cancel_hold hold;
    must_stop_ = true;
    // Wakes the task if it waits for a picture. must_stop_ is set before, so that the task sees it
    // on waking.
    os_sem_post(&filled_);
    OS_THREAD_DELETE_WAIT(&thread_);
}

bool replay_push::begin(const replay_picture &first) {
    const int rate = wanted_.rate != 0
                         ? wanted_.rate
                         : static_cast<int>(sys_tx_rate(net_socket_port(request_.socket)));
    push_ = http_begin_controlled_push(request_.socket,
                                       {.bit_rate = std::int64_t{rate} * 8192,
                                        .packet_size = wanted_.packet_size,
                                        .udp_port = wanted_.udp_port,
                                        .suppress_boundaries = !wanted_.has_boundaries()});
    if (push_ == nullptr || !announce(first)) {
        log_printf(LOG_DEBUG, "REP_SERV: couldn't begin push task\n");
        return false;
    }
    stream_ = picture_stream_begin(*push_, {.format = wanted_.format,
                                            .mode = wanted_.mode,
                                            .with_masks = wanted_.with_masks,
                                            .cipher = wanted_.cipher});
    // Set before the thread exists, because the task clears it at its end and may get there before
    // the creation returns.
    is_running_ = true;
    has_thread_ =
        OS_THREAD_CREATE(&thread_, "PUSH", run_task, 0, this, &thread_, 32 * 1024, 10) == 0;
    return has_thread_;
}

// Streams without parts tell once what comes.
bool replay_push::announce(const replay_picture &first) const {
    if (wanted_.format == picture_format::asf)
        return http_send_header(request_.socket, {.content_type = "video/x-ms-asf",
                                                  .content_length = 2147483647}) == 0;
    if (!is_block_mode(wanted_.mode)) return true;
    // The size and kind of picture come from the first record itself, the other values from the
    // recording profile of its camera.
    const pic_struct picture = pic_header_load(std::span(first.record).first<pic_header_size>());
    const auto parameter = [&](int which) {
        return std::max(profile_get_record_param(which, std::max(picture.camera - 1, 0), 0), 0);
    };
    const bool is_jpeg = pic_is_jpeg(picture);
    // At least 1, since 1000 is divided by it below; 200 ms gives 5 pictures a second.
    const int interval = std::max(parameter(PROFILE_JPEG_INTERVAL), 1);
    const std::string locale = [] {
        const sv_guard texts;
        return std::string(sys_locale());
    }();
    const stream_announcement stream{
        .resolution = imgrequest_resolution_name(parameter(PROFILE_RESOLUTION)),
        .width = picture.width,
        .height = picture.height,
        .is_jpeg = is_jpeg,
        .kbps = is_jpeg ? std::int64_t{1000 / interval} * parameter(PROFILE_JPEG_SIZE) / 128
                        : parameter(PROFILE_BIT_RATE) / 1024,
        .locale = locale};
    return http_send_header(request_.socket, {.content_type = stream_content_type(stream)}) == 0;
}

// The task has had time to end by itself. Who pauses by not reading any more mustn't wait for the
// answer to his next request until the picture's time is over.
void replay_push::let_go() const {
    // Shutting down makes a send return that blocks in the task, but leaves the descriptor open,
    // which the task still uses.
    if (must_end()) shutdown(request_.socket, SHUT_RDWR);
}

bool replay_push::add(replay_picture picture) {
    while (os_sem_timedwait(&room_, second) != 0) {
        if (!is_running_) return false;
        let_go();
    }
    // The room may be the one that run_task() posts at its end, when nobody takes pictures any
    // more.
    if (!is_running_) return false;
    {
        const std::lock_guard hold(lock_);
        ring_.push_back(std::move(picture));
    }
    os_sem_post(&filled_);
    return true;
}

void replay_push::finish() {
    // Set before the post, so that the task, woken with an empty ring, finds that it is done.
    is_complete_ = true;
    os_sem_post(&filled_);
    // This uses up the room that is left, so nothing may be added after finish().
    while (is_running_)
        if (os_sem_timedwait(&room_, second) != 0) let_go();
}

// ---------------------------------------------------------------- the task

void replay_push::run_task(std::intptr_t, void *self) {
    replay_push &me = *static_cast<replay_push *>(self);
    me.run();
    // Cleared before the post, so that a reader woken by it sees that the task has ended.
    me.is_running_ = false;
    os_sem_post(&me.room_);
}

bool replay_push::must_end() const {
    return must_stop_ || session_.is_superseded() || !may_see_;
}

// The viewer may watch for days, and lose his right meanwhile.
void replay_push::check_rights() {
    const std::int64_t now = kernel::now_ms();
    if (now < next_check_) return;
    constexpr std::int64_t pause_ms = 1000;
    next_check_ = now + pause_ms;
    // One camera that is no longer allowed ends the whole stream: with 1 and 2 wanted and only 1
    // allowed, the bit of 2 remains.
    may_see_ = (wanted_.cameras & ~visit_.cameras(camera_kind::replay)) == 0;
}

// False when nothing has come for a while, or will.
bool replay_push::take(replay_picture &into) {
    if (os_sem_timedwait(&filled_, second) != 0) return false;
    const std::lock_guard hold(lock_);
    // finish() and the destructor post without adding a picture, so a successful wait doesn't
    // prove that there is one.
    if (ring_.empty()) return false;
    into = std::move(ring_.front());
    ring_.pop_front();
    return true;
}

bool replay_push::is_done() {
    const std::lock_guard hold(lock_);
    return is_complete_ && ring_.empty();
}

void replay_push::wait_for(const replay_picture &picture) {
    if (picture.is_known) return;
    constexpr std::int64_t at_once = 100;
    std::int64_t left = pacer_.delay(kernel::now_ms(), picture.place.in_milliseconds());
    // Sleeps in short pieces, so that an end is noticed within about 100 ms: a delay of 250
    // becomes 100, 100 and 50. What is less than a tick isn't waited for.
    for (; left >= kernel::ms_per_tick && !must_end(); left -= at_once) {
        OS_SLEEP(static_cast<int>(std::min(left, at_once) / kernel::ms_per_tick));
        check_rights();
    }
}

int replay_push::send_still(const replay_picture &picture, const img_struct &video) {
    if (stills_ == nullptr) stills_ = std::make_unique<video_stills>();
    const img_ref still = stills_->next(video, !picture.is_known);
    // No still for a picture counts as left out, not as a failure, so the stream goes on.
    return still ? picture_stream_send(*stream_, still.get()) : STREAM_LEFT_OUT;
}

int replay_push::send(const replay_picture &picture) {
    constexpr int patience = 50;
    constexpr int pause = 10;
    img_ref img = make_image(picture.record);
    // Up to 50 pauses of 10 ticks, about five seconds at 100 ticks a second; after that the
    // picture is left out.
    for (int i = 0; i < patience && !img && !must_end(); ++i) { // the cameras need the memory
        OS_SLEEP(pause);
        img = make_image(picture.record);
    }
    if (!img) return STREAM_LEFT_OUT;
    const int camera = img->picture->camera;
    const bool shows_stills = request_.is_browser && wanted_.mode == tx_mode::mime &&
                              wanted_.format == picture_format::jfif;
    // Browsers that get JPEG pictures in parts are sent video as stills.
    if (shows_stills && pic_is_video(*img->picture)) return send_still(picture, *img);
    switch (img->picture->vid_format) {
    case PIC_MODE_XML:
    case PIC_MODE_XML_ALL_CAMS:
        return picture_stream_send_xml(*stream_, camera, bytes::as_text(img->data));
    case PIC_MODE_SVARS:
    case PIC_MODE_SVARS_ALL_CAMS: return picture_stream_send_svars(*stream_, img->data);
    default: return picture_stream_send(*stream_, img.get());
    }
}

void replay_push::run() {
    std::int64_t last_sent = kernel::now_ms();
    while (!sock_has_left(request_.socket, kernel::now_ms() - last_sent) && !must_end()) {
        check_rights();
        replay_picture picture;
        if (!take(picture)) {
            // An empty take ends the stream only when the reader has finished; otherwise the loop
            // looks again whether the viewer is still there.
            if (is_done()) break;
            continue;
        }
        // Given back before the wait for the picture's time, so that the reader can fill the ring
        // meanwhile.
        os_sem_post(&room_);
        wait_for(picture);
        // The wait may have been cut short, and then the picture isn't due yet.
        if (must_end()) break;
        const int status = send(picture);
        if (status == STREAM_GONE) {
            log_printf(LOG_DEBUG, "REP_SERV: send image data (%d) failed\n",
                       static_cast<int>(picture.record.size()));
            break;
        }
        // Packets don't tell whether the viewer's connection still has an end.
        if (status == STREAM_SENT && wanted_.udp_port == 0) last_sent = kernel::now_ms();
        // Such a picture was sent without waiting; it isn't counted, brings no sound and leaves
        // the saved place as it was.
        if (picture.is_known) continue;
        // A picture that can't be sent doesn't hold up the viewer.
        session_.save(picture.place, wanted_.cameras, wanted_.is_step());
        const auto &[realm, file, img, seconds, milliseconds] = picture.place;
        if (sound_ != nullptr && sound_->send(*stream_, seconds, milliseconds) == STREAM_GONE)
            break;
        if (status == STREAM_SENT) ++sent_;
    }
    log_printf(LOG_DEBUG, "REP_SERV: %d pix pushed, %llu bytes\n", sent_,
               static_cast<unsigned long long>(picture_stream_bytes(*stream_)));
}
