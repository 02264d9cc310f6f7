/*
 * Keeps running totals of the stored pictures and a ring of sixty copies of them, one taken at
 * each call of next_second(). The last minute is the total less the oldest copy, which is zero
 * until the ring has gone round once.
 */
#include "store/record/minute.h"

void minute_count::add(const pic_struct &picture) {
    const std::scoped_lock held(lock_);
    ++all_.pictures;
    if (pic_is_jpeg(picture))
        ++all_.jpeg;
    else if (is_key_picture(picture))
        ++all_.key;
    else
        ++all_.between;
    // Camera 0 wraps to a huge index, and so counts in the totals only.
    const auto camera = static_cast<std::size_t>(picture.camera - 1);
    if (camera < all_.cameras.size()) ++all_.cameras[camera];
}

void minute_count::next_second() {
    const std::scoped_lock held(lock_);
    before_[oldest_] = all_;
    oldest_ = (oldest_ + 1) % before_.size();
}

record_minute minute_count::get() {
    const std::scoped_lock held(lock_);
    const record_minute &before = before_[oldest_];
    record_minute minute{all_.pictures - before.pictures, all_.jpeg - before.jpeg,
                         all_.key - before.key, all_.between - before.between};
    for (std::size_t camera = 0; camera < minute.cameras.size(); ++camera)
        minute.cameras[camera] = all_.cameras[camera] - before.cameras[camera];
    return minute;
}
