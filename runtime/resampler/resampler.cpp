/*
 * Converts mono 16-bit sound from one sample rate to another with libswresample. The context lives
 * on between calls, so a sound can come in pieces, and `finish` fetches what it still holds back.
 * Results lie in `converted_`, which the next conversion overwrites; with equal rates `convert`
 * returns the input itself.
 */
#include "runtime/resampler/resampler.h"

#include <algorithm>

extern "C" {
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}

void sound_resampler::release::operator()(SwrContext *context) const {
    swr_free(&context);
}

std::span<const std::int16_t> sound_resampler::convert(std::span<const std::int16_t> samples,
                                                       int from, int to) {
    if (from == to) return samples;
    // New rates replace the context, and with it any sound still held in the old one. The rates
    // are noted even if the setup fails; `run` then returns nothing, and there is no new attempt
    // until they change or `finish` resets them.
    if (from != from_ || to != to_) {
        from_ = from;
        to_ = to;
        AVChannelLayout one = AV_CHANNEL_LAYOUT_MONO;
        SwrContext *made = nullptr;
        swr_alloc_set_opts2(&made, &one, AV_SAMPLE_FMT_S16, to, &one, AV_SAMPLE_FMT_S16, from, 0,
                            nullptr);
        context_.reset(made);
        if (made != nullptr && swr_init(made) < 0) context_.reset();
    }
    const auto *in = reinterpret_cast<const std::uint8_t *>(samples.data());
    return run(&in, static_cast<int>(samples.size()));
}

std::span<const std::int16_t> sound_resampler::finish() {
    // Null input tells libswresample to flush its remaining samples.
    const auto last = run(nullptr, 0);
    context_.reset();
    from_ = to_ = 0;
    return last;
}

std::span<const std::int16_t> sound_resampler::run(const std::uint8_t **in, int count) {
    if (context_ == nullptr) return {};
    // An upper bound that includes samples held from earlier calls; the result is cut to those
    // really made, none on an error.
    const int room = swr_get_out_samples(context_.get(), count);
    converted_.resize(static_cast<std::size_t>(std::max(room, 0)));
    auto *out = reinterpret_cast<std::uint8_t *>(converted_.data());
    const int made = swr_convert(context_.get(), &out, room, in, count);
    return std::span(converted_).first(static_cast<std::size_t>(std::max(made, 0)));
}
