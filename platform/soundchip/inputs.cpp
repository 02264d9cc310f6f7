// What is plugged into the sound chip's inputs: a tone, a sound file again and again, a cable from
// an output, or nothing.
#include "platform/machine/machine.h"
#include "platform/soundchip/internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <numbers>
#include <optional>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswresample/swresample.h>
}

namespace soundchip {

namespace {

constexpr int tone_level = 16384;
constexpr std::size_t longest_file = std::size_t{600} * hertz;

// FFmpeg's release functions take the address of a pointer and clear it. Here that is the local
// copy, which is enough, as unique_ptr doesn't use its own pointer after the deleter ran.
template <auto release> struct releaser {
    template <typename T> void operator()(T *object) const { release(&object); }
};
using format_holder = std::unique_ptr<AVFormatContext, releaser<avformat_close_input>>;
using codec_holder = std::unique_ptr<AVCodecContext, releaser<avcodec_free_context>>;
using frame_holder = std::unique_ptr<AVFrame, releaser<av_frame_free>>;
using packet_holder = std::unique_ptr<AVPacket, releaser<av_packet_free>>;
using converter_holder = std::unique_ptr<SwrContext, releaser<swr_free>>;

// Adds what the frame holds, or without one the converter's rest.
bool convert(converter_holder &converter, const AVFrame *frame, std::vector<std::int16_t> &into) {
    // The converter is made from the first frame, because sample format, rate and channels are
    // read from there. A null frame with no converter means that nothing was decoded, so there is
    // no rest to fetch.
    if (converter == nullptr) {
        if (frame == nullptr) return false;
        AVChannelLayout one = AV_CHANNEL_LAYOUT_MONO;
        AVChannelLayout all = frame->ch_layout;
        SwrContext *made = nullptr;
        swr_alloc_set_opts2(&made, &one, AV_SAMPLE_FMT_S16, hertz, &all,
                            static_cast<AVSampleFormat>(frame->format), frame->sample_rate, 0,
                            nullptr);
        // Handed to its holder before the checks, so that it is freed if swr_init fails.
        converter.reset(made);
        if (made == nullptr || swr_init(made) < 0) return false;
    }
    const int count = frame != nullptr ? frame->nb_samples : 0;
    const int room = swr_get_out_samples(converter.get(), count);
    if (room < 0) return false;
    const std::size_t before = into.size();
    // swr_get_out_samples gives an upper bound. The vector grows by that much and is cut back
    // below to what was really written, or to its old length after an error.
    into.resize(before + static_cast<std::size_t>(room));
    auto *out = reinterpret_cast<std::uint8_t *>(into.data() + before);
    const int made = swr_convert(
        converter.get(), &out, room,
        frame != nullptr ? const_cast<const std::uint8_t **>(frame->extended_data) : nullptr,
        count);
    into.resize(before + static_cast<std::size_t>(std::max(made, 0)));
    return made >= 0;
}

// The file's first ten minutes; empty when there is no sound in it.
std::vector<std::int16_t> read_file(const std::string &path) {
    av_log_set_level(AV_LOG_ERROR);
    AVFormatContext *opened = nullptr;
    if (avformat_open_input(&opened, path.c_str(), nullptr, nullptr) != 0) return {};
    const format_holder format(opened);
    if (avformat_find_stream_info(opened, nullptr) < 0) return {};
    const AVCodec *codec = nullptr;
    const int stream = av_find_best_stream(opened, AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
    if (stream < 0) return {};
    const codec_holder decoder(avcodec_alloc_context3(codec));
    if (avcodec_parameters_to_context(decoder.get(), opened->streams[stream]->codecpar) < 0 ||
        avcodec_open2(decoder.get(), codec, nullptr) != 0)
        return {};

    std::vector<std::int16_t> samples;
    converter_holder converter;
    const frame_holder frame(av_frame_alloc());
    const packet_holder packet(av_packet_alloc());
    // The limit is checked before each packet, so the last one may carry the result a little past
    // it.
    while (samples.size() < longest_file && av_read_frame(opened, packet.get()) == 0) {
        if (packet->stream_index == stream) avcodec_send_packet(decoder.get(), packet.get());
        av_packet_unref(packet.get());
        // A packet may give no frame or several, so the decoder is emptied before the next packet
        // goes in.
        while (avcodec_receive_frame(decoder.get(), frame.get()) == 0)
            if (!convert(converter, frame.get(), samples)) return samples;
    }
    convert(converter, nullptr, samples);
    return samples;
}

struct socket {
    std::optional<std::string> plugged; // tests only
    bool is_ready = false;
    double tone = 0; // hertz
    int cable = -1;  // from this output
    std::vector<std::int16_t> file;
    int loudest = 0;

    // Run by record() with the lock held, the first time and again after plug(). What plug() gave
    // wins over the machine file, where input 0 is called sound.in1.
    void make_ready(int input) {
        const std::string source =
            plugged.value_or(machine::text("sound.in" + std::to_string(input + 1), "none"));
        is_ready = true;
        tone = 0;
        cable = -1;
        file.clear();
        if (source.starts_with("tone ")) {
            // Text that isn't a number gives 0, which is silence; the top is half the sample rate,
            // 16000 hertz.
            tone = std::clamp(std::strtod(source.c_str() + 5, nullptr), 0.0, hertz / 2.0);
            loudest = tone_level;
        } else if (source == "out1" || source == "out2") {
            cable = source.back() - '1';
        } else if (source != "none") {
            const std::string path =
                source.starts_with('/') ? source : machine::home() + "/" + source;
            file = read_file(path);
            if (file.empty())
                std::fprintf(stderr, "karto: %s: no sound in it, its input is silent\n",
                             path.c_str());
        }
        // input_gain() mutes at a loudest of 0 and steers the automatic level by it. A cable's
        // peak isn't known beforehand, so full scale is taken; a file is searched for its own.
        if (tone == 0) loudest = 0;
        if (cable >= 0) loudest = 32767;
        for (const std::int16_t each : file) loudest = std::max(loudest, std::abs(int{each}));
    }

    // The place in the file or wave follows from the clock alone, so recordings of the same moment
    // agree. For tone 440, moment 20 is 20 * 440 / 32000 = 0.275 turns, a sample of about 16182.
    // With no file and a tone of 0 the result is 0.
    double sample(std::int64_t moment) const {
        if (!file.empty()) return file[static_cast<std::size_t>(moment) % file.size()];
        // Whole turns are left out, or the tone would grow rough in a unit that runs for years.
        return tone_level * std::sin(2 * std::numbers::pi *
                                     std::fmod(static_cast<double>(moment) * tone / hertz, 1.0));
    }
};

std::mutex lock;
std::array<socket, channels> sockets;

} // namespace

void record(int input, std::int64_t from, std::span<std::int16_t> samples) {
    std::lock_guard hold(lock);
    socket &own = sockets.at(static_cast<std::size_t>(input));
    if (!own.is_ready) own.make_ready(input);
    const double gain = input_gain(input, own.loudest);
    // Must come before the loop, which scales the samples in place. hear() takes the playback lock
    // while this one is held, so the order is this lock first, then that one.
    if (own.cable >= 0) hear(own.cable, from, samples);
    for (std::int16_t &each : samples) {
        const double heard = own.cable >= 0 ? each : own.sample(from++);
        each = gain == 0 ? std::int16_t{0} : saturated(heard * gain);
    }
}

void plug(int input, const std::string &source) {
    std::lock_guard hold(lock);
    socket &own = sockets.at(static_cast<std::size_t>(input));
    // The source is opened by the next record(), not here.
    own.plugged = source;
    own.is_ready = false;
}

} // namespace soundchip
