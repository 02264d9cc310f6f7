/*
 * Reads mono 16-bit PCM sound from a WAV file, front to back. The constructor opens the file and
 * the destructor closes it; between them find_samples must succeed before read gives anything
 * useful. It walks over the chunks, takes the rate from the format and stops at the first sample.
 * The rate and the number of bytes left are kept in the object, and read counts the latter down to
 * 0.
 */
#include "streams/audio/wavfile.h"

#include "fs/posix/posix.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace audio {

wav_file::wav_file(const char *path) : file_(posix::open(path, posix::RDONLY)) {}

wav_file::~wav_file() {
    if (file_ >= 0) posix::close(file_);
}

bool wav_file::read_bytes(std::span<std::uint8_t> bytes) {
    // A read may bring fewer bytes than asked for, so it goes on until the span is full. The end
    // of the file or an error gives false.
    while (!bytes.empty()) {
        const int count = posix::read(file_, bytes.data(), bytes.size());
        if (count <= 0) return false;
        bytes = bytes.subspan(static_cast<std::size_t>(count));
    }
    return true;
}

// Chunks begin at even places.
bool wav_file::skip(std::uint32_t size) {
    // A chunk of 5 bytes takes 6 in the file. The sum is made in 64 bits, since the largest size,
    // 4294967295, would wrap to 0 in 32.
    const std::int64_t whole = std::int64_t{size} + size % 2;
    return whole == 0 || posix::lseek(file_, whole, 1) >= 0;
}

bool wav_file::read_format(std::uint32_t size) {
    std::array<std::uint8_t, 16> format;
    if (size < format.size() || !read_bytes(format)) {
        log_printf(LOG_DEBUG, "AUDIO: Bad fmt chunksize (%u)\n", size);
        return false;
    }
    constexpr int plain = 1;
    if (bytes::load_le16(&format[0]) != plain) {
        log_printf(LOG_DEBUG, "AUDIO: Error Wav file not PCM\n");
        return false;
    }
    if (bytes::load_le16(&format[2]) != 1) {
        log_printf(LOG_DEBUG, "AUDIO: Error Wav file not Mono\n");
        return false;
    }
    if (bytes::load_le16(&format[14]) != 16) {
        log_printf(LOG_DEBUG, "AUDIO: Error Wav file not 16bit\n");
        return false;
    }
    constexpr std::uint32_t rates[] = {8000, 11025, 16000, 22050, 32000, 44100, 48000};
    const std::uint32_t rate = bytes::load_le32(&format[4]);
    if (std::ranges::find(rates, rate) == std::end(rates)) {
        log_printf(LOG_DEBUG, "AUDIO: Error sample rate not supported\n");
        return false;
    }
    log_printf(LOG_DEBUG, "AUDIO: sample rate %u\n", rate);
    hertz_ = static_cast<int>(rate);
    // A longer format is accepted and its remainder skipped: with 18 bytes, 2 are left. Taking
    // away 16 keeps an odd size odd, so the padding still comes out right.
    return skip(size - static_cast<std::uint32_t>(format.size()));
}

bool wav_file::find_samples() {
    std::array<std::uint8_t, 12> head;
    const auto has_name = [&](std::size_t place, std::string_view name) {
        return std::equal(name.begin(), name.end(), head.begin() + static_cast<int>(place));
    };
    if (!read_bytes(head) || !has_name(0, "RIFF") || !has_name(8, "WAVE")) {
        log_printf(LOG_DEBUG, "AUDIO: Error not a Wav file\n");
        return false;
    }
    // The first 8 bytes of the buffer are used again for the name and size of each chunk.
    while (read_bytes(std::span(head).first(8))) {
        const std::uint32_t size = bytes::load_le32(&head[4]);
        if (has_name(0, "data")) {
            if (hertz_ == 0) log_printf(LOG_DEBUG, "AUDIO: Error Wav file without a format\n");
            left_ = size;
            // The format must come before the samples; without a rate they can't be played. The
            // file now stands at the first sample, where read begins.
            return hertz_ != 0;
        }
        // Others are texts and the like, which many programs write.
        if (has_name(0, "fmt ") ? !read_format(size) : !skip(size)) return false;
    }
    log_printf(LOG_DEBUG, "AUDIO: Error Wav file without sound\n");
    return false;
}

std::size_t wav_file::read(std::span<std::int16_t> samples) {
    // A last odd byte is left out, as it is only half a sample: 7 bytes left give 6, or 3 samples.
    const auto wanted =
        static_cast<std::size_t>(std::min<std::uint64_t>(samples.size_bytes(), left_ & ~1ULL));
    std::size_t count = 0;
    while (count < wanted) {
        const int got =
            posix::read(file_, reinterpret_cast<char *>(samples.data()) + count, wanted - count);
        if (got <= 0) break;
        count += static_cast<std::size_t>(got);
    }
    // A file shorter than its header says counts as finished, so the next call returns 0. The
    // samples that did arrive are still handed over.
    left_ = count < wanted ? 0 : left_ - count;
    return count / sizeof samples[0];
}

} // namespace audio
