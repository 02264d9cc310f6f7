// Inside streams/sound.
#pragma once

#include "runtime/adpcm/adpcm.h"
#include "store/records/records.h"
#include "streams/sound/sound.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace sound {

// ---------------------------------------------------------------- inputs

// One that is open.
class input {
  public:
    virtual ~input() = default;
    // What has come since, without waiting.
    virtual std::size_t read(std::span<std::int16_t> room) = 0;
    // As it is to be coded; it may change. 0: it isn't the channel's any more.
    virtual int type() = 0;
};
// Null when it can't be had now. Tests have inputs of their own.
extern std::unique_ptr<input> (*open_input)(int channel);

// The task that reads them.
void start_inputs();
// Some more, or fewer, are to be read.
void want_channels(mask64 more, mask64 fewer);
bool is_heard(int channel); // by somebody

// ---------------------------------------------------------------- records

struct moment {
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0; // as time_ms has them
};
// `back` milliseconds ago.
moment moment_before(moment now, std::uint32_t back);
std::int64_t wall_ms(const moment &when);

// An image of its own; empty when there is no memory.
img_ref make_record(const aud_header &header, std::span<const std::uint8_t> coded);

struct record_view {
    aud_header header;
    std::span<const std::uint8_t> coded;
};
// Nothing for what is no whole record of sound.
std::optional<record_view> read_record(std::span<const std::uint8_t> bytes);

// Plain samples, not ADPCM.
bool is_plain(std::uint32_t type);
// ADPCM of the same rate.
int adpcm_type_of(std::uint32_t type);
// Nothing when it isn't sound.
std::optional<std::vector<std::int16_t>> decode(std::uint32_t type,
                                                std::span<const std::uint8_t> coded);
// Whose sound is recorded, as the settings say; and as "AUD_IN" has found it within a second.
mask64 recorded_channels();
inline std::atomic<mask64> recorded_now{0};

// Gathers a channel's blocks, which are short, to records of half a second.
class recording {
  public:
    void add(const aud_header &header, std::span<const std::uint8_t> coded, int samples);
    void flush();

  private:
    aud_header header_;
    std::vector<std::uint8_t> coded_;
    int samples_ = 0;
};

// ---------------------------------------------------------------- other machines

inline constexpr int sound_port = 2074; // UDP; the next one is for what is said about it
inline constexpr int blocks_a_second = 20;

// Hands on what comes to the port, for ever. `rest` is called when nothing has come for a while.
void receive_datagrams(
    int port, std::size_t largest,
    void (*take)(const ip_address &from, std::span<const std::uint8_t> datagram),
    void (*rest)() = [] {});
void start_receiver();
// He may talk here also where people have to log in; as often as he is welcome he has to leave.
void invite(const ip_address &address, bool is_welcome);
bool is_session_peer(const ip_address &address);

// ---------------------------------------------------------------- who uses it

void serve_viewers();
void serve_monitors();
void serve_streams();

} // namespace sound
