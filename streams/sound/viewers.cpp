// Sound for people who watch, live and recorded: in the stream of their pictures, or by itself to
// their machine.
#include "cameras/vidfncs/vidfncs.h"
#include "delivery/live/live.h"
#include "delivery/replay/replay.h"
#include "delivery/replay/sound.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "streams/audio/audio.h"
#include "streams/sound/internal.h"
#include "streams/sound/sessions.h"

#include <algorithm>
#include <array>
#include <bit>
#include <map>

namespace sound {

namespace {

// Viewers know ADPCM only, also where the unit records plain samples.
class viewers_coder {
  public:
    int send(picture_stream &stream, std::span<const std::uint8_t> bytes) {
        const auto record = read_record(bytes);
        if (!record) return STREAM_LEFT_OUT;
        aud_header header = record->header;
        header.first_length = 0;
        if (!is_plain(header.type)) return picture_stream_send_audio(stream, header, record->coded);
        const auto samples = decode(header.type, record->coded);
        if (!samples || samples->empty()) return STREAM_LEFT_OUT;
        std::vector<std::uint8_t> coded(adpcm_block_size(samples->size()));
        adpcm_encode_block(*samples, coded.data(), states_[header.channel]);
        header.type = static_cast<std::uint32_t>(adpcm_type_of(header.type));
        header.length = static_cast<std::uint32_t>(coded.size());
        return picture_stream_send_audio(stream, header, coded);
    }

  private:
    std::map<std::uint32_t, adpcm_state> states_; // by channel
};

// What somebody may hear now: he may lose his right while he listens.
class allowance {
  public:
    allowance(mask64 wanted, const realm_visit &visit, camera_kind kind)
        : wanted_(wanted), visit_(visit), kind_(kind), now_(sound_allowed(wanted, visit, kind)) {}

    mask64 now() {
        if (timer_ticks_since(last_look_) < 1000) return now_;
        last_look_ = timer_get_ticks();
        return now_ = sound_allowed(wanted_, visit_, kind_);
    }

  private:
    const mask64 wanted_;
    const realm_visit visit_;
    const camera_kind kind_;
    mask64 now_;
    std::uint32_t last_look_ = timer_get_ticks();
};

// Cameras of the network bring no sound. Whoever wants to hear one gets the first input that no
// camera has.
mask64 heard_with(mask64 channel) {
    const int number = std::countr_zero(channel);
    if (!std::has_single_bit(channel) || number >= first_other_channel) return channel;
    const int mode = vidfncs_camera_mode(number + 1);
    const bool is_silent =
        (mode == CAMERA_IP || mode == CAMERA_STREAM) && !sound_has_channel(number);
    return is_silent ? mask64{1} << first_other_channel : channel;
}

// ---------------------------------------------------------------- live

class live_sound : public live_companion {
  public:
    explicit live_sound(const live_audio &wanted)
        : allowance_(wanted.channels, wanted.visit, camera_kind::live), listener_(allowance_.now()),
          peer_(wanted.peer) {
        invite(peer_, true); // who hears may answer
    }
    ~live_sound() override { invite(peer_, false); }

    int pause_ms() const override { return 50; }
    int send(picture_stream &stream) override {
        listener_.set_channels(allowance_.now());
        // What comes first tells what the answer is: a picture.
        const bool has_begun = picture_stream_bytes(stream) > 0;
        while (const img_ref record = listener_.read(0))
            if (has_begun && coder_.send(stream, record->generic) == STREAM_GONE)
                return STREAM_GONE;
        return STREAM_SENT;
    }

  private:
    allowance allowance_;
    sound_listener listener_;
    viewers_coder coder_;
    const ip_address peer_;
};

// A session sends by itself.
class live_session : public live_companion {
  public:
    live_session(int channel, const live_audio &wanted)
        : handle_(sound_session_open(
              {.peer = wanted.peer, .channel = channel, .listener = wanted.visit})) {}
    ~live_session() override { sound_session_close(handle_); }
    int send(picture_stream &) override { return STREAM_SENT; }

  private:
    const int handle_;
};

// For who may hear nothing: he gets his pictures all the same.
class silence : public live_companion {
  public:
    int send(picture_stream &) override { return STREAM_SENT; }
};

std::unique_ptr<live_companion> begin_live(const live_audio &asked) {
    live_audio wanted = asked;
    wanted.channels = heard_with(asked.channels);
    const mask64 allowed = sound_allowed(wanted.channels, wanted.visit, camera_kind::live);
    if (allowed == 0) return std::make_unique<silence>();
    if (wanted.is_inline) return std::make_unique<live_sound>(wanted);
    return std::make_unique<live_session>(std::countr_zero(allowed), wanted);
}

// ---------------------------------------------------------------- recorded

class replayed_sound : public replay_sound {
  public:
    replayed_sound(mask64 channels, const replay_audio &wanted)
        : allowance_(channels, wanted.visit, camera_kind::replay) {}

    int send(picture_stream &stream, std::uint32_t seconds, std::uint32_t milliseconds) override {
        const mask64 allowed = allowance_.now();
        for (int i = 0; i <= network_channel; ++i) {
            if (!mask64_test_bit(allowed, static_cast<unsigned>(i))) continue;
            recorded_sound &own = channels_.try_emplace(i, i).first->second;
            for (auto record = own.next(seconds, milliseconds); !record.empty();
                 record = own.next(seconds, milliseconds))
                if (coder_.send(stream, record) == STREAM_GONE) return STREAM_GONE;
        }
        return STREAM_SENT;
    }

  private:
    allowance allowance_;
    std::map<int, recorded_sound> channels_;
    viewers_coder coder_;
};

// Here the session paces what it is given.
class replayed_session : public replay_sound {
  public:
    replayed_session(int channel, const replay_audio &wanted)
        : allowance_(mask64{1} << channel, wanted.visit, camera_kind::replay), recorded_(channel),
          handle_(sound_session_open({.peer = wanted.peer, .channel = channel, .is_fed = true})) {}
    ~replayed_session() override { sound_session_close(handle_); }

    int send(picture_stream &, std::uint32_t seconds, std::uint32_t milliseconds) override {
        if (allowance_.now() == 0) return STREAM_SENT;
        for (auto record = recorded_.next(seconds, milliseconds); !record.empty();
             record = recorded_.next(seconds, milliseconds))
            sound_session_feed(handle_, record);
        return STREAM_SENT;
    }

  private:
    allowance allowance_;
    recorded_sound recorded_;
    const int handle_;
};

// The first number is the sound of the cameras that are replayed, the second one that of the
// second other input or, without it, what came over the network.
mask64 channels_of(const replay_audio &wanted) {
    if (wanted.channel == 0) return wanted.channels;
    if (wanted.channel == 1) return heard_with(wanted.cameras & -wanted.cameras);
    const int second = first_other_channel + 1;
    return mask64{1} << (sound_has_channel(second) ? second : network_channel);
}

std::unique_ptr<replay_sound> begin_replay(const replay_audio &wanted) {
    const mask64 channels = channels_of(wanted);
    if (wanted.is_inline) return std::make_unique<replayed_sound>(channels, wanted);
    return std::make_unique<replayed_session>(std::countr_zero(channels), wanted);
}

} // namespace

void serve_viewers() {
    live_calls.audio = begin_live;
    replay_calls.audio = begin_replay;
}

} // namespace sound
