// Sound on its way out: each writer has a ring of its own, in which a sample's place is its moment.
#include "platform/kernel/kernel.h"
#include "platform/soundchip/internal.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace soundchip {

namespace {

// 256000 samples, or 8 seconds. write() lets at most longest_past wait, so the other half keeps
// what hear() may still ask for.
constexpr std::int64_t ring_size = 2 * longest_past; // half of it is still to come

std::int16_t &at(std::vector<std::int16_t> &ring, std::int64_t moment) {
    return ring[static_cast<std::size_t>(moment % ring_size)];
}

} // namespace

// Holds the samples from begin up to but not including end, at most ring_size of them. The
// playback and tracks() share it, so what waits outlives its writer.
struct track {
    int output = 0;
    bool is_open = true;
    std::int64_t begin = 0; // of what the ring has
    std::int64_t end = 0;
    std::vector<std::int16_t> ring; // empty until there was a sample
};

namespace {

std::mutex lock; // of all tracks
std::vector<std::shared_ptr<track>> &tracks() {
    // Not destroyed at exit, so a playback that ends late still finds the list.
    static auto &all = *new std::vector<std::shared_ptr<track>>;
    return all;
}

// With the lock held: what was closed and heard to its end.
void forget_played() {
    const std::int64_t past = now() - longest_past;
    std::erase_if(tracks(), [=](const auto &each) { return !each->is_open && each->end <= past; });
}

} // namespace

std::int64_t now() {
    constexpr std::int64_t ns_per_sample = 1'000'000'000 / hertz;
    static_assert(ns_per_sample * hertz == 1'000'000'000);
    return kernel::now_ns() / ns_per_sample;
}

playback::playback(int output) : track_(std::make_shared<track>()) {
    track_->output = output;
    std::lock_guard hold(lock);
    forget_played();
    tracks().push_back(track_);
}

playback::~playback() {
    std::lock_guard hold(lock);
    track_->is_open = false;
    forget_played();
}

int playback::waiting() const {
    std::lock_guard hold(lock);
    return static_cast<int>(std::max<std::int64_t>(track_->end - now(), 0));
}

int playback::room() const {
    // waiting() takes the lock, so it must not be held here.
    return longest_past - waiting();
}

void playback::write(std::span<const std::int16_t> samples, int delay) {
    std::lock_guard hold(lock);
    track &own = *track_;
    const std::int64_t present = now();
    if (own.ring.empty()) own.ring.resize(ring_size);
    if (own.end <= present) { // nothing waits
        const std::int64_t start = present + std::clamp(delay, 0, longest_past / 2);
        // The gap up to the start is filled with zeros, as the ring may still have older samples
        // in those places. After a long pause one ring of them is enough: with now at 1000000 and
        // a delay of 320, an end of 0 jumps to 744320 and runs to 1000320.
        own.end = std::max(own.end, start - ring_size);
        while (own.end < start) at(own.ring, own.end++) = 0;
    }
    const std::int64_t room = present + longest_past - own.end;
    for (const std::int16_t each : samples.first(
             static_cast<std::size_t>(std::clamp<std::int64_t>(room, 0, std::ssize(samples)))))
        at(own.ring, own.end++) = each;
    own.begin = std::max(own.begin, own.end - ring_size);
}

void playback::drop_waiting() {
    std::lock_guard hold(lock);
    // Samples already played stay for hear(); min leaves an end that has passed where it is.
    track_->end = std::min(track_->end, now());
}

void hear(int output, std::int64_t from, std::span<std::int16_t> samples) {
    // Summed as double and clipped once, after the gain, so that loud tracks which cancel out or
    // are turned down don't distort.
    std::vector<double> sum(samples.size());
    {
        std::lock_guard hold(lock);
        forget_played();
        // Moments still to come stay 0 in the sum, even if samples wait for them.
        const std::int64_t end = std::min(from + std::ssize(samples), now());
        for (const auto &each : tracks()) {
            if (each->output != output) continue;
            for (std::int64_t moment = std::max(from, each->begin);
                 moment < std::min(end, each->end); ++moment)
                sum[static_cast<std::size_t>(moment - from)] += at(each->ring, moment);
        }
    }
    const double gain = output_gain(output);
    std::ranges::transform(sum, samples.begin(),
                           [=](double each) { return saturated(each * gain); });
}

} // namespace soundchip
