// Sound of one rate at another, as it comes. One thread at a time.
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
    // The last ones. What comes then is another sound.
    std::span<const std::int16_t> finish();

  private:
    struct release {
        void operator()(SwrContext *context) const;
    };
    std::span<const std::int16_t> run(const std::uint8_t **in, int count);

    std::unique_ptr<SwrContext, release> context_;
    int from_ = 0, to_ = 0;
    std::vector<std::int16_t> converted_;
};
