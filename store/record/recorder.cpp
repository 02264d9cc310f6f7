#include "store/record/recorder.h"

#include "board/hwconfig/hwconfig.h"
#include "board/systemstate/systemstate.h"
#include "cameras/camfail/camfail.h"
#include "capture/pretrig/pretrig.h"
#include "pictures/jfif/jfif.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/listeners/listeners.h"
#include "store/profiles/profiles.h"
#include "store/realms/state.h"
#include "store/records/records.h"
#include "store/services/services.h"

#include <string>
#include <utility>

namespace {

// Pictures, while the drive is busy. Network cameras send each of theirs.
int queue_size() {
    return 200 + 100 * hw_config.ip_cameras;
}
constexpr std::uint32_t async_mode = 3; // a picture's record mode

std::uint32_t mode_of(const pic_struct &picture) {
    return (picture.flags & PIC_REQUEST_BITS) >> 5;
}

// Of the whole unit: they bear camera 1, also where that isn't recorded.
bool is_variables(const pic_struct &picture) {
    return picture.vid_format == PIC_MODE_SVARS || picture.vid_format == PIC_MODE_SVARS_ALL_CAMS;
}

bool is_text(const pic_struct &picture) {
    return picture.vid_format >= PIC_MODE_XML && picture.vid_format <= PIC_MODE_SVARS_ALL_CAMS;
}

std::span<const std::uint8_t> bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t *>(text.data()), text.size()};
}

// ---------------------------------------------------------------- the end of JPEG data
//
// Pictures that come as streams may be padded, which nobody wants to store.
constexpr std::size_t most_padding = 512;

// With its end mark; 0 without one.
std::size_t jpeg_length(std::span<const std::uint8_t> data) {
    const std::size_t before_mark = jfif_find_eoi(data).size();
    return before_mark < data.size() ? before_mark + 2 : 0;
}

// The picture as it is stored, with only so much of its data.
std::string cut_data(const img_struct &img, std::size_t length) {
    pic_struct header = *img.picture;
    header.size = static_cast<std::int32_t>(length);
    std::string cut(pic_header_size, '\0');
    pic_header_store(std::span<std::uint8_t, pic_header_size>(
                         reinterpret_cast<std::uint8_t *>(cut.data()), pic_header_size),
                     header);
    cut.append(img.comment.begin(), img.comment.end());
    const std::size_t data_at = cut.size();
    cut.append(img.data.begin(), img.data.begin() + static_cast<std::ptrdiff_t>(length));
    if (!img.masks.empty()) cut.resize(data_at + pic_mask_offset(length));
    cut.append(img.masks.begin(), img.masks.end());
    return cut;
}

void tell_picture(const collection_request *, void *context, void *, int) {
    seqcam_signal(static_cast<seqcam_context *>(context), RECORD_PICTURES);
}

} // namespace

recorder::recorder(rec_domain domain) : domain_(domain) {
    OS_SEM_CREATE(&moved_, "rec_moved", 0);
}

// ---------------------------------------------------------------- the task

bool recorder::open() {
    writer_ = fs_open_write(true, domain_);
    if (writer_ == nullptr) {
        log_printf(LOG_DEBUG, "RECORD: fs_open_write() failed for domain %d\n",
                   rec_domain_number(domain_));
        return false;
    }
    has_partition_ = true;
    while (system_up_state() == SYSTEM_STARTING) OS_SLEEP(os_ticks_per_second() / 10);
    // Nothing is collected in turn: the cameras' profiles fill the queue.
    own_context_ = seqcam_init({.queue_size = queue_size()});
    if (own_context_ == nullptr)
        log_printf(LOG_DEBUG, "RECORD: record_process, seqcam_init failed\n");
    *context_.lock() = own_context_;
    if (own_context_ != nullptr) pretrig_set_queue(domain_, seqcam_queue(own_context_));
    return own_context_ != nullptr;
}

void recorder::close() {
    *context_.lock() = nullptr;
    pretrig_set_queue(domain_, -1);
    is_running_ = false;
    cameras_ = 0;
    record_tell_cameras();
    for (int index = 0; index < std::ssize(feeds_); ++index) detach(index);
    if (own_context_ != nullptr) {
        store_queued();
        seqcam_destroy(own_context_);
    }
    own_context_ = nullptr;
    fs_close_write(std::exchange(writer_, nullptr));
    has_partition_ = false;
}

bool recorder::run() {
    const bool is_open = open();
    if (is_open) {
        log_printf(LOG_DEBUG, "RECORD: domain %d records\n", rec_domain_number(domain_));
        is_running_ = true;
        while (system_up_state() != SYSTEM_STOPPING) {
            follow_cameras();
            if (domain_ == REC_DOMAIN_PRIMARY) profile_follow_pretrigger();
            std::uint32_t events = 0;
            seqcam_wait(own_context_, ~std::uint32_t{0}, &events, os_ticks_per_second());
            store_queued();
            serve(events);
        }
    }
    close();
    return is_open;
}

void recorder::serve(std::uint32_t events) {
    if ((events & RECORD_FLUSH) != 0) fs_flush_write(writer_);
    if ((events & RECORD_TEXT) != 0) fs_write_text(writer_);
    if (!must_move_.exchange(false)) return;
    move_status_ = fs_move_to_next_write_partition(writer_);
    os_sem_post(&moved_);
}

// ---------------------------------------------------------------- the cameras

void recorder::attach(int index) {
    feed &own = feeds_.at(static_cast<std::size_t>(index));
    own.requester = profile_record_requester(index + 1);
    if (own.requester < 0) return;
    latest_.at(static_cast<std::size_t>(index)) = timer_get_ticks();
    answered_.at(static_cast<std::size_t>(index)) = timer_get_ticks();
    // A domain whose disk is dying doesn't hold up the other one.
    own.attachment =
        imgrequest_attach_to_requester(own.requester, {.queue = seqcam_queue(own_context_),
                                                       .flags = ATTACH_DROP_AND_RESTART,
                                                       .complete = tell_picture,
                                                       .complete_argument1 = own_context_});
}

void recorder::detach(int index) {
    feed &own = feeds_.at(static_cast<std::size_t>(index));
    if (own.attachment != nullptr) imgrequest_detach_from_requester(own.requester, own.attachment);
    own = {};
}

void recorder::follow_cameras() {
    const mask64 alarmed = record_alarm_cameras() & profile_recordable_cameras();
    const mask64 own = (profile_recorded_cameras() | alarmed) & rec_domain_cameras(domain_);
    const mask64 wanted = record_is_paused() ? 0 : own;
    const mask64 changed = wanted ^ cameras_;
    if (changed == 0) return;
    for (int index = 0; index < std::ssize(feeds_); ++index) {
        if (!mask64_test_bit(changed, static_cast<unsigned>(index))) continue;
        if (mask64_test_bit(wanted, static_cast<unsigned>(index)))
            attach(index);
        else
            detach(index);
    }
    cameras_ = wanted;
    record_tell_cameras();
}

// ---------------------------------------------------------------- storing

void recorder::store_queued() {
    for (img_ref img; seqcam_read(own_context_, &img, nullptr) == 0;)
        if (!record_is_paused()) store(*img);
}

void recorder::store(const img_struct &img) {
    if (!img.generic.empty()) return store_other(img);
    if (mode_of(*img.picture) == async_mode) imgrequest_async_done();
    const int index = img.picture->camera - 1;
    if (index >= 0 && index < std::ssize(answered_) && !is_text(*img.picture))
        answered_.at(static_cast<std::size_t>(index)) = timer_get_ticks();
    if (img.data.empty()) return note_failure(*img.picture);
    store_picture(img);
}

void recorder::store_other(const img_struct &img) {
    const auto info = record_examine(img.generic);
    if (!info) return;
    const auto channel = static_cast<unsigned>(info->camera);
    if (info->type == record_type::audio && mask64_test_bit(rec_domain_audio(domain_), channel))
        fs_write_audio(writer_, img.generic);
    else if (info->type == record_type::layout)
        fs_write_layout(writer_, img.generic);
}

void recorder::store_picture(const img_struct &img) {
    const int index = img.picture->camera - 1;
    if (!is_variables(*img.picture) &&
        !mask64_test_bit(rec_domain_cameras(domain_), static_cast<unsigned>(index))) {
        log_printf(LOG_DEBUG, "RECORD: camera %d not in this record domain\n", index + 1);
        return;
    }
    const bool has_text = is_text(*img.picture);
    if (!has_text) latest_.at(static_cast<std::size_t>(index)) = timer_get_ticks();
    if (!has_text && mask64_test_bit(failed_, static_cast<unsigned>(index))) {
        log_printf(LOG_DEBUG, "RECORD: Camera %d restored\n", index + 1);
        failed_ &= ~(mask64{1} << static_cast<unsigned>(index));
    }
    std::string changed;
    if (!has_text && pic_is_jpeg(*img.picture)) {
        const std::size_t length = jpeg_length(img.data);
        if (length == 0) {
            log_printf(LOG_DEBUG, "RECORD: Corrupt image, camera %d, discarding\n", index + 1);
            ++failed_count_;
            return;
        }
        if (length + most_padding < img.data.size()) changed = cut_data(img, length);
    }
    const auto stored = changed.empty() ? img.stored : bytes_of(changed);
    std::string enciphered;
    const bool is_secret = store_calls.encipher(stored, &enciphered);
    if (is_secret && enciphered.empty()) {
        ++failed_count_; // better no picture than one that anybody can read
        return;
    }
    if (!write(is_secret ? bytes_of(enciphered) : stored)) return;
    if (has_text)
        fs_text_listeners_tell(&img);
    else
        minute_.add(*img.picture);
}

bool recorder::write(std::span<const std::uint8_t> picture) {
    if (fs_write_pic(writer_, picture) == FS_WRITTEN) {
        ++stored_;
        return true;
    }
    const bool has_room =
        fs_domain_partitions(domain_) > 0 && fs_last_error() != STORE_NO_PARTITIONS;
    ++(has_room ? lost_ : without_room_);
    return false;
}

void recorder::note_failure(const pic_struct &picture) {
    const int camera = picture.camera;
    ++failed_count_;
    switch (picture.size) {
    case IMG_NOT_FINISHED:
        log_printf(LOG_DEBUG, "RECORD: Not finished collection on camera %d\n", camera);
        break;
    case IMG_INCOMPLETE:
        log_printf(LOG_DEBUG, "RECORD: Incomplete image on camera %d\n", camera);
        break;
    case IMG_COMPRESSION_FAIL:
        log_printf(LOG_DEBUG, "RECORD: Compression failure on camera %d\n", camera);
        break;
    case IMG_OVERSIZE:
        log_printf(LOG_DEBUG, "RECORD: Oversize image on camera %d, Q=%d\n", camera,
                   picture.q_factor);
        break;
    case IMG_CAMERA_FAIL:
        if (!mask64_test_bit(failed_, static_cast<unsigned>(camera - 1)))
            log_printf(LOG_DEBUG, "RECORD: Camera fail on camera %d, reason=%s\n", camera,
                       camfail_reason(picture.flags));
        mask64_set_bit(failed_, static_cast<unsigned>(camera - 1));
        break;
    default: break;
    }
}

// ---------------------------------------------------------------- from any thread

bool recorder::signal(std::uint32_t events) {
    const auto context = context_.lock();
    return *context != nullptr && seqcam_signal(*context, events) == 0;
}

int recorder::add(const img_struct *img) {
    const auto context = context_.lock();
    if (*context == nullptr || buffqueue_write(seqcam_queue(*context), img) <= 0) return -1;
    seqcam_signal(*context, RECORD_PICTURES);
    return 0;
}

int recorder::take_picture(int camera, int resolution, std::string_view text) {
    const auto context = context_.lock();
    return *context != nullptr ? seqcam_async_request(*context, camera, resolution, text) : -1;
}

int recorder::move_on() {
    constexpr int patience_seconds = 60; // a slow drive
    const os_mutex_guard one_at_a_time(moving_);
    os_sem_trywait(&moved_); // of somebody who gave up
    must_move_ = true;
    if (!signal(RECORD_CHANGED)) return -1;
    if (os_sem_timedwait(&moved_, patience_seconds * os_ticks_per_second()) != 0) return -1;
    return move_status_;
}

mask64 recorder::silent_since(const camera_times &times) const {
    constexpr std::uint32_t patience = 60'000;
    mask64 silent = 0;
    for (unsigned index = 0; index < profile_cameras; ++index) {
        const std::uint32_t limit =
            patience + 2 * profile_record_interval(static_cast<int>(index) + 1);
        if (mask64_test_bit(cameras_, index) && timer_ticks_since(times.at(index)) > limit)
            mask64_set_bit(silent, index);
    }
    return silent;
}

void recorder::log_state() const {
    log_printf(LOG_DEBUG, "RECORD: Dom %d has %u vid partitions\n", rec_domain_number(domain_),
               fs_domain_partitions(domain_));
    if (fsimage_test_locks(domain_))
        log_printf(LOG_DEBUG, "RECORD: Dom %d has one or mutexes locked\n",
                   rec_domain_number(domain_));
}

recorder::counts recorder::take_counts() {
    return {stored_.exchange(0), failed_count_.exchange(0), lost_.exchange(0),
            without_room_.exchange(0)};
}
