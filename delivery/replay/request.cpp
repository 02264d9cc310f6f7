#include "delivery/replay/request.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/search/search.h"
#include "sysvars/core/core.h"
#include "web/server/target.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace {

constexpr cgi_argument arguments[] = {
    {"fields", "0"},
    {"seq", "0"},
    {"id", "0"},
    {"control", "stop"},
    {"time", "0"},
    {"local", "0"},
    {"rate", "0"},
    {"text", ""},
    {"timerange", "2"},
    {"audio", "off"},
    {"audmode", "udp"},
    {"audmask", "0"},
    {"ffmult", "0"},
    {"duration", "0"},
    {"res", "hi"},
    {"pkt_size", "0"},
    {"udp_port", "0"},
    {"format", "default"},
    {"txmode", "default"},
    {"segmask", "0"},
    {"overlay", "off"},
    {"svars", "off"},
    {"slaveip", "0.0.0.0"},
    {"opchan", "-1"},
    {"proxymode", "transient"},
    {"proxyretry", "0"},
    {"query_only", "0"},
    {"pframes", "auto"},
    {"data_src", "hdd"},
    {"arch_cam", "1"},
    {"crypto", "NONE"},
    {"xml", "0"},
    {"domain", "any"},
    {"dbproxy", "0"},
    {"cam", "0"},
};

bool is_word(const std::string &text, std::string_view word) {
    return stricmp(text, word) == 0;
}

// ---------------------------------------------------------------- the time

// Seconds since 1970, or hour:minute:second:day:month:year.
std::int64_t read_moment(const std::string &text) {
    if (text.find(':') == std::string::npos) return std::strtoll(text.c_str(), nullptr, 10);
    std::tm moment{};
    if (std::sscanf(text.c_str(), "%d:%d:%d:%d:%d:%d", &moment.tm_hour, &moment.tm_min,
                    &moment.tm_sec, &moment.tm_mday, &moment.tm_mon, &moment.tm_year) != 6)
        return 0;
    --moment.tm_mon;
    moment.tm_year -= 1900;
    return timegm(&moment);
}

// Clocks may have been changed since the recording: what counts is the time that they showed then.
std::int64_t utc_of(std::int64_t local) {
    const std::int64_t about = std::clamp<std::int64_t>(local - sys_utc_offset(), 0, UINT32_MAX);
    const std::int64_t utc = local - fs_get_utc_offset(static_cast<std::uint32_t>(about));
    const std::uint32_t now = timer_wall_seconds();
    if (utc <= now) return utc;
    // In the hour after summer time has ended, its last hour hasn't come yet by today's clocks.
    constexpr std::uint32_t hour = 3600;
    const std::int64_t before = local - fs_get_utc_offset(now - std::min(now, hour));
    return before <= now ? before : utc;
}

// `local` says that `time` is local, or is itself the time.
std::uint32_t choose_time(const http_request &request) {
    const std::string &time = request.value("time");
    const std::string &local = request.value("local");
    std::int64_t moment = read_moment(time != "0" ? time : local);
    if (local != "0" && moment > 0) moment = utc_of(moment);
    return static_cast<std::uint32_t>(std::clamp<std::int64_t>(moment, 0, UINT32_MAX));
}

// ---------------------------------------------------------------- control and format

void choose_control(replay_request &wanted, const std::string &word) {
    wanted.forgets_place = is_word(word, "reset");
    if (wanted.forgets_place || is_word(word, "stop")) {
        wanted.control = replay_control::stop;
        wanted.pictures = 1;
        return;
    }
    const bool is_single = wanted.pictures == 1;
    if (is_word(word, "ffwd")) {
        wanted.control = is_single ? replay_control::step : replay_control::fast_forward;
    } else if (is_word(word, "rwnd")) {
        wanted.control = is_single ? replay_control::step_back : replay_control::rewind;
    } else {
        wanted.control = replay_control::play;
        if (!is_word(word, "play")) wanted.speed = 0;
    }
}

// Unless the viewer says, he gets every frame where he can follow them.
void choose_frames(replay_request &wanted, const std::string &word) {
    constexpr int fastest = 2;
    switch (wanted.control) {
    case replay_control::play: wanted.every_frame = true; break;
    case replay_control::fast_forward:
        wanted.every_frame = is_word(word, "on") || (wanted.speed > 0 && wanted.speed <= fastest);
        break;
    case replay_control::step: wanted.every_frame = is_word(word, "on"); break;
    default: return;
    }
    if (strnicmp(word, "off", 3) == 0) wanted.every_frame = false;
}

void choose_format(replay_request &wanted, const http_request &request) {
    const std::string &mode = request.value("txmode");
    wanted.format = picture_format_from(request.value("format"));
    // "mime" is the older name for parts without the maker's segment.
    wanted.mode = is_word(mode, "mime") ? tx_mode::mimenv : tx_mode_from(mode);
    if (wanted.format == picture_format::mp4 && is_word(mode, "default"))
        wanted.mode = tx_mode::minimal;
}

rec_domain choose_domain(const std::string &word) {
    if (is_word(word, "primary") || word == "1") return REC_DOMAIN_PRIMARY;
    if (is_word(word, "secondary") || word == "2") return REC_DOMAIN_SECONDARY;
    return REC_DOMAIN_ALL;
}

// Nobody can listen to a recording that runs backwards or fast.
void choose_audio(replay_request &wanted, const http_request &request) {
    const std::string &audio = request.value("audio");
    wanted.audio_inline = is_word(request.value("audmode"), "inline");
    if (wanted.audio_inline) wanted.audio_channels = mask64_from_hex(request.value("audmask"));
    if (wanted.audio_channels == 0) {
        if (is_word(audio, "on") || audio == "1") wanted.audio_channel = 1;
        if (audio == "2") wanted.audio_channel = 2;
    }
    const bool can_listen = wanted.control == replay_control::play ||
                            (wanted.control == replay_control::fast_forward && wanted.speed < 2);
    if (!wanted.wants_audio() || can_listen) return;
    log_printf(LOG_DEBUG, "REP_SERV: audio not allowed in this mode\n");
    wanted.audio_channel = 0;
    wanted.audio_channels = 0;
}

} // namespace

bool replay_request::has_boundaries() const {
    return !is_block_mode(mode) &&
           (format == picture_format::jfif || format == picture_format::mp4);
}

std::span<const cgi_argument> replay_arguments() {
    return arguments;
}

replay_request replay_parse(const http_request &request) {
    const auto count = [&](const char *name) { return std::max(request.number(name), 0); };
    replay_request wanted;
    // Players make long numbers up; any part of them will do.
    wanted.id = static_cast<int>(std::strtoll(request.value("id").c_str(), nullptr, 10));
    wanted.cameras = mask64_from_hex(request.value("seq"));
    const int camera = count("cam");
    if (wanted.cameras == 0 && camera > 0)
        mask64_set_bit(wanted.cameras, static_cast<unsigned>(camera) - 1);
    wanted.pictures = count("fields");
    wanted.speed = count("ffmult");
    choose_control(wanted, request.value("control"));
    choose_frames(wanted, request.value("pframes"));
    wanted.time = choose_time(request);
    wanted.duration = count("duration");
    wanted.text = request.value("text").substr(0, 31);
    wanted.text_hours = count("timerange");
    wanted.domain = choose_domain(request.value("domain"));
    wanted.streams = static_cast<std::uint32_t>(mask64_from_hex(request.value("segmask")));
    wanted.with_masks = is_word(request.value("overlay"), "pbm");
    wanted.with_xml = request.number("xml") != 0;
    wanted.with_svars = is_word(request.value("svars"), "on");
    wanted.rate = count("rate");
    wanted.packet_size = count("pkt_size");
    wanted.udp_port = request.number("udp_port");
    choose_format(wanted, request);
    choose_audio(wanted, request);
    return wanted;
}

// What the unit is set to counts more than what the viewer says.
bool replay_choose_cipher(replay_request &wanted, const http_request &request) {
    wanted.cipher = cipher_for_sending();
    const std::string &name = request.value("crypto");
    if (wanted.cipher == nullptr) {
        constexpr std::string_view none[] = {"", "none", "off", "0"};
        if (std::ranges::any_of(none, [&](auto word) { return stricmp(name, word) == 0; }))
            return true;
        const cipher_entry *const entry = cipher_find_name(name);
        if (entry != nullptr) wanted.cipher = rep_cipher_select(*entry);
        if (wanted.cipher == nullptr) {
            log_printf(LOG_DEBUG, "REP_SERV: unknown cipher %s\n", loggable(name).c_str());
            return false;
        }
    }
    if (wanted.format != picture_format::mp4) wanted.format = picture_format::jpeg;
    wanted.mode = tx_mode::binary;
    return true;
}

std::string replay_describe(const http_request &request) {
    constexpr std::size_t longest = 64;
    std::string url = "replay_pic.cgi?";
    for (std::size_t i = 0; i < request.arguments.size(); ++i)
        url.append(i > 0 ? "&" : "")
            .append(request.arguments[i].name)
            .append("=")
            .append(http_url_encode(request.values[i].substr(0, longest)));
    return url;
}
