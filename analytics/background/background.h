// What a camera sees when nothing moves. It is learnt from pixels that stay as they are; what
// differs from it is the foreground, and what differs between two backgrounds, some seconds apart,
// was left there or taken away.
//
// One object for each camera, used by one thread.
#pragma once

#include "analytics/background/pixels.h"

#include <cstdint>
#include <span>
#include <vector>

struct background_settings {
    int cycle_seconds = 15;        // from one compared background to the next
    int stable_threshold = 8;      // grey levels that a resting pixel may change
    int difference_threshold = 10; // between two backgrounds
    int update_count = 8;          // pictures that a mean is made of
    int least_samples = 5;         // stable ones among them
    int foreground_threshold = 18;
};

class background_model {
  public:
    // Begins to learn.
    background_model(int width, int height);

    enum class state {
        learning,
        ready,   // there is a foreground
        changed, // nearly everything did: it learns anew
    };
    // The next picture, of the given line length.
    state update(const std::uint8_t *luma, int stride, const background_settings &settings);

    // Once the time has come, compares the background with the one before: true when there is a new
    // map of differences.
    bool cycle(std::uint64_t now_ms, const background_settings &settings);

    // A byte for each pixel: 0, or 1 where there is something. The caller may change them.
    std::span<std::uint8_t> foreground() { return foreground_; }
    std::span<std::uint8_t> differences() { return differences_; }
    std::span<const std::uint8_t> background() const { return background_; }
    // The two whose differences those are.
    std::span<const std::uint8_t> older_background() const { return older_; }
    std::span<const std::uint8_t> newer_background() const { return newer_; }

    int width() const { return width_; }
    int height() const { return height_; }

  private:
    using plane = std::vector<std::uint8_t>;

    void learn_anew();
    void accumulate(const background_settings &settings);
    int adaptive_level();
    int find_foreground(int threshold, int stable_threshold);
    void tell_foreground(int threshold, int gain);
    pixels::known_level known();

    const int width_, height_;
    int learnt_pictures_ = 0;
    int gathered_pictures_ = 0;
    int great_changes_ = 0; // in a row
    std::uint64_t next_cycle_ = 0;
    bool has_older_ = false;

    plane source_, previous_, background_;
    plane foreground_, raw_, resting_; // raw: before lone pixels are dropped
    plane differences_, older_, newer_;
    plane known_levels_, known_seen_, known_counts_;
    std::vector<std::uint16_t> sums_, counts_; // of the run of stable samples
};
