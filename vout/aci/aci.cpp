#include "vout/aci/aci.h"

#include "platform/soundchip/soundchip.h"
#include "runtime/resampler/resampler.h"
#include "runtime/sync/guarded.h"
#include "vout/audiocodec/audiocodec.h"

#include <algorithm>
#include <array>
#include <climits>
#include <map>
#include <memory>
#include <utility>

namespace {

constexpr int failed = -1;
constexpr int first_rate = 8000;
constexpr int lowest_rate = 4000, highest_rate = 192000;

// A handle: the channel, two bits for an output, and the stream's place.
constexpr int output_bits = 0x300;
constexpr int first_place = 1 << 16;
constexpr int places = 15;

constexpr int channel_of(int handle) {
    return handle & 0xff;
}
constexpr bool is_output(int handle) {
    return (handle & output_bits) != 0;
}

constexpr int scaled(std::int64_t samples, int from_hertz, int to_hertz) {
    return static_cast<int>(samples * to_hertz / from_hertz);
}

// ---------------------------------------------------------------- streams

class input_stream {
  public:
    explicit input_stream(int channel) : channel_(channel) {}

    int read(std::span<std::int16_t> into, int hertz) {
        if (std::exchange(rate_, hertz) != hertz) ready_.clear();
        forget_old();
        while (ready_.size() < into.size()) {
            constexpr int at_least = 64;
            const int missing = static_cast<int>(into.size() - ready_.size());
            const std::int64_t count = std::min<std::int64_t>(
                soundchip::now() - next_, scaled(missing, hertz, soundchip::hertz) + at_least);
            if (count <= 0) break;
            std::vector<std::int16_t> heard(static_cast<std::size_t>(count));
            soundchip::record(channel_, next_, heard);
            next_ += count;
            const auto made = resampler_.convert(heard, soundchip::hertz, hertz);
            ready_.insert(ready_.end(), made.begin(), made.end());
        }
        const auto end = ready_.begin() + std::min(std::ssize(into), std::ssize(ready_));
        const int count = static_cast<int>(end - ready_.begin());
        std::copy(ready_.begin(), end, into.begin());
        ready_.erase(ready_.begin(), end);
        return count;
    }

    int waiting(int hertz) {
        forget_old();
        return static_cast<int>(ready_.size()) +
               scaled(soundchip::now() - next_, soundchip::hertz, hertz);
    }

    void purge() {
        next_ = soundchip::now();
        ready_.clear();
        resampler_.finish();
    }

  private:
    void forget_old() { next_ = std::max(next_, soundchip::now() - soundchip::longest_past); }

    const int channel_;
    std::int64_t next_ = soundchip::now();
    int rate_ = 0;
    std::vector<std::int16_t> ready_; // at this rate
    sound_resampler resampler_;
};

class output_stream {
  public:
    explicit output_stream(int channel) : playback_(channel) {}
    ~output_stream() { finish(); }
    output_stream(const output_stream &) = delete;
    output_stream &operator=(const output_stream &) = delete;

    int write(std::span<const std::int16_t> samples, int hertz) {
        const bool is_other = std::exchange(rate_, hertz) != hertz || playback_.waiting() == 0;
        if (samples.empty() || is_other) finish();
        if (samples.empty()) return 0;
        // The resampler may give a few more than it takes.
        constexpr int spare = 256;
        const int room = scaled(std::max(playback_.room() - spare, 0), soundchip::hertz, hertz);
        const std::size_t taken = std::min(samples.size(), static_cast<std::size_t>(room));
        const std::size_t surplus = std::min(taken, static_cast<std::size_t>(too_many(hertz)));
        playback_.write(
            resampler_.convert(samples.subspan(surplus, taken - surplus), hertz, soundchip::hertz),
            delay(hertz));
        return static_cast<int>(taken);
    }

    int waiting(int hertz) const { return scaled(playback_.waiting(), soundchip::hertz, hertz); }
    void purge() {
        playback_.drop_waiting();
        finish();
    }

    int level = 0;
    int damping = 40;

  private:
    // The resampler's rest belongs right behind what it gave before, or nowhere.
    void finish() {
        const auto last = resampler_.finish();
        if (playback_.waiting() > 0) playback_.write(last, 0);
    }

    // Sound from a network comes some hundredths of a second too early or too late.
    int delay(int hertz) const {
        constexpr int otherwise = soundchip::hertz / 10;
        return level > 0 ? scaled(level, hertz, soundchip::hertz) : otherwise;
    }

    // Sound may come in bursts: only what always waits is too much.
    int too_many(int hertz) {
        if (level <= 0) return 0;
        fewest_ = std::min(fewest_, waiting(hertz));
        if (++writes_ < damping) return 0;
        writes_ = 0;
        const int always = std::exchange(fewest_, INT_MAX);
        return always > 2 * level ? always - level : 0;
    }

    soundchip::playback playback_;
    int rate_ = 0; // of what came last
    sound_resampler resampler_;
    int writes_ = 0;
    int fewest_ = INT_MAX; // samples that waited at any of them
};

struct stream {
    int own_rate = 0;
    std::unique_ptr<input_stream> input; // one of both
    std::unique_ptr<output_stream> output;
};

struct interface_state {
    std::map<int, stream> streams;
    std::array<std::array<int, soundchip::channels>, 2> rates{
        {{first_rate, first_rate}, {first_rate, first_rate}}};

    stream *find(int handle) {
        const auto found = streams.find(handle);
        return found != streams.end() ? &found->second : nullptr;
    }
    int &channel_rate(int handle) {
        return rates.at(is_output(handle) ? 1 : 0).at(static_cast<std::size_t>(channel_of(handle)));
    }
    int rate(int handle, const stream &own) {
        return own.own_rate != 0 ? own.own_rate : channel_rate(handle);
    }
};
os_guarded<interface_state> the_interface{"aci"};

// ---------------------------------------------------------------- the chip's settings

int set_level(int handle, int value) {
    const int channel = channel_of(handle);
    if (!is_output(handle)) return wm8750_set_in_gain(channel, std::clamp(value, 0, 15) << 12);
    constexpr int loudest = 64;
    return wm8750_set_out_volume(channel, value >= loudest ? 0xffff : std::max(value, 0) << 10);
}

int set_input(int channel, int request, int value) {
    switch (request) {
    case ACI_BOOST: return wm8750_set_in_mode(channel, value);
    case ACI_SOURCE: return wm8750_ctrl_in_262(channel, value);
    case ACI_HIGH_PASS: return wm8750_ctrl_in_263(channel, value);
    case ACI_BIAS: return wm8750_ctrl_in_264(channel, value);
    case ACI_AUTOMATIC_LEVEL: return wm8750_ctrl_in_265(channel, value);
    case ACI_ADC_MODE: return wm8750_ctrl_266(channel, value);
    default: return failed;
    }
}

} // namespace

int aci_open_stream(int channel, aci_direction direction) {
    if (channel < 0 || channel >= soundchip::channels) return failed;
    const int kind = channel | (direction == ACI_OUTPUT ? output_bits : 0);
    const auto own = the_interface.lock();
    for (int place = 1; place <= places; ++place) {
        const int handle = kind | place * first_place;
        if (own->find(handle) != nullptr) continue;
        stream &made = own->streams[handle];
        if (direction == ACI_OUTPUT)
            made.output = std::make_unique<output_stream>(channel);
        else
            made.input = std::make_unique<input_stream>(channel);
        return handle;
    }
    return failed;
}

int aci_close_stream(int handle) {
    return the_interface.lock()->streams.erase(handle) == 1 ? 0 : failed;
}

int aci_read_stream(int handle, std::int16_t *samples, int count) {
    const auto own = the_interface.lock();
    stream *const found = own->find(handle);
    if (found == nullptr || !found->input || count < 0) return failed;
    return found->input->read({samples, static_cast<std::size_t>(count)},
                              own->rate(handle, *found));
}

int aci_write_stream(int handle, const std::int16_t *samples, int count) {
    const auto own = the_interface.lock();
    stream *const found = own->find(handle);
    if (found == nullptr || !found->output || count < 0) return failed;
    return found->output->write({samples, static_cast<std::size_t>(count)},
                                own->rate(handle, *found));
}

int aci_stream_control(int handle, int request, int value) {
    {
        const auto own = the_interface.lock();
        stream *const found = own->find(handle);
        if (found == nullptr) return failed;
        const int hertz = own->rate(handle, *found);
        switch (request) {
        case ACI_PURGE: found->input ? found->input->purge() : found->output->purge(); return 0;
        case ACI_COUNT:
            return found->input ? found->input->waiting(hertz) : found->output->waiting(hertz);
        case ACI_OUT_LEVEL:
            if (!found->output) return failed;
            found->output->level = std::clamp(value, 0, hertz);
            return 0;
        case ACI_OUT_DAMPING:
            if (!found->output) return failed;
            found->output->damping = value > 0 ? value : 40;
            return 0;
        default: break;
        }
    }
    if (request == ACI_LEVEL) return set_level(handle, value);
    return is_output(handle) ? failed : set_input(channel_of(handle), request, value);
}

int aci_control(int handle, int request, int hertz) {
    const auto own = the_interface.lock();
    stream *const found = own->find(handle);
    if (found == nullptr) return failed;
    if (request == ACI_GET_RATE) return own->rate(handle, *found);
    const bool is_own = request == ACI_SET_OWN_RATE;
    if (!is_own && request != ACI_SET_RATE) return failed;
    if ((hertz < lowest_rate || hertz > highest_rate) && !(is_own && hertz == 0)) return failed;
    (is_own ? found->own_rate : own->channel_rate(handle)) = hertz;
    return 0;
}
