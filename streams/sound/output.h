// Inside streams/sound: an output of this unit while somebody plays something on it.
#pragma once

#include <cstdint>
#include <span>

namespace sound {

// Whoever sends rubbish mustn't fill the log with it.
class once_a_second {
  public:
    bool is_due();

  private:
    bool has_been_ = false;
    std::uint32_t last_ = 0;
};

class output {
  public:
    output() = default;
    ~output() { close(); }
    output(const output &) = delete;
    output &operator=(const output &) = delete;

    bool open(int channel); // below 0 there is none
    void close();
    bool is_open() const { return file_ >= 0; }
    int channel() const { return is_open() ? channel_ : -1; }

    // What has no room at once waits up to `patience_ms`; the rest is lost.
    void play(int rate, std::span<const std::int16_t> samples, int patience_ms = 0);
    int waiting_ms() const; // until the last sample is heard

  private:
    int file_ = -1;
    int channel_ = -1;
    int rate_ = 0;
    once_a_second told_;
};

} // namespace sound
