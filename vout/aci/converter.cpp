/*
 * Resamples mono 16-bit sound with libswresample, which holds some samples back between calls, so
 * the pieces of one sound must go through one converter in order, and finish() fetches the rest.
 */
#include "vout/aci/converter.h"

#include <algorithm>

extern "C" {
#include <libswresample/swresample.h>
}

rate_converter::rate_converter(int from_hertz, int to_hertz) : from(from_hertz), to(to_hertz) {
    if (from == to) return;
    AVChannelLayout one = AV_CHANNEL_LAYOUT_MONO;
    // On failure swr_free leaves context_ null, and run() then gives an empty result.
    if (swr_alloc_set_opts2(&context_, &one, AV_SAMPLE_FMT_S16, to, &one, AV_SAMPLE_FMT_S16, from,
                            0, nullptr) < 0 ||
        swr_init(context_) < 0)
        swr_free(&context_);
}

rate_converter::~rate_converter() {
    swr_free(&context_);
}

std::vector<std::int16_t> rate_converter::convert(std::span<const std::int16_t> samples) {
    if (from == to) return {samples.begin(), samples.end()};
    const auto *in = reinterpret_cast<const std::uint8_t *>(samples.data());
    return run(&in, static_cast<int>(samples.size()));
}

std::vector<std::int16_t> rate_converter::finish() {
    return run(nullptr, 0);
}

std::vector<std::int16_t> rate_converter::run(const std::uint8_t **in, int count) {
    if (context_ == nullptr) return {};
    // An upper bound that includes what earlier calls left inside; swr_convert tells the real
    // number, hence the second resize.
    std::vector<std::int16_t> made(
        static_cast<std::size_t>(std::max(swr_get_out_samples(context_, count), 0)));
    auto *out = reinterpret_cast<std::uint8_t *>(made.data());
    const int ready = swr_convert(context_, &out, static_cast<int>(made.size()), in, count);
    made.resize(static_cast<std::size_t>(std::max(ready, 0)));
    return made;
}
