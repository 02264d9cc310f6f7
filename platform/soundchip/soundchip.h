// The WM8750, the board's sound chip, with two inputs and two outputs, and what is plugged into it.
//
// Its sound is counted in samples since the clock's beginning. Nothing runs for it: what an input
// heard and what an output plays is worked out when somebody asks. Any thread may call.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace soundchip {

// Plugs it into the board's I2C bus, before it is used.
void attach();

// What the driver has written; the chip itself can't be read.
int register_value(int number);

// ---------------------------------------------------------------- sound, 16 bits a sample

inline constexpr int channels = 2; // of inputs, and of outputs
inline constexpr int hertz = 32000;
inline constexpr int longest_past = 4 * hertz; // that is kept

// The samples that there were so far.
std::int64_t now();

// What the chip took in from a moment on, with its gains.
void record(int input, std::int64_t from, std::span<std::int16_t> samples);

// Sound on its way to an output, where it is mixed with that of others.
class playback {
  public:
    explicit playback(int output);
    ~playback(); // what waits is still played
    playback(const playback &) = delete;
    playback &operator=(const playback &) = delete;

    int waiting() const; // samples
    int room() const;    // for further ones
    // Behind what waits; where nothing does, so many samples from now on. At most what has room.
    void write(std::span<const std::int16_t> samples, int delay);
    void drop_waiting();

  private:
    std::shared_ptr<struct track> track_;
};

// ---------------------------------------------------------------- the machine's side

// What an output plays from a moment on, up to now. The loudest sample is that of the chip's
// greatest volume.
void hear(int output, std::int64_t from, std::span<std::int16_t> samples);

// What an input hears: "tone 440", a sound file, "out1" for a cable from that output, or "none".
// The machine file says it, tests here.
void plug(int input, const std::string &source);

} // namespace soundchip
