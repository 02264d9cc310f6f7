/*
 * Keeps a whole round of cameras as one flat list and a position in it. next hands out the camera
 * at the position and counts it as in progress; started takes it off again, so each request needs
 * both. Nothing here locks: the caller must.
 */
#include "capture/sequence/turns.h"

#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "runtime/logger/logger.h"

#include <algorithm>

namespace seqcam {

namespace {

std::vector<int> in_ascending_order(mask64 cameras) {
    std::vector<int> list;
    for (int camera = 1; camera <= most_cameras; ++camera)
        if (mask64_test_bit(cameras, static_cast<unsigned>(camera - 1))) list.push_back(camera);
    return list;
}

// One camera of each codec in turn, so that neighbours are compressed at the same time.
std::vector<int> spread_over_codecs(mask64 cameras) {
    // A codec of -1 counts in slot 0. If cameras 1 and 2 belong to one codec and 3 and 4 to
    // another, their rounds are 0 1 0 1 and the list becomes 1 3 2 4.
    std::array<int, most_codecs + 1> count{};
    std::vector<std::pair<int, int>> places; // the round in which a camera's codec comes to it
    for (const int camera : in_ascending_order(cameras)) {
        const int codec = imgrequest_default_codec_for_camera(camera);
        places.emplace_back(count.at(static_cast<std::size_t>(codec) + 1)++, camera);
    }
    std::ranges::stable_sort(places, {}, &std::pair<int, int>::first);
    std::vector<int> list;
    list.reserve(places.size());
    for (const auto &[round, camera] : places) list.push_back(camera);
    return list;
}

} // namespace

void turns::set_cameras(mask64 sequence, mask64 interleave, std::uint32_t now) {
    const auto list = dwell_ > 0 ? in_ascending_order : spread_over_codecs;
    const std::vector<int> between = list(interleave);
    // in_progress_ is kept, because requests made before the change still report their start.
    order_.clear();
    for (const int camera : list(sequence)) {
        order_.push_back(camera);
        order_.insert(order_.end(), between.begin(), between.end());
    }
    if (order_.empty()) order_ = between;
    cameras_ = sequence | interleave;
    at_ = 0;
    switched_ = now;
}

// order_ mustn't be empty.
void turns::step() {
    at_ = (at_ + 1) % order_.size();
}

// Their pictures come when they come, and a slow one mustn't hold up the others.
void turns::pass_busy_network_cameras() {
    // One round at most: if all are busy, next finds a busy camera and returns 0.
    for (std::size_t tries = 0; tries < order_.size(); ++tries) {
        if (!is_busy(order_[at_]) || !vidfncs_is_network_camera(order_[at_])) return;
        step();
    }
}

int turns::next(std::uint32_t now) {
    if (order_.empty()) return 0;
    // The unsigned difference stays right when the milliseconds wrap.
    if (dwell_ > 0 && now - switched_ >= static_cast<std::uint32_t>(dwell_)) {
        step();
        switched_ = now;
    }
    pass_busy_network_cameras();
    const int camera = order_[at_];
    // A missed turn leaves at_ where it is, so the same camera is tried next.
    missed_ = is_busy(camera);
    if (missed_) return 0;
    add_request(camera);
    if (dwell_ == 0) step();
    return camera;
}

bool turns::started(int camera) {
    int &count = in_progress_.at(static_cast<std::size_t>(camera));
    if (count > 0)
        --count;
    else
        log_printf(LOG_DEBUG,
                   "SEQCAM: collection_control, request_in_progress for camera %d is "
                   "already zero\n",
                   camera);
    return missed_;
}

void turns::add_request(int camera) {
    ++in_progress_.at(static_cast<std::size_t>(camera));
}

} // namespace seqcam
