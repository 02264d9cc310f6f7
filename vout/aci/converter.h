// Sound of one rate at another.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct SwrContext;

class rate_converter {
  public:
    rate_converter(int from_hertz, int to_hertz);
    ~rate_converter();
    rate_converter(const rate_converter &) = delete;
    rate_converter &operator=(const rate_converter &) = delete;

    // Takes all samples and gives as many as are ready, which may be a few less than it took.
    std::vector<std::int16_t> convert(std::span<const std::int16_t> samples);
    std::vector<std::int16_t> finish(); // the last ones

    const int from;
    const int to;

  private:
    std::vector<std::int16_t> run(const std::uint8_t **in, int count);

    SwrContext *context_ = nullptr; // null for equal rates
};
