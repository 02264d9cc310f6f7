// Sound that comes with what a monitor shows, and talks with other units.
#include "vout/monitors/monitors.h"
#include "alarms/services/services.h"
#include "net/ipv4/ipv4.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/timers/timers.h"
#include "streams/audio/audio.h"
#include "streams/sound/internal.h"
#include "streams/sound/output.h"
#include "streams/sound/sessions.h"
#include "vout/display/display.h"

#include <algorithm>
#include <array>
#include <utility>

namespace sound {

namespace {

// A monitor may show several sources: the first one that has sound is heard until it falls silent.
struct turn {
    const os_thread_record *source = nullptr; // each has a task of its own
    std::uint32_t channel = 0;
    std::uint32_t last = 0;
    bool gives_way = false; // a microphone of this unit, which is never silent
};
// Their locks are two, since a recording may wait for room in the output, and others mustn't wait
// with it.
struct speaker {
    os_guarded<turn> whose{"AUD_TURN"};
    os_guarded<output> own{"AUD_OUT"};
};
speaker &speaker_of(int monitor) {
    static std::array<speaker, most_monitors> all;
    return all.at(static_cast<std::size_t>(monitor));
}

bool is_his_turn(turn &own, std::uint32_t channel, bool gives_way) {
    constexpr std::uint32_t silence = 1000;
    const os_thread_record *const source = OS_THREAD_CURRENT_POINTER();
    const bool is_taken =
        own.source != nullptr && !own.gives_way && (own.source != source || own.channel != channel);
    if (is_taken && timer_ticks_since(own.last) < silence) return false;
    own = {source, channel, timer_get_ticks(), gives_way};
    return true;
}

void play_in_turn(int monitor, const aud_header &header, std::span<const std::uint8_t> coded,
                  std::uint32_t due, bool gives_way) {
    constexpr int longest_wait = 1000;
    const auto samples = decode(header.type, coded);
    if (!samples || samples->empty() || monitor < 0 || monitor >= most_monitors) return;
    const int type = static_cast<int>(header.type);
    speaker &his = speaker_of(monitor);
    if (!is_his_turn(*his.whose.lock(), header.channel, gives_way)) return;
    const auto own = his.own.lock();
    const int channel = audio_channel_map(1, monitor, 0); // a setting may have changed it
    if (own->channel() != channel) own->open(channel);
    own->play(audio_rate_of(type), *samples, gives_way ? 0 : longest_wait);
    if (due == 0) return;
    // The pictures keep step with what is heard now, not with what waits.
    const auto waits = static_cast<std::uint32_t>(own->waiting_ms());
    const auto lasts = static_cast<std::uint32_t>(samples->size() * 1000 /
                                                  static_cast<std::size_t>(audio_rate_of(type)));
    if (due + lasts > waits) display_set_audio_timestamp(due + lasts - waits);
}

void play(int monitor, const aud_header &header, std::span<const std::uint8_t> coded,
          std::uint32_t due) {
    play_in_turn(monitor, header, coded, due, false);
}

// ---------------------------------------------------------------- this unit's own live cameras

struct live_monitors {
    live_monitors() { std::ranges::fill(channels, -1); }
    std::array<std::atomic<int>, most_monitors> channels; // that each one hears; below 0 none
    // Whoever talks there with another unit has his microphone beside the loudspeaker.
    std::array<std::atomic<bool>, 2 * most_monitors> has_talk{};
    os_sem news;

    bool hears(int monitor, std::uint32_t channel) const {
        const auto place = static_cast<std::size_t>(monitor);
        return channels.at(place) + 1 == static_cast<int>(channel) && !has_talk.at(2 * place) &&
               !has_talk.at(2 * place + 1);
    }
};
live_monitors &live() {
    static live_monitors own;
    return own;
}

// The first place whose camera has sound is heard.
void show_live(int monitor, std::span<const int> cameras) {
    const auto heard = std::ranges::find_if(cameras, sound_comes_with);
    live().channels.at(static_cast<std::size_t>(monitor)) =
        heard != cameras.end() ? *heard - 1 : -1;
    os_sem_post(&live().news);
}

void play_live(std::intptr_t, void *) {
    sound_listener listener(0);
    for (;;) {
        mask64 wanted = 0;
        for (const int channel : live().channels)
            if (channel >= 0) mask64_set_bit(wanted, static_cast<unsigned>(channel));
        listener.set_channels(wanted);
        if (wanted == 0) {
            OS_SEM_WAIT(&live().news);
            continue;
        }
        const img_ref image = listener.read(os_ticks_per_second() / 4);
        const auto record = image ? read_record(image->generic) : std::nullopt;
        if (!record || alarm_calls.is_playing()) continue; // a message has to be understood
        for (int monitor = 0; monitor < most_monitors; ++monitor)
            if (live().hears(monitor, record->header.channel))
                play_in_turn(monitor, record->header, record->coded, 0, true);
    }
}

// ---------------------------------------------------------------- talks

// People there hear the unit's own microphone, and are heard here.
void talk_with(int output, const std::string &address) {
    struct talk {
        ip_address peer{};
        int session = -1;
    };
    static std::array<talk, 2 * most_monitors> talks; // of "ERR_DISPLAY" alone
    talk &own = talks.at(static_cast<std::size_t>(output));
    if (own.peer != ip_none) invite(own.peer, false);
    sound_session_close(std::exchange(own.session, -1));
    own.peer = ip_parse(address).value_or(ip_none);
    live().has_talk.at(static_cast<std::size_t>(output)) = own.peer != ip_none;
    if (own.peer == ip_none) return;
    invite(own.peer, true);
    const int channel = first_other_channel + output;
    own.session =
        sound_session_open({.peer = own.peer, .channel = sound_has_channel(channel) ? channel : 0});
    log_printf(LOG_DEBUG, "VOUTPUT2: audio_ip_changed, new handle = %d\n", own.session);
}

} // namespace

void serve_monitors() {
    vout_sound_calls.play = play;
    vout_sound_calls.listen = talk_with;
    vout_sound_calls.show_live = show_live;
    create_task("aud_live", play_live, 0, nullptr, 16384, 8);
    vout_schedule_update();
}

} // namespace sound
