// Changes the rate of samples as they come.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct SwrContext;

class sound_resampler {
  public:
    // What is there now; the rest comes with the next samples. The same samples for equal rates.
    std::span<const std::int16_t> convert(std::span<const std::int16_t> samples, int from, int to);

  private:
    struct release {
        void operator()(SwrContext *context) const;
    };
    std::unique_ptr<SwrContext, release> context_;
    int from_ = 0, to_ = 0;
    std::vector<std::int16_t> converted_;
};
