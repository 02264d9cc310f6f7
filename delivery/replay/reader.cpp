#include "delivery/replay/reader.h"

#include "delivery/ciphers/ciphers.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <bit>
#include <utility>

std::atomic<bool> replay_debug{false};

namespace {

constexpr std::size_t usual_picture = 65536;

bool is_xml(const pic_struct &picture) {
    return picture.vid_format == PIC_MODE_XML || picture.vid_format == PIC_MODE_XML_ALL_CAMS;
}

bool is_svars(const pic_struct &picture) {
    return picture.vid_format == PIC_MODE_SVARS || picture.vid_format == PIC_MODE_SVARS_ALL_CAMS;
}

mask64 bit_of(const pic_struct &picture) {
    return picture.camera >= 1 && picture.camera <= 64 ? mask64{1} << (picture.camera - 1) : 0;
}

pic_struct header_in(std::span<const std::uint8_t> record) {
    return pic_header_load(record.first<pic_header_size>());
}

replay_place place_of(fs_read_control &ctl) {
    replay_place place;
    fs_record_info info;
    fs_get_read_pos(&ctl, &place.realm, &place.file, &place.img);
    if (fs_get_record_info(&ctl, &info) == FS_READ_OK) {
        place.seconds = info.seconds;
        place.milliseconds = info.milliseconds;
    }
    return place;
}

bool is_same_moment(const replay_place &a, const replay_place &b) {
    return a.seconds == b.seconds && a.milliseconds == b.milliseconds;
}

bool is_earlier(const replay_place &a, const replay_place &b) {
    return a.seconds != b.seconds ? a.seconds < b.seconds : a.milliseconds < b.milliseconds;
}

} // namespace

// ---------------------------------------------------------------- where to begin

replay_reader::replay_reader(const replay_request &wanted, const replay_place &from)
    : wanted_(wanted), domain_(wanted.domain), ctl_(fs_open_read()), buffer_(usual_picture),
      direction_(wanted.is_backward() || wanted.control == replay_control::stop ? -1 : 1) {
    if (ctl_ == nullptr) return;
    // Without a time and a place, a replay begins with the oldest picture, or runs back from now.
    const std::uint32_t somewhere = wanted_.is_backward() ? timer_wall_seconds() : 1;
    if (wanted_.time != 0 || !from)
        has_begun_ = place_at(wanted_.time != 0 ? wanted_.time : somewhere);
    else
        has_begun_ = return_to(from);
    if (has_begun_ && !wanted_.text.empty()) has_begun_ = find_text();
    if (has_begun_ && wanted_.every_frame && !wanted_.is_step()) find_lead();
}

int replay_reader::camera_to_find() const {
    return std::has_single_bit(wanted_.cameras) ? std::countr_zero(wanted_.cameras) + 1 : 0;
}

bool replay_reader::place_at(std::uint32_t seconds) {
    const int any_or_exact = wanted_.every_frame ? -1 : 0;
    const int camera = camera_to_find();
    if (camera == 0 && domain_ == REC_DOMAIN_ALL)
        domain_ = fs_find_domain(wanted_.cameras, seconds);
    rec_domain domain = domain_;
    std::int64_t found = fs_find_pic(ctl_.get(), seconds, any_or_exact, camera, &domain);
    // The partition of that time may be without this camera.
    if (found < 0 && camera != 0) {
        domain = domain_;
        found = fs_find_pic(ctl_.get(), seconds, any_or_exact, 0, &domain);
    }
    if (found < 0) return false;
    takes_first_ = includes_target_ = true;
    target_ = place_of(*ctl_);
    return true;
}

bool replay_reader::return_to(const replay_place &place) {
    fs_set_read_pos(ctl_.get(), place.realm, place.file, place.img);
    takes_first_ = wanted_.control == replay_control::stop;
    target_ = place;
    fs_record_info found;
    if (fs_get_record_info(ctl_.get(), &found) == FS_READ_OK && found.seconds == place.seconds &&
        found.milliseconds == place.milliseconds)
        return true;
    // It was overwritten meanwhile.
    return place_at(place.seconds);
}

// From there on to a picture with the text that the viewer looks for.
bool replay_reader::find_text() {
    constexpr std::uint64_t hour = 3600;
    const std::uint64_t window = static_cast<std::uint64_t>(wanted_.text_hours) * hour;
    const std::uint32_t rest = UINT32_MAX - target_.seconds;
    rec_domain domain = domain_;
    if (fs_find_pic_text(ctl_.get(), target_.seconds,
                         static_cast<std::uint32_t>(std::min<std::uint64_t>(window, rest)),
                         wanted_.cameras, wanted_.text.c_str(), &domain) < 0)
        return false;
    const int status = fs_read_pic(ctl_.get(), std::span(buffer_).first(pic_header_size),
                                   wanted_.cameras, 1, {.every_frame = true});
    takes_first_ = includes_target_ = true;
    target_ = place_of(*ctl_);
    return status == FS_READ_OK || status == FS_READ_TRUNCATED;
}

// A viewer's decoder begins with a key picture of each camera. The handle goes back to the first of
// the last ones before the target.
void replay_reader::find_lead() {
    constexpr std::uint32_t longest_group = 600; // of cameras that are recorded slowly
    constexpr std::uint32_t longest_pause = 60;  // then the camera's recording had ended before
    const fs_read_limits limits{.end_time =
                                    target_.seconds - std::min(target_.seconds, longest_group),
                                .stream_mask = wanted_.streams,
                                .every_frame = true};
    const handle finder(fs_open_read()); // what a handle has passed counts for what it reads next
    fs_set_read_pos(finder.get(), target_.realm, target_.file, target_.img);
    mask64 missing = wanted_.cameras;
    mask64 goes_on = 0;
    for (int direction = 0; missing != 0; direction = -1) {
        const int status = fs_read_pic(finder.get(), std::span(buffer_).first(pic_header_size),
                                       missing, direction, limits);
        const bool is_found = status == FS_READ_OK || status == FS_READ_TRUNCATED;
        if (!is_found && direction != 0) return;
        const pic_struct picture = header_in(buffer_);
        if (!is_found || (bit_of(picture) & missing) == 0) continue;
        if (target_.seconds > place_of(*finder).seconds + longest_pause) missing &= goes_on;
        goes_on |= bit_of(picture);
        if ((bit_of(picture) & missing) == 0 || !is_key_picture(picture)) continue;
        missing &= ~bit_of(picture);
        if (!pic_is_video(picture)) continue;
        led_ |= bit_of(picture);
        const replay_place first = place_of(*finder);
        fs_set_read_pos(ctl_.get(), first.realm, first.file, first.img);
        takes_first_ = true;
    }
}

// ---------------------------------------------------------------- reading

int replay_reader::fetch(int direction) {
    const fs_read_limits limits{.stream_mask = wanted_.streams, .every_frame = wanted_.every_frame};
    const int status =
        fs_find_read_seq(ctl_.get(), buffer_, wanted_.cameras, direction, limits, &length_);
    if (status != FS_READ_TRUNCATED || length_ <= buffer_.size()) return status;
    buffer_.resize(length_);
    return fs_find_read_seq(ctl_.get(), buffer_, wanted_.cameras, 0, limits, &length_);
}

// Of the record in the buffer.
bool replay_reader::is_wanted(const replay_place &place, bool &is_known) {
    const pic_struct picture = header_in(buffer_);
    const mask64 bit = bit_of(picture);
    if ((wanted_.cameras & bit) == 0 || (is_xml(picture) && !wanted_.with_xml) ||
        (is_svars(picture) && !wanted_.with_svars))
        return false;
    if (!is_key_picture(picture)) {
        if (!wanted_.every_frame) return false;
        if ((has_key_ & bit) == 0 && !wanted_.is_step()) return false;
    } else {
        has_key_ |= bit;
    }
    if (wanted_.control == replay_control::stop) {
        is_known = !includes_target_;
        return true;
    }
    if (direction_ < 0 || !target_) return true;
    const bool is_beside = is_same_moment(place, target_) && place.realm == target_.realm &&
                           place.file == target_.file;
    const bool is_before = is_earlier(place, target_) ||
                           (is_beside && place.img < target_.img + (includes_target_ ? 0 : 1));
    if (!is_before) {
        target_ = {};
        return true;
    }
    is_known = true;
    return (led_ & bit) != 0;
}

// The record in the buffer, as it was taken. False when nobody here can decipher it.
bool replay_reader::take_record(std::vector<std::uint8_t> &into) const {
    const auto stored = std::span(buffer_).first(length_);
    if (!record_is_encrypted(header_in(buffer_))) {
        into.assign(stored.begin(), stored.end());
        return true;
    }
    const std::string plain = record_decrypt(stored);
    if (plain.empty())
        log_printf(LOG_DEBUG, "REP_SERV: a recorded picture of camera %d can't be deciphered\n",
                   header_in(buffer_).camera);
    into.assign(plain.begin(), plain.end());
    return !plain.empty();
}

int replay_reader::read(replay_picture &into) {
    if (!has_begun_) return FS_READ_NOTHING;
    constexpr int most_damaged = 1000; // one after the other: the drive has failed
    for (int damaged = 0; damaged < most_damaged; ++damaged) {
        const bool is_first = std::exchange(takes_first_, false);
        const int status = fetch(is_first ? 0 : direction_);
        if (status == FS_READ_LIMIT) return status;
        if (status == FS_READ_END) {
            // A still shows what comes next when there is nothing before.
            if (wanted_.control != replay_control::stop || direction_ > 0) return status;
            direction_ = 1;
            continue;
        }
        if (status != FS_READ_OK) continue;
        damaged = 0;
        const replay_place place = place_of(*ctl_);
        bool is_known = false;
        if (!is_wanted(place, is_known)) continue;
        if (!take_record(into.record)) continue;
        into.place = place;
        if (replay_debug)
            log_printf(LOG_DEBUG, "REP_SERV: read camera %d, %u.%03u, pos = (%d, %d, %d)\n",
                       header_in(buffer_).camera, place.seconds, place.milliseconds, place.realm,
                       place.file, place.img);
        into.is_known = is_known;
        return FS_READ_OK;
    }
    return FS_READ_NOTHING;
}
