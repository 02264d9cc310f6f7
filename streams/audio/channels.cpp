// Which channel is whose.
#include "streams/audio/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "cameras/vidfncs/vidfncs.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>

namespace audio {

// Bit 0 of the mask is channel 0, so 0b101 has channels 0 and 2. The range is checked before the
// shift, because shifting by a negative number or by 64 and more is undefined in C++.
bool is_there(std::uint64_t channels, int channel) {
    return channel >= 0 && channel < most_audio_channels && (channels >> channel & 1) != 0;
}

} // namespace audio

using namespace audio;

namespace {

// Network inputs are numbered in two ranges: 0 to 31 mean cameras 1 to 32, and from 32 on the
// inputs that belong to no camera are counted.
constexpr int first_without_camera = 32;

// Every input is wired beside the camera of its number. Another unit's camera there has sound of
// its own, and leaves the input to the site.
int input_of_camera(int camera) {
    // Cameras count from 1 and channels from 0, so camera 3 has channel 2. The range is checked
    // first, before the camera's mode is asked for.
    const bool has_input = camera >= 1 && camera <= hw_config.camera_inputs &&
                           camera <= sys_camera_count() &&
                           is_there(hw_config.audio_inputs, camera - 1) &&
                           vidfncs_camera_mode(camera) != CAMERA_REMOTE;
    return has_input ? camera - 1 : -1;
}

// The `number`-th channel, from 0, that may be used so. `counts` leaves some out.
template <typename Counts>
int find_channel(aci_direction direction, int number, usage wanted, Counts &&counts) {
    const std::uint64_t channels =
        direction == ACI_INPUT ? hw_config.audio_inputs : hw_config.audio_outputs;
    // The place counts the channels that exist, not their numbers: with a mask of 0b1011, channel
    // 3 has place 2. The usage settings are indexed by this place.
    for (int channel = 0, place = 0; channel < most_audio_channels; ++channel) {
        if (!is_there(channels, channel)) continue;
        // The place moves on for channels that are then left out, too; otherwise the channels
        // after them would be judged by the wrong setting.
        if (usage_of(direction, place++) != wanted || !counts(channel)) continue;
        if (number-- == 0) return channel;
    }
    return -1;
}

constexpr auto all = [](int) { return true; };

struct rate_of_type {
    int type;
    int hertz;
};
constexpr rate_of_type rates[] = {
    {5, 8000},   {16, 11025},  {6, 16000},   {17, 22050},  {96, 32000},  {97, 44100}, {98, 48000},
    {100, 8000}, {101, 11025}, {102, 16000}, {103, 22050}, {104, 32000}, {11, 44100}, {105, 48000},
};

} // namespace

int audio_required() {
    return hw_config.audio_inputs != 0 || hw_config.audio_outputs != 0 ? 1 : 0;
}

// A direction other than 0 asks for this unit's own channels, and 0 for those of the network. Kind
// 1 is an input. The result is a physical channel or -1.
int audio_channel_map(int direction, int number, int kind) {
    if (number < 0 || number >= most_audio_channels) return -1;
    if (direction != 0) {
        if (kind != 0 && kind != 1) return -1;
        return find_channel(kind == 1 ? ACI_INPUT : ACI_OUTPUT, number, usage::local, all);
    }
    if (kind != 1) return find_channel(ACI_OUTPUT, number, usage::network, all);
    if (number < first_without_camera) return input_of_camera(number + 1);
    // Input 35 of the network is the fourth network input that no camera claims, since 35 - 32 = 3
    // and the count starts at 0.
    return find_channel(ACI_INPUT, number - first_without_camera, usage::network,
                        [](int input) { return input_of_camera(input + 1) != input; });
}

int audio_rate_of(int payload_type) {
    const auto found = std::ranges::find(rates, payload_type, &rate_of_type::type);
    return found != std::end(rates) ? found->hertz : 8000;
}

// In the table the plain 16-bit types are 100 to 105 and 11; what remains is ADPCM. An unknown
// type is not, though audio_rate_of still gives it 8000 hertz.
bool audio_is_adpcm(int payload_type) {
    const auto found = std::ranges::find(rates, payload_type, &rate_of_type::type);
    return found != std::end(rates) && payload_type < 100 && payload_type != 11;
}

int audio_output_set_rate(int direction, int number, int payload_type) {
    const int channel = audio_channel_map(direction, number, 0);
    if (channel < 0) return -1;
    const int hertz = audio_rate_of(payload_type);
    static os_guarded<std::array<int, most_audio_channels>> last{"aud_rates"};
    // The lock is held until the return, so two callers can't set a rate and note it in different
    // orders.
    const auto known = last.lock();
    int &before = known->at(static_cast<std::size_t>(channel));
    if (before == hertz) return channel;
    const int stream = aci_open_stream(channel, ACI_OUTPUT);
    // A rate that couldn't be set isn't noted, so the next call tries again. The channel is
    // returned even then.
    if (stream < 0 || aci_control(stream, ACI_SET_RATE, hertz) != 0)
        log_printf(LOG_DEBUG, "AUDIO: failed to open audio output channel %d\n", channel);
    else
        before = hertz;
    if (stream >= 0) aci_close_stream(stream);
    return channel;
}
