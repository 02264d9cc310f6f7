#include "capture/compress/rates.h"

#include <algorithm>

namespace {

// Of a target in bits a second, what the pictures' headers take.
constexpr int header_bits = 3616;

constexpr int usual_interval = 40;

bool follows_target(const schedule_picture &wanted) {
    return wanted.quality <= 0;
}

} // namespace

void rate_account::expect(const schedule_picture &wanted) {
    const std::int64_t interval = wanted.interval > 0 ? wanted.interval : usual_interval;
    target += interval * std::max(wanted.target - header_bits, 1) / 8000;
}

void h264_rate::before(const schedule_picture &wanted) {
    if (follows_target(wanted))
        account.expect(wanted);
    else
        first = std::clamp(wanted.quality * 51 / 32, 0, 51);
    second = std::min(first + 5, 51);
}

void h264_rate::after(const schedule_picture &wanted, int size, bool is_key, int gov_length) {
    account.bytes += size;
    if (!is_key) return;
    if (follows_target(wanted) && account.is_group(size, gov_length)) {
        const std::int64_t excess = account.bytes - account.target;
        if (excess > account.target)
            first = first < 49 ? first + 3 : first;
        else if (excess < 1)
            first = std::max(first - 1, 3);
        else
            first = std::min(first + 1, 51);
    }
    account = {};
}

void mp4_rate::before(const schedule_picture &wanted) {
    const bool large_keys = ratio > 4;
    if (follows_target(wanted)) {
        account.expect(wanted);
        first = large_keys ? (second + 2) / 2 : second;
    } else {
        second = std::clamp(wanted.quality, 1, 31);
        first = large_keys ? std::min((second + 3) / 2, 31) : second;
    }
}

void mp4_rate::after(const schedule_picture &wanted, int size, bool is_key, int gov_length) {
    account.bytes += size;
    if (!is_key) return;
    if (account.is_group(size, gov_length)) {
        const std::int64_t others = (account.bytes - size) / std::max(gov_length - 1, 1);
        if (others > 0 && first > 0) ratio = std::int64_t{size} * second / (others * first);
        if (follows_target(wanted))
            second = account.bytes <= account.target ? std::max(second - 1, 2)
                                                     : std::min(second + 1, 31);
    }
    account = {};
}
