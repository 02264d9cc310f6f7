/*
 * Keeps a background for one camera and marks the pixels that differ from it. Each picture goes
 * through update(): it is smoothed, compared with the background, and its stable samples are
 * gathered into means that renew the background. The first 100 pictures only teach; after that
 * there is a foreground, until three overwhelming changes in a row start the learning again.
 * cycle() works on the background that update() leaves, and does nothing before the learning is
 * over.
 */
#include "analytics/background/background.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace {

constexpr int learning_pictures = 100;
constexpr int resting_pictures = 30; // after which something new belongs to the scene
constexpr int block = 4;             // pixels, in both directions

std::size_t area(int width, int height) {
    return static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
}

} // namespace

// The other planes take their size from source_, so it has to stay declared before them, and
// width_ and height_ before it.
background_model::background_model(int width, int height)
    : width_(width), height_(height), source_(area(width, height)), previous_(source_.size()),
      background_(source_.size()), foreground_(source_.size()), raw_(source_.size()),
      resting_(source_.size()), differences_(source_.size()), older_(source_.size()),
      newer_(source_.size()), known_levels_(source_.size()), known_seen_(source_.size()),
      known_counts_(source_.size()), sums_(source_.size()), counts_(source_.size()) {}

// background_ and previous_ needn't be cleared, since the next picture overwrites both while
// learnt_pictures_ is 0. older_ and newer_ may stay too: without has_older_ they aren't compared.
void background_model::learn_anew() {
    learnt_pictures_ = gathered_pictures_ = great_changes_ = 0;
    has_older_ = false;
    next_cycle_ = 0;
    for (plane *each : {&foreground_, &resting_, &known_counts_, &known_seen_})
        std::ranges::fill(*each, 0);
    for (auto *each : {&sums_, &counts_}) std::ranges::fill(*each, 0);
}

// Needs source_ and previous_ as two successive pictures, so it runs before they are swapped. With
// an update_count of 8, seven calls only gather; the eighth takes the means and empties the sums
// for the next round.
void background_model::accumulate(const background_settings &settings) {
    pixels::add_samples(source_.data(), previous_.data(), foreground_.data(), known_seen_.data(),
                        source_.size(), settings.stable_threshold, sums_.data(), counts_.data());
    if (++gathered_pictures_ < settings.update_count) return;
    gathered_pictures_ = 0;
    pixels::take_means(sums_.data(), counts_.data(), source_.size(), settings.least_samples,
                       background_.data());
    std::ranges::fill(sums_, 0);
    std::ranges::fill(counts_, 0);
}

// What half of the scene differs by, as when a cloud passes: twice that isn't news yet. One line of
// each block is enough.
int background_model::adaptive_level() {
    std::array<int, 256> blocks{};
    int count = 0;
    for (int y = block / 2; y < height_; y += block) {
        const std::size_t line = area(width_, y);
        for (int x = 0; x + block <= width_; x += block) {
            int difference = 0;
            for (int i = x; i < x + block; ++i) {
                const std::size_t at = line + static_cast<std::size_t>(i);
                difference += std::abs(source_[at] - background_[at]);
            }
            // The mean difference of four pixels is at most 255, so it fits the table.
            ++blocks[static_cast<std::size_t>(difference / block)];
            ++count;
        }
    }
    int level = 0;
    // Finds the median. If 4 of 10 blocks differ by 2 or less and 3 more by 3, the loop stops at
    // 3, as 7 * 2 >= 10, and the result is 6. Without any blocks it stops at 0.
    for (int below = 0; level < 255; ++level) {
        below += blocks[static_cast<std::size_t>(level)];
        if (below * 2 >= count) break;
    }
    return 2 * level;
}

pixels::known_level background_model::known() {
    return {known_levels_.data(), known_counts_.data(), known_seen_.data()};
}

void background_model::tell_foreground(int threshold, int gain) {
    pixels::differ(source_.data(), background_.data(), source_.size(), threshold, raw_.data());
    pixels::know_again(source_.data(), source_.size(), threshold, gain, known(), raw_.data());
}

// The count of its pixels.
int background_model::find_foreground(int threshold, int stable_threshold) {
    tell_foreground(threshold, 3);
    const std::size_t count =
        pixels::keep_majority(raw_.data(), foreground_.data(), width_, height_);
    // Comes after the majority, because it needs the finished foreground, and before the swap in
    // update(), because it needs the last picture.
    pixels::absorb_resting(source_.data(), previous_.data(), foreground_.data(), known(),
                           source_.size(), stable_threshold, resting_pictures, resting_.data(),
                           background_.data());
    return static_cast<int>(count);
}

background_model::state background_model::update(const std::uint8_t *luma, int stride,
                                                 const background_settings &settings) {
    pixels::smooth5(luma, stride, source_.data(), width_, height_);
    if (learnt_pictures_ == 0) {
        background_ = previous_ = source_;
        learnt_pictures_ = 1;
        return state::learning;
    }
    if (learnt_pictures_ < learning_pictures) {
        // raw_ isn't carried over into foreground_ here, so accumulate() still gets the foreground
        // as learn_anew() or the constructor left it, unless the caller changed it.
        tell_foreground(settings.foreground_threshold, 12);
        std::ranges::fill(known_seen_, 0); // nobody knows yet which one is the background
        accumulate(settings);
        std::swap(previous_, source_);
        return ++learnt_pictures_ < learning_pictures ? state::learning : state::ready;
    }

    // With a setting of 18 the adaptive level takes over from a median of 10, which gives 20.
    const int threshold = std::max(settings.foreground_threshold, adaptive_level());
    const int count = find_foreground(threshold, settings.stable_threshold);
    // Four fifths, divided first: 352 x 288 pixels give 20275 * 4 = 81100. One picture below that
    // sets the row back to 0.
    const int great = static_cast<int>(source_.size()) / 5 * 4;
    great_changes_ = count >= great ? great_changes_ + 1 : 0;
    if (great_changes_ == 3) {
        // This picture isn't kept; the next one becomes the first background. The foreground is
        // empty when the caller sees the change.
        learn_anew();
        return state::changed;
    }
    accumulate(settings);
    // Saves a copy: the old plane becomes source_, which smooth5() fills anew with the next
    // picture.
    std::swap(previous_, source_);
    return state::ready;
}

bool background_model::cycle(std::uint64_t now_ms, const background_settings &settings) {
    if (learnt_pictures_ < learning_pictures || now_ms < next_cycle_) return false;
    // Counted from now and not from the time that was due, so a late call moves the later ones
    // too.
    next_cycle_ = now_ms + static_cast<std::uint64_t>(settings.cycle_seconds) * 1000;
    std::swap(older_, newer_);
    pixels::smooth3(background_.data(), newer_.data(), width_, height_);
    // The first cycle after learning only stores a background. With 15 seconds, one stored at
    // 20000 ms is compared at 35000 ms at the earliest.
    const bool may_compare = std::exchange(has_older_, true);
    if (!may_compare) return false;
    pixels::compare(older_.data(), newer_.data(), width_, height_, settings.difference_threshold,
                    differences_.data());
    return true;
}
