#include "streams/unitlink/datagrams.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <utility>

namespace unitlink {

namespace {

constexpr std::size_t most_gaps = 1000;
constexpr std::size_t most_requests = 100; // at a time
constexpr std::uint64_t answer_ms = 50;    // for an acknowledgement
constexpr std::uint64_t idle_answer_ms = 250;
constexpr std::uint64_t idle_after_ms = 500;
constexpr int most_known_in_a_row = 200;
constexpr std::uint64_t give_up_ms = 3000;
constexpr std::uint64_t silence_ms = 5000;
constexpr std::uint64_t give_up_sender_ms = 60'000;

constexpr std::uint32_t count_of(std::uint64_t position) {
    return static_cast<std::uint32_t>(position & 0xFFFFFF);
}
std::uint64_t position_of(std::uint32_t count, std::uint64_t near) {
    return near + static_cast<std::uint64_t>(std::int64_t{count_distance(count_of(near), count)});
}

// Both halves of what may wrap at the ring's end.
template <typename Ring, typename Visit>
void for_each_half(Ring &ring, std::uint64_t position, std::size_t length, Visit visit) {
    const std::size_t at = position % ring.size();
    const std::size_t first = std::min(length, ring.size() - at);
    visit(std::span(ring).subspan(at, first), std::size_t{0});
    visit(std::span(ring).first(length - first), first);
}

void copy_in(std::vector<std::uint8_t> &ring, std::uint64_t position,
             std::span<const std::uint8_t> bytes) {
    for_each_half(ring, position, bytes.size(), [bytes](auto half, std::size_t from) {
        std::ranges::copy(bytes.subspan(from, half.size()), half.begin());
    });
}

} // namespace

// ---------------------------------------------------------------- the sender

std::size_t sent_bytes::room() const {
    constexpr std::size_t gap = 4; // that stays free in the receiver's ring
    const std::size_t most = std::min(window_, ring_.size() - gap);
    return most - std::min(most, static_cast<std::size_t>(added_ - acknowledged_));
}

// As much as gets through in a second may be under way. More would only wait in front of a narrow
// line, or be lost there again and again.
void sent_bytes::adapt_window(std::uint64_t now_ms) {
    constexpr std::uint64_t second = 1000;
    constexpr std::uint64_t least = 64 * 1024;
    const std::uint64_t passed = now_ms - last_look_;
    if (passed < second) return;
    const std::uint64_t rate = (acknowledged_ - acknowledged_then_) * second / passed;
    window_ = std::clamp<std::uint64_t>(std::max(rate, (window_ + rate) / 2), least, ring_.size());
    last_look_ = now_ms;
    acknowledged_then_ = acknowledged_;
}

void sent_bytes::add(std::span<const std::uint8_t> bytes) {
    copy_in(ring_, added_, bytes);
    added_ += bytes.size();
}

sent_bytes::piece sent_bytes::next(std::size_t most) {
    const std::size_t length = std::min<std::uint64_t>(most, added_ - sent_);
    return {count_of(std::exchange(sent_, sent_ + length)), length};
}

bool sent_bytes::copy(piece wanted, std::span<std::uint8_t> into) const {
    const std::uint64_t begin = position_of(wanted.count, sent_);
    const std::uint64_t kept = added_ - std::min<std::uint64_t>(added_, ring_.size());
    if (begin > sent_ || begin < kept || wanted.length > sent_ - begin) return false;
    for_each_half(ring_, begin, wanted.length, [into](auto half, std::size_t to) {
        std::ranges::copy(half, into.begin() + static_cast<std::ptrdiff_t>(to));
    });
    return true;
}

sent_bytes::piece sent_bytes::last_word() const {
    const std::size_t length = std::min<std::uint64_t>(4, sent_);
    return {count_of(sent_ - length), length};
}

// One ahead of all that was sent is for a stream of before: the receiver will notice.
sent_bytes::answer sent_bytes::acknowledge(std::uint32_t count, std::uint64_t now_ms) {
    adapt_window(now_ms);
    const std::int32_t ahead = count_distance(count_of(acknowledged_), count);
    if (ahead < 0) return answer::stale;
    if (ahead == 0) return answer::repeated;
    const std::uint64_t position = acknowledged_ + static_cast<std::uint64_t>(ahead);
    acknowledged_ = std::min(position, sent_);
    return position > sent_ ? answer::beyond : answer::moves_on;
}

// ---------------------------------------------------------------- the receiver

void arrived_bytes::put(std::uint64_t at, std::span<const std::uint8_t> bytes) {
    copy_in(ring_, at, bytes);
}

// Some answers were asked for more than once, others would have come anyway: so what counts is the
// time within which a third of them come.
void arrived_bytes::note_answer(std::uint64_t ms) {
    const std::uint64_t step = answer_ms_ / 16 + 1;
    answer_ms_ = ms > answer_ms_ ? answer_ms_ + step : answer_ms_ - std::min(2 * step, answer_ms_);
}

// What lies in gaps is put there: they shrink, split or go.
bool arrived_bytes::fill_gaps(std::uint64_t at, std::span<const std::uint8_t> bytes,
                              std::uint64_t now_ms) {
    const std::uint64_t until = at + bytes.size();
    std::vector<gap> left;
    bool has_filled = false;
    for (const gap &each : gaps_) {
        const std::uint64_t begin = std::max(each.begin, at);
        const std::uint64_t end = std::min(each.end, until);
        if (begin >= end) {
            left.push_back(each);
            continue;
        }
        has_filled = true;
        if (each.first_asked != 0) note_answer(now_ms - each.first_asked);
        put(begin, bytes.subspan(begin - at, end - begin));
        came_again_ += end - begin;
        allowance_ = std::min<std::size_t>(allowance_ + (end - begin), ring_.size());
        gap rest = each;
        rest.end = begin;
        if (rest.begin < rest.end) left.push_back(rest);
        rest = each;
        rest.begin = end;
        if (rest.begin < rest.end) left.push_back(rest);
    }
    if (has_filled) gaps_ = std::move(left);
    return has_filled;
}

void arrived_bytes::begin_at(std::uint32_t count) {
    constexpr std::uint64_t one_round = 0x1000000; // so that older ones have a position, too
    gaps_.clear();
    read_ = end_ = told_ = one_round + count;
    told_ms_ = 0;
    known_in_a_row_ = 0;
    has_begun_ = has_lost_some_ = true;
}

void arrived_bytes::take(std::uint32_t count, std::span<const std::uint8_t> payload,
                         std::uint64_t now_ms) {
    if (payload.empty()) return;
    if (!has_begun_) begin_at(count);
    const std::uint64_t at = position_of(count, end_);
    const std::uint64_t until = at + payload.size();
    // Nobody sends further ahead than there is room.
    if (until > end_ && until - read_ > ring_.size()) return;
    if (at != end_ && gaps_.size() >= most_gaps &&
        (at > end_ || at > gaps_.front().begin)) // the first one may still close
        return;
    bool is_new = at < end_ && fill_gaps(at, payload, now_ms);
    if (at > end_) gaps_.push_back({end_, at, now_ms, 0, 0});
    if (until > end_) {
        const std::uint64_t begin = std::max(at, end_);
        put(begin, payload.subspan(begin - at));
        end_ = until;
        is_new = true;
    }
    if (is_new || until == end_) news_ms_ = now_ms; // he repeats the end while he has nothing new
    if (is_new) known_in_a_row_ = 0;
    // A sender that has begun anew counts from 0 again.
    if (is_new || until == end_ || (count != 0 && ++known_in_a_row_ < most_known_in_a_row)) return;
    begin_anew();
    take(count, payload, now_ms);
}

std::span<const std::uint8_t> arrived_bytes::ready() const {
    const std::size_t at = read_ % ring_.size();
    const std::size_t length = std::min<std::uint64_t>(in_order_end() - read_, ring_.size() - at);
    return std::span(ring_).subspan(at, length);
}

bool arrived_bytes::has_lost_some() {
    return std::exchange(has_lost_some_, false);
}

// A narrow line would lose most of a long gap again, and all else with it: so no more is under way
// than came through before.
void arrived_bytes::ask_for_gaps(std::uint64_t now_ms, std::vector<wish> &all) {
    constexpr std::size_t least = 8 * 1024;
    std::size_t asked = 0, lost_again = 0;
    const std::uint64_t again_ms = std::clamp<std::uint64_t>(answer_ms_ * 3 / 2, 50, 1000);
    for (gap &each : gaps_) {
        if (each.asked == 0) continue;
        const bool is_late = now_ms - each.asked >= again_ms;
        (is_late ? lost_again : asked) += each.end - each.begin;
        if (is_late) each.asked = 0;
    }
    if (lost_again > came_again_) allowance_ = std::max(came_again_, least);
    if (lost_again > 0) came_again_ = 0;
    for (std::size_t i = 0; i < gaps_.size() && all.size() < most_requests; ++i) {
        if (gaps_[i].asked != 0) continue;
        if (asked >= allowance_) break;
        const std::uint64_t end = std::min(gaps_[i].end, gaps_[i].begin + (allowance_ - asked));
        if (end < gaps_[i].end) {
            gap rest = gaps_[i];
            rest.begin = gaps_[i].end = end;
            gaps_.insert(gaps_.begin() + static_cast<std::ptrdiff_t>(i) + 1, rest);
        }
        gaps_[i].asked = std::max<std::uint64_t>(now_ms, 1);
        if (gaps_[i].first_asked == 0) gaps_[i].first_asked = gaps_[i].asked;
        const std::uint64_t length = end - gaps_[i].begin;
        asked += length;
        all.push_back({count_of(gaps_[i].begin), static_cast<std::int32_t>(length)});
    }
}

std::vector<arrived_bytes::wish> arrived_bytes::wishes(std::uint64_t now_ms) {
    std::vector<wish> all;
    if (!has_begun_) {
        // After a silence the sender may still wait for an answer to what never came.
        const bool may_wait = told_ != 0 && now_ms - news_ms_ < give_up_sender_ms;
        if (!may_wait || now_ms - told_ms_ < idle_answer_ms) return all;
        told_ms_ = now_ms;
        all.push_back({count_of(told_), 0});
        return all;
    }
    while (!gaps_.empty() && read_ == gaps_.front().begin &&
           now_ms - gaps_.front().since >= give_up_ms) {
        log_printf(LOG_DEBUG,
                   "IP_STREAMS: ip_stream_intercepter() unrecoverable sequence error lost %d Bytes "
                   "location %d\n",
                   static_cast<int>(gaps_.front().end - gaps_.front().begin),
                   static_cast<int>(count_of(gaps_.front().begin)));
        read_ = gaps_.front().end;
        gaps_.erase(gaps_.begin());
        has_lost_some_ = true;
    }
    ask_for_gaps(now_ms, all);
    // Repeated ones tell that this side is alive, and have the sender repeat his last bytes: so a
    // lost end is noticed.
    const bool is_idle = now_ms - news_ms_ >= idle_after_ms && read_ == told_;
    if (now_ms - told_ms_ < (is_idle ? idle_answer_ms : answer_ms) &&
        read_ - told_ <= ring_.size() / 4)
        return all;
    told_ = read_;
    told_ms_ = now_ms;
    all.push_back({count_of(read_), 0});
    return all;
}

bool arrived_bytes::is_silent(std::uint64_t now_ms) const {
    return has_begun_ && now_ms - news_ms_ >= silence_ms;
}

} // namespace unitlink
