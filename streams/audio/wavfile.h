// A WAV file with speech or a tone: one channel of plain 16-bit samples.
#pragma once

#include <cstdint>
#include <span>

namespace audio {

class wav_file {
  public:
    explicit wav_file(const char *path);
    ~wav_file();
    wav_file(const wav_file &) = delete;
    wav_file &operator=(const wav_file &) = delete;

    bool is_open() const { return file_ >= 0; }
    // Goes to the first sample. False, with a log line that says why, when it can't be played.
    bool find_samples();
    int hertz() const { return hertz_; }
    // The next ones; their count, 0 at the end.
    std::size_t read(std::span<std::int16_t> samples);

  private:
    bool read_bytes(std::span<std::uint8_t> bytes);
    bool read_format(std::uint32_t size);
    bool skip(std::uint32_t size);

    int file_;
    int hertz_ = 0;
    std::uint64_t left_ = 0; // bytes of sound, as the file says
};

} // namespace audio
