#include "delivery/replay/sound.h"

#include "store/search/search.h"

#include <utility>

namespace {

constexpr std::int64_t ahead_ms = 700;
// Isn't worth hearing any more. What is recorded now is on the drive up to one and a half seconds
// late.
constexpr std::int64_t too_old_ms = 2000;
constexpr std::int64_t longest_search_ms = 10'000;
constexpr std::size_t largest_record = 1 << 17;

std::int64_t in_milliseconds(std::uint32_t seconds, std::uint32_t milliseconds) {
    return std::int64_t{seconds} * 1000 + milliseconds % 1000;
}

} // namespace

recorded_sound::recorded_sound(int channel)
    : channel_(channel), store_(fs_open_read()), buffer_(largest_record) {}

recorded_sound::~recorded_sound() {
    if (store_ != nullptr) fs_close_read(store_);
}

bool recorded_sound::read(std::int64_t until) {
    const auto end = static_cast<std::uint32_t>(until / 1000 + 1);
    int status = FS_READ_CORRUPT;
    while (status == FS_READ_CORRUPT || status == FS_READ_TRUNCATED)
        status = fs_read_aud(store_, buffer_, channel_ + 1, 1, end);
    return status == FS_READ_OK;
}

std::span<const std::uint8_t> recorded_sound::next(std::uint32_t seconds,
                                                   std::uint32_t milliseconds) {
    if (store_ == nullptr) return {};
    const std::int64_t shown = in_milliseconds(seconds, milliseconds);
    // The clock was put right: the pictures go on at an earlier time.
    if (shown + longest_search_ms < std::exchange(shown_, shown)) {
        place_ = 0;
        is_waiting_ = false;
    }
    // Where there is no sound the handle stays behind, and each search would take longer.
    if (place_ == 0 || shown > place_ + longest_search_ms) {
        place_ = fs_find_pic(store_, seconds, -1, 0, nullptr) >= 0 ? shown : 0;
        is_waiting_ = false;
    }
    while (place_ != 0) {
        if (!is_waiting_ && !read(shown + ahead_ms)) return {};
        const aud_header header = aud_header_load(buffer_.data());
        const std::int64_t found = in_milliseconds(header.seconds, header.milliseconds);
        // Recorded since the clock was put right: the pictures aren't there yet.
        is_waiting_ = found + longest_search_ms < place_;
        if (is_waiting_) return {};
        place_ = found;
        is_waiting_ = place_ > shown + ahead_ms;
        if (is_waiting_) return {};
        if (place_ + too_old_ms >= shown)
            return std::span(buffer_).first(aud_header_size + header.first_length + header.length);
    }
    return {};
}
