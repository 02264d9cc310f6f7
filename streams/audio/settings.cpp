// The settings of sound. They hold for all channels; the servant brings them to the sound chip,
// since whoever sets one must not wait for it.
#include "streams/audio/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "sysvars/core/core.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <span>

namespace audio {

namespace {

constexpr int word = sizeof(std::int32_t);

// ---------------------------------------------------------------- values

sv_int volume{64};
sv_int gain{5};
sv_int automatic_gain{0};
sv_int wanted_rate{8000};
sv_int plain_samples{0};
sv_word microphone_bias{0};
sv_word microphone_boost{0};
// The index is the place among the inputs that exist, as find_channel counts them, not the
// channel's number.
std::array<sv_int, most_audio_channels> input_usages;
std::array<sv_int, most_audio_channels> output_usages;
std::array<sv_word, 2> recorded;
sv_word records_network{0};
sv_word radio{0};
sv_word style_volume{64};

// Up to which setting a rate is used, and how its samples are coded.
struct record_rate {
    // The bound itself belongs to the next entry.
    int below;
    int hertz;
    int adpcm_type;
    int plain_type;
};
// The first entry whose bound lies above the setting is used: 8000 gives 8000 hertz, 15999 gives
// 11025 and 16000 gives 16000. The entries must therefore stay in rising order.
constexpr record_rate record_rates[] = {
    {11000, 8000, 5, 100},       {16000, 11025, 16, 101}, {22050, 16000, 6, 102},
    {32000, 22050, 17, 103},     {44100, 32000, 96, 104}, {48000, 44100, 97, 11},
    {INT32_MAX, 48000, 98, 105},
};
const record_rate &present_rate() {
    const int wanted = wanted_rate;
    const auto found = std::ranges::find_if(
        record_rates, [=](const record_rate &each) { return wanted < each.below; });
    // Only a setting of INT32_MAX lies below no bound; it gets the last entry like other high
    // values.
    return found != std::end(record_rates) ? *found : std::end(record_rates)[-1];
}

// ---------------------------------------------------------------- to the chip

std::atomic<bool> is_asked{false};

// Runs on the servant and brings all settings over together, whichever of them changed. It reads
// them when it runs, so several changes need only one run.
void apply() {
    // Cleared before the settings are read. A change made during this run then asks for another
    // one; if it were cleared at the end, that change might not reach the chip.
    is_asked = false;
    tell_channels(ACI_OUTPUT, ACI_LEVEL, play_volume());
    // The variable keeps what was written, and only the chip's value is limited: 20 is passed on
    // as 15.
    tell_channels(ACI_INPUT, ACI_LEVEL, std::clamp<int>(gain, 0, 15));
    tell_channels(ACI_INPUT, ACI_AUTOMATIC_LEVEL, automatic_gain);
    // Boards without these controls don't get the requests, and register_all doesn't offer them
    // the variables either.
    if (hw_config.microphone_controls) {
        tell_channels(ACI_INPUT, ACI_BIAS, microphone_bias != 0 ? 1 : 0);
        tell_channels(ACI_INPUT, ACI_BOOST,
                      static_cast<int>(std::min(microphone_boost.load(), 3U)));
    }
    // Read once, so that all inputs get the same rate even if the setting changes meanwhile.
    const int hertz = present_rate().hertz;
    for (int channel = 0; channel < most_audio_channels; ++channel) {
        if (!is_there(hw_config.audio_inputs, channel)) continue;
        const int stream = aci_open_stream(channel, ACI_INPUT);
        // An input that fails is logged and the others still get their rate. The stream is closed
        // below only if it was opened.
        if (stream < 0 || aci_control(stream, ACI_SET_RATE, hertz) != 0)
            log_printf(LOG_DEBUG, "AUDIO: failed to open audio input channel %d\n", channel);
        if (stream >= 0) aci_close_stream(stream);
    }
}

void on_change(const sv_change &) {
    apply_soon();
}

void on_record_rate(const sv_change &) {
    // Shared by the rate and the plain-sample setting, since the payload type follows from both.
    log_printf(LOG_DEBUG, "AUDIO: selected record mode %d\n", audio_record_type());
    apply_soon();
}

// ---------------------------------------------------------------- what others read

std::uint32_t count_inputs() {
    return static_cast<std::uint32_t>(std::popcount(hw_config.audio_inputs));
}
std::uint32_t count_outputs() {
    return static_cast<std::uint32_t>(std::popcount(hw_config.audio_outputs));
}
// Usages are stored by place without gaps, so the first count_inputs entries are those that count.
// With a mask of 0b1010 these are entries 0 and 1.
std::uint32_t count_network_inputs() {
    return static_cast<std::uint32_t>(std::count(input_usages.begin(),
                                                 input_usages.begin() + count_inputs(),
                                                 static_cast<int>(usage::network)));
}
// Bit 0: cameras and inputs belong together by their numbers.
std::uint32_t features() {
    return 1;
}
void give_inputs_of_cameras(std::uint32_t *words, int size) {
    // The size is given in bytes; 128 of them are 32 cameras.
    const std::span inputs(words, static_cast<std::size_t>(size) / sizeof *words);
    // Index 4 is camera 5, whose input is channel 4. A camera without one gives -1, which reads as
    // 4294967295 in an unsigned word. The table's 32 entries stay within the numbers that
    // audio_channel_map keeps for cameras.
    for (std::size_t camera = 0; camera < inputs.size(); ++camera)
        inputs[camera] =
            static_cast<std::uint32_t>(audio_channel_map(0, static_cast<int>(camera), 1));
}

void on_radio(const sv_change &change) {
    // The variable is one higher than the message: 1 plays message 0, and 0 plays nothing.
    if (change.number > 0) play_soon(static_cast<int>(change.number) - 1);
}

void register_all() {
    constexpr int each_whole = SV_INDEXED_WHOLE;
    constexpr int shown = SV_F_UINT | SV_NO_STORE | SV_READ_ONLY;
    // Static, so that the pointers outlive this call. The texts themselves lie in safe_config.
    static std::array<char *, most_audio_titles> titles;
    for (std::size_t i = 0; i < titles.size(); ++i) titles[i] = safe_config.audio_titles[i];
    // Settings with on_change or on_record_rate must be carried to the chip. The usages, the
    // volume of panel messages and the like have no handler, because they are read at the moment
    // they are used.
    const sv_definition table[] = {
        {"aud_chans", shown, sv_function(count_inputs), word, 1, nullptr,
         "How many sound inputs there are"},
        {"aud_out_chans", shown, sv_function(count_outputs), word, 1, nullptr,
         "How many sound outputs there are"},
        {"aud_server_inputs", shown, sv_function(count_network_inputs), word, 1, nullptr,
         "How many inputs people in the network may hear"},
        {"aud_features", shown, sv_function(features), word, 1, nullptr,
         "Bit 0: a camera's sound comes from the input of its number"},
        {"aud_assoc_map", SV_F_ARRAY | SV_INDEXED | SV_NO_STORE | SV_READ_ONLY,
         sv_function(give_inputs_of_cameras), word, 32, nullptr,
         "The input of each camera, from 0; 4294967295: none"},
        {"aud_title", SV_STRING | SV_INDEXED, titles.data(), sizeof safe_config.audio_titles[0],
         most_audio_titles, nullptr, "Title of each sound channel"},
        {"aud_rec_mask", SV_UNSIGNED | each_whole, &recorded, word, 2, nullptr,
         "Mask of the cameras whose sound is recorded; bits 0 and 1 of the second number: the "
         "first "
         "two inputs that no camera has"},
        {"aud_rec_rx", SV_UNSIGNED, &records_network, word, 1, nullptr,
         "1: what other units say is recorded, too"},
        {"aud_play_volume", SV_SIGNED, &volume, word, 1, on_change,
         "Volume of the outputs, 0 to 64; more is as loud as 64"},
        {"aud_record_gain", SV_SIGNED, &gain, word, 1, on_change,
         "Gain of the inputs, 0 to 15, in steps of 3 dB; 0: silence"},
        {"aud_record_agc", SV_SIGNED, &automatic_gain, word, 1, on_change,
         "1: the inputs find their gain themselves"},
        {"aud_record_fs", SV_SIGNED, &wanted_rate, word, 1, on_record_rate,
         "Samples a second of recorded and sent sound: 8000, 11025, 16000, 22050, 32000, 44100 or "
         "48000"},
        {"aud_record_L16", SV_SIGNED, &plain_samples, word, 1, on_record_rate,
         "1: sound is recorded as plain 16-bit samples, which take four times as much room"},
        {"aud_input_mode", SV_SIGNED | each_whole, &input_usages, word, most_audio_channels,
         nullptr, "Inputs without a camera: 1 for this unit's own use, 2 for the network"},
        {"aud_output_mode", SV_SIGNED | each_whole, &output_usages, word, most_audio_channels,
         nullptr, "Outputs: 1 for this unit's monitors, 2 for messages and sound from the network"},
        {"message_radio", SV_UNSIGNED | SV_NO_STORE, &radio, word, 1, on_radio,
         "Setting it plays a stored message: 1 is messages/message00.wav on the application drive"},
        {"message_vol", SV_UNSIGNED, &style_volume, word, 1, nullptr,
         "Volume of the messages of panels that have their own, 0 to 64"},
    };
    sv_register(SV_AUDIO, table);
    if (!hw_config.microphone_controls) return;
    const sv_definition microphones[] = {
        {"aud_mic_bias_enabled", SV_UNSIGNED, &microphone_bias, word, 1, on_change,
         "1: the inputs feed their microphones"},
        {"aud_mic_boost", SV_UNSIGNED, &microphone_boost, word, 1, on_change,
         "Boost of microphones: 0, 1 (13 dB), 2 (20 dB) or 3 (29 dB)"},
    };
    sv_register(SV_SYSTEM, microphones);
}

} // namespace

int play_volume() {
    // Limits to 0 to 255 what the variable may hold: -5 becomes 0, and 300 becomes 255.
    return std::clamp<int>(volume, 0, 255);
}

int message_volume() {
    // The variable is unsigned, so only the upper end needs a limit. A result of 0 makes
    // start_sound keep the volume of the setting.
    return static_cast<int>(std::min(style_volume.load(), 255U));
}

usage usage_of(aci_direction direction, int place) {
    const auto &usages = direction == ACI_INPUT ? input_usages : output_usages;
    // A value other than 1 or 2 is passed on as it is. It equals neither usage, so find_channel
    // passes over that channel for both.
    return static_cast<usage>(usages.at(static_cast<std::size_t>(place)).load());
}

// Opens a stream on each channel just for the request and closes it again. A channel that can't be
// opened is logged and skipped, so the others still get theirs.
void tell_channels(aci_direction direction, int request, int value) {
    const bool hears = direction == ACI_INPUT;
    for (int channel = 0; channel < most_audio_channels; ++channel) {
        if (!is_there(hears ? hw_config.audio_inputs : hw_config.audio_outputs, channel)) continue;
        const int stream = aci_open_stream(channel, direction);
        if (stream < 0) {
            log_printf(LOG_DEBUG, "AUDIO: failed to open audio %s channel %d\n",
                       hears ? "input" : "output", channel);
            continue;
        }
        aci_stream_control(stream, request, value);
        aci_close_stream(stream);
    }
}

void apply_soon() {
    // A request that is still waiting will read the newest values, so a burst of changes puts only
    // one call into the servant's queue.
    if (is_asked.exchange(true)) return;
    // If the servant takes no request, the mark is withdrawn; otherwise later changes would wait
    // for a run that doesn't come.
    if (servant_request({.kind = servant_kind::call, .function = apply}, false) != 0)
        is_asked = false;
}

} // namespace audio

using namespace audio;

int audio_record_type() {
    // The rate and the coding are separate choices: at 16000 hertz the type is 6 for ADPCM and 102
    // for plain samples.
    const record_rate &rate = present_rate();
    return plain_samples != 0 ? rate.plain_type : rate.adpcm_type;
}

void audio_create_settings() {
    // The defaults come before register_all, so that they can't overwrite a value that arrives
    // through the registered variables.
    std::ranges::fill(input_usages, static_cast<int>(usage::network));
    std::ranges::fill(output_usages, static_cast<int>(usage::network));
    // By default the first output is for the unit's own monitors, so messages on output 0 go to
    // the second one that exists. A unit with a single output has none for messages until this is
    // changed.
    output_usages[0] = static_cast<int>(usage::local);
    register_all();
    serve_alarms();
}
