// The inputs: one task reads all of them that somebody wants, and codes each once.
#include "analytics/focus/focus.h"
#include "capture/requests/imgrequest.h"
#include "fs/posix/posix.h"
#include "runtime/bytes/bytes.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/record/record.h"
#include "streams/audio/audio.h"
#include "streams/localstreams/localstreams.h"
#include "streams/sound/internal.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace sound {

namespace {

constexpr int round_ticks = 4;

// ---------------------------------------------------------------- devices

class device : public input {
  public:
    device(int file, int channel, int number) : file_(file), channel_(channel), number_(number) {
        posix::ioctl(file_, AUDIO_PURGE, nullptr); // what waits there is old
    }
    ~device() override { posix::close(file_); }

    std::size_t read(std::span<std::int16_t> room) override {
        const int count = posix::read(file_, room.data(), room.size_bytes());
        return count > 0 ? static_cast<std::size_t>(count) / sizeof room[0] : 0;
    }
    int type() override {
        // A camera may become another unit's, which has sound of its own.
        if (channel_ != network_channel)
            return audio_channel_map(0, channel_, 1) == number_ ? audio_record_type() : 0;
        int rate = 0;
        posix::ioctl(file_, AUDIO_GET_RATE, &rate);
        constexpr std::array types = {5, 16, 6, 17, 96, 97, 98};
        const auto found = std::ranges::find(types, rate, audio_rate_of);
        return found != types.end() ? *found : types[0];
    }

  private:
    const int file_;
    const int channel_;
    const int number_;
};

std::unique_ptr<input> open_device(int channel) {
    const int number = channel == network_channel ? 0 : audio_channel_map(0, channel, 1);
    if (number < 0) return nullptr;
    const std::string path =
        str_printf(channel == network_channel ? "/tool/rem_aud/in%d" : "/tool/aud/in%d", number);
    const int file = posix::open(path.c_str(), posix::RDONLY);
    if (file >= 0) return std::make_unique<device>(file, channel, number);
    log_printf(LOG_DEBUG, "AUDIO: failed open %s\n", path.c_str());
    return nullptr;
}

// ---------------------------------------------------------------- who wants them

std::array<std::atomic<int>, network_channel + 1> listeners;

struct bell {
    bell() { OS_EVENT_FLAG_CREATE(&events, "AUD_IN"); }
    os_event_flags events;
};
os_event_flags &events() {
    static bell own;
    return own.events;
}

// A camera that is switched off isn't heard either.
bool is_on(int channel) {
    return channel >= first_other_channel ||
           mask64_test_bit(sys_nonlive_cam_mask(), static_cast<unsigned>(channel));
}

// ---------------------------------------------------------------- a channel

class reader {
  public:
    explicit reader(int channel) : channel_(channel) {}

    // `is_streamed`: other units get it with the camera's pictures.
    void serve(bool is_recorded, bool is_streamed) {
        if (input_ == nullptr && !open()) return;
        const int type = input_->type();
        if (type == 0) return rest();
        if (std::exchange(type_, type) != type) begin_anew();
        if (std::exchange(is_recorded_, is_recorded) && !is_recorded) recording_.flush();
        is_streamed_ = is_streamed;
        take();
        const std::size_t length = block_length();
        std::size_t at = 0;
        for (; samples_.size() - at >= length; at += length)
            pass_on(std::span(samples_).subspan(at, length));
        samples_.erase(samples_.begin(), samples_.begin() + static_cast<std::ptrdiff_t>(at));
    }
    void rest() {
        if (input_ == nullptr) return;
        recording_.flush();
        input_.reset();
        begin_anew();
    }

  private:
    // Of an even number: so the codes of several blocks can stand behind each other.
    std::size_t block_length() const {
        return static_cast<std::size_t>(audio_rate_of(type_) / (2 * blocks_a_second) * 2);
    }
    double milliseconds_of(std::size_t samples) const {
        return static_cast<double>(samples) * 1000 / audio_rate_of(type_);
    }

    bool open() {
        constexpr std::uint32_t pause_ms = 1000;
        if (has_failed_ && timer_ticks_since(last_try_) < pause_ms) return false;
        last_try_ = timer_get_ticks();
        input_ = open_input(channel_);
        has_failed_ = input_ == nullptr;
        return !has_failed_;
    }

    void begin_anew() {
        recording_.flush();
        samples_.clear();
        state_ = {};
        has_begun_ = false;
    }

    void take() {
        constexpr std::size_t most = 48000; // of a round that came late
        constexpr int silent_rounds = 5;    // then somebody has stopped talking
        std::array<std::int16_t, 4096> room;
        std::size_t count = room.size(), came = 0;
        while (count == room.size() && came < most) {
            count = input_->read(room);
            if (cfm_assoc_tone_req(channel_ + 1))
                tone_data_generator(channel_ + 1, std::span(room).first(count),
                                    audio_rate_of(type_));
            samples_.insert(samples_.end(), room.begin(),
                            room.begin() + static_cast<std::ptrdiff_t>(count));
            came += count;
        }
        silent_rounds_ = came > 0 ? 0 : silent_rounds_ + 1;
        if (silent_rounds_ == silent_rounds) begin_anew();
        if (came > 0) follow_clock();
    }

    // Samples come in lumps, yet follow each other without a gap: their own pace counts, and the
    // clock only corrects it.
    void follow_clock() {
        constexpr double longest_lump = 150;
        constexpr double correction = 1.0 / 64;
        time_ms(&now_.seconds, &now_.milliseconds);
        const double measured =
            static_cast<double>(wall_ms(now_)) - milliseconds_of(samples_.size());
        const double off = measured - begin_;
        if (!has_begun_ || std::abs(off) > longest_lump)
            begin_ = measured;
        else
            begin_ += off * correction;
        has_begun_ = true;
    }

    void pass_on(std::span<const std::int16_t> samples) {
        std::vector<std::uint8_t> coded(samples.size_bytes());
        if (audio_is_adpcm(type_)) {
            coded.resize(adpcm_block_size(samples.size()));
            adpcm_encode_block(samples, coded.data(), state_);
        } else {
            for (std::size_t i = 0; i < samples.size(); ++i)
                bytes::store_le16(&coded[2 * i], static_cast<std::uint16_t>(samples[i]));
        }
        const double back = std::max(static_cast<double>(wall_ms(now_)) - begin_, 0.0);
        const moment begin = moment_before(now_, static_cast<std::uint32_t>(back));
        begin_ += milliseconds_of(samples.size());
        const aud_header header{.type = static_cast<std::uint32_t>(type_),
                                .channel = static_cast<std::uint32_t>(channel_ + 1),
                                .length = static_cast<std::uint32_t>(coded.size()),
                                .seconds = begin.seconds,
                                .milliseconds = begin.milliseconds};
        if (is_recorded_) recording_.add(header, coded, static_cast<int>(samples.size()));
        if (is_streamed_) local_streams_post_sound(channel_ + 1, header, coded);
        if (!is_heard(channel_)) return;
        if (const img_ref record = make_record(header, coded))
            imgrequest_distribute_img_struct(-1, -1, channel_, record.get());
    }

    const int channel_;
    std::unique_ptr<input> input_;
    bool has_failed_ = false;
    std::uint32_t last_try_ = 0;
    int type_ = 0;
    adpcm_state state_;
    std::vector<std::int16_t> samples_; // that aren't a block yet
    int silent_rounds_ = 0;
    bool has_begun_ = false;
    double begin_ = 0; // of those samples, in milliseconds of the wall's clock
    moment now_;       // when the last ones came
    bool is_recorded_ = false;
    bool is_streamed_ = false;
    recording recording_;
};

void read_inputs(std::intptr_t, void *) {
    std::array<std::unique_ptr<reader>, network_channel + 1> readers;
    for (int i = 0; i <= network_channel; ++i)
        readers[static_cast<std::size_t>(i)] = std::make_unique<reader>(i);
    std::uint32_t last_look = 0;
    mask64 streamed = 0;
    for (;;) {
        if (last_look == 0 || timer_ticks_since(last_look) >= 1000) {
            last_look = timer_get_ticks();
            recorded_now = recorded_channels();
            streamed = local_streams_cameras();
        }
        bool is_idle = true;
        for (int i = 0; i <= network_channel; ++i) {
            reader &own = *readers[static_cast<std::size_t>(i)];
            const bool is_recorded = mask64_test_bit(recorded_now, static_cast<unsigned>(i));
            const bool is_streamed = mask64_test_bit(streamed, static_cast<unsigned>(i));
            if ((is_recorded || is_streamed || is_heard(i)) && is_on(i)) {
                own.serve(is_recorded, is_streamed);
                is_idle = false;
            } else {
                own.rest();
            }
        }
        std::uint32_t occurred = 0;
        OS_EVENT_FLAG_TIMEDWAIT(&events(), 1, OS_EVENT_ANY | OS_EVENT_CONSUME, &occurred,
                                is_idle ? os_ticks_per_second() : round_ticks);
    }
}

} // namespace

std::unique_ptr<input> (*open_input)(int channel) = open_device;

bool is_heard(int channel) {
    return listeners[static_cast<std::size_t>(channel)] > 0;
}

void start_inputs() {
    create_task("AUD_IN", read_inputs, 0, nullptr, 16384, 8);
}

void want_channels(mask64 more, mask64 fewer) {
    for (unsigned i = 0; i < listeners.size(); ++i) {
        if (mask64_test_bit(more, i)) ++listeners[i];
        if (mask64_test_bit(fewer, i)) --listeners[i];
    }
    if (more != 0) os_event_flag_set(&events(), 1, OS_EVENT_OR);
}

} // namespace sound
