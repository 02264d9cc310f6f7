/*
 * Turns the arguments of a request for live pictures into a `live_request`, and such a request
 * back into text. `live_parse` settles the cameras before the audio, which may follow the first
 * camera, and the format before the rate, whose default depends on it. `live_describe` shows the
 * values that parsing chose together with others read again from the request. The tables at the
 * top give the arguments and their defaults.
 */
#include "delivery/live/request.h"

#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

constexpr std::size_t argument_count = 36;
// The place of "format" in the table, which the player's copy overwrites. The assertion below
// stops the build when an argument is put in before it and this number isn't changed.
constexpr std::size_t format_argument = 18;

constexpr std::array<cgi_argument, argument_count> arguments = {{
    {"cam", "1"},           {"fields", "0"},     {"res", "med"},
    {"seq", "0"},           {"dwell", "0"},      {"id", "0"},
    {"dindex", "0"},        {"presel", "0"},     {"channel", "-1"},
    {"rate", "0"},          {"forcedq", "0"},    {"duration", "0"},
    {"nbuffers", "0"},      {"telemq", "-1"},    {"pkt_size", "0"},
    {"udp_port", "0"},      {"audio", "0"},      {"audmask", "0"},
    {"format", "jfif"},     {"audmode", "udp"},  {"txmode", "default"},
    {"pps", "default"},     {"mp4rate", "0"},    {"repcamfail", "8"},
    {"mp4mode", "default"}, {"query_only", "0"}, {"pframes", "on"},
    {"overlay", "off"},     {"svars", "off"},    {"slaveip", "0.0.0.0"},
    {"opchan", "-1"},       {"xml", "0"},        {"proxymode", "transient"},
    {"proxypri", "1"},      {"proxyretry", "0"}, {"dbproxy", "0"},
}};
static_assert(std::string_view(arguments[format_argument].name) == "format");

constexpr auto player_arguments = [] {
    auto changed = arguments;
    changed[format_argument].value = "mp4";
    return changed;
}();

bool is_word(const std::string &text, std::string_view word) {
    return stricmp(text, word) == 0;
}

int choose_pps(const http_request &request, picture_format format) {
    // A rate that was given is at least 1, so "pps=0" becomes 1. The value 0 comes from the
    // default alone, for formats other than MP4.
    if (!is_word(request.value("pps"), "default")) return std::max(request.number("pps"), 1);
    return format == picture_format::mp4 ? 25 : 0;
}

void choose_format(live_request &wanted, const http_request &request) {
    const std::string &mode = request.value("txmode");
    // A single picture is JFIF whatever format was asked for, so "format=mp4&fields=1" is no MP4
    // in the steps below.
    wanted.format =
        wanted.pictures == 1 ? picture_format::jfif : picture_format_from(request.value("format"));
    wanted.mode = tx_mode_from(mode);
    const bool is_mp4 = wanted.format == picture_format::mp4;
    if (is_mp4 && is_word(mode, "default")) wanted.mode = tx_mode::minimal;
    // The order of these steps matters: one picture with the mode minimal first becomes binary
    // here and then MIME below.
    if (!is_mp4 && wanted.mode == tx_mode::minimal) wanted.mode = tx_mode::binary;
    // A single picture is an ordinary answer, which any browser shows.
    if (wanted.pictures == 1 && is_block_mode(wanted.mode)) wanted.mode = tx_mode::mime;
}

void choose_cameras(live_request &wanted, const http_request &request) {
    // "seq" outweighs "cam": with "seq=6&cam=1" the cameras are 2 and 3, and `camera` is 2. With
    // "cam=0" and no "seq" the set stays empty and `camera` is 0, the failure picture.
    wanted.cameras = mask64_from_hex(request.value("seq"));
    const int camera = request.number("cam");
    if (wanted.cameras == 0 && camera > 0)
        mask64_set_bit(wanted.cameras, static_cast<unsigned>(camera) - 1);
    wanted.camera = wanted.cameras != 0 ? std::countr_zero(wanted.cameras) + 1 : camera;
}

// Audio comes with its camera, or from one of two further channels.
void choose_audio(live_request &wanted, const http_request &request) {
    constexpr int first_other = 32;
    const std::string &audio = request.value("audio");
    const bool is_second = audio == "2";
    wanted.audio_inline = is_word(request.value("audmode"), "inline");
    wanted.audio_channels = mask64_from_hex(request.value("audmask"));
    // Without a mask, just "1", "2" and "on" ask for audio; other words leave the channels empty.
    if (wanted.audio_channels == 0 && !is_second && audio != "1" && !is_word(audio, "on")) return;
    // The lowest channel of the mask, or else the first camera: "audio=on&cam=3" gives 2, and so
    // bit 2. An empty set gives 64, which is no camera, and leads to the first further channel.
    const int asked =
        std::countr_zero(wanted.audio_channels != 0 ? wanted.audio_channels : wanted.cameras);
    if (!is_second && asked < sys_camera_count()) {
        mask64_set_bit(wanted.audio_channels, static_cast<unsigned>(asked));
        return;
    }
    // Replaces a mask that was given: bit 32 is the first further channel, and bit 33 the second,
    // for "audio=2".
    wanted.audio_channels = mask64{1} << (first_other + (is_second ? 1 : 0));
}

const char *format_word(picture_format format) {
    switch (format) {
    case picture_format::jfif: return "&format=jfif";
    case picture_format::qv: return "&format=qv";
    case picture_format::jpeg: return "&format=jpeg";
    case picture_format::asf: return "&format=asf";
    case picture_format::mp4: return "&format=mp4";
    }
    // For a value outside the enumeration. The switch has no default, so that a compiler can warn
    // when a new format is left out.
    return "";
}

const char *mode_word(tx_mode mode) {
    switch (mode) {
    case tx_mode::mime: return "&txmode=mime";
    // As clients know them.
    case tx_mode::mimenv: return "&format=mimenv";
    // So "format" can appear twice in a description, first with the format and then with the mode.
    case tx_mode::binary: return "&format=binary";
    case tx_mode::minimal: return "&format=minimal";
    }
    return "";
}

} // namespace

std::span<const cgi_argument> live_arguments(bool is_player) {
    return is_player ? player_arguments : arguments;
}

live_request live_parse(const http_request &request) {
    live_request wanted;
    choose_cameras(wanted, request);
    wanted.pictures = std::max(request.number("fields"), 0);
    wanted.level = str_upper_copy(request.value("res"));
    wanted.dwell = std::max(request.number("dwell"), 0);
    wanted.duration = std::max(request.number("duration"), 0);
    wanted.rate = std::max(request.number("rate"), 0);
    wanted.buffers = std::max(request.number("nbuffers"), 0);
    wanted.packet_size = std::max(request.number("pkt_size"), 0);
    // Not clamped like its neighbours: a port out of range stays as written, so that it can be
    // refused later.
    wanted.udp_port = request.number("udp_port");
    choose_format(wanted, request);
    wanted.pps = choose_pps(request, wanted.format);
    wanted.repeat_failure = std::max(request.number("repcamfail"), 0);
    // Compares three characters, so a longer word that begins with "off" counts too.
    wanted.key_pictures_only = strnicmp(request.value("pframes"), "off", 3) == 0;
    if (wanted.key_pictures_only && wanted.format == picture_format::mp4)
        log_printf(LOG_DEBUG, "DISP_PIC: selecting I-frame only MP4 stream\n");
    if (!is_word(request.value("mp4mode"), "default"))
        log_printf(LOG_DEBUG, "DISP_PIC: mp4mode no longer supported, mode chosen via transmission "
                              "profile config\n");
    wanted.with_masks = is_word(request.value("overlay"), "pbm");
    wanted.with_xml = request.number("xml") != 0;
    choose_audio(wanted, request);
    wanted.analytics = is_word(request.value("svars"), "on");
    return wanted;
}

std::string live_describe(const live_request &wanted, const http_request &request) {
    // A page shows this: what a viewer wrote must stay text.
    const auto text = [&](const char *name) {
        constexpr std::size_t longest = 64;
        // Cut before encoding, so that no escape is torn apart; the encoded text may therefore be
        // longer than 64.
        return http_url_encode(request.value(name).substr(0, longest));
    };
    std::string answer;
    const auto add = [&answer](const char *name, const std::string &value) {
        answer.append("&").append(name).append("=").append(value);
    };
    const auto add_numbers = [&](std::initializer_list<const char *> names) {
        // Read as numbers and written anew, so other text in these arguments doesn't reach the
        // page.
        for (const char *name : names) add(name, std::to_string(request.number(name)));
    };
    answer = "display_pic.cgi?cam=" + std::to_string(wanted.camera);
    add("fields", std::to_string(wanted.pictures));
    // Taken from the encoded text and not from `wanted.level`, which still holds what the viewer
    // wrote. "<script>" comes out as "%3CSCRIPT%3E".
    add("res", str_upper_copy(text("res")));
    add("seq", str_printf("%016llX", static_cast<unsigned long long>(wanted.cameras)));
    add_numbers({"dwell", "id", "dindex"});
    add("presel",
        str_printf("%X", static_cast<unsigned>(mask64_from_hex(request.value("presel")))));
    add_numbers(
        {"channel", "rate", "forcedq", "duration", "nbuffers", "telemq", "pkt_size", "udp_port"});
    const bool has_audio = wanted.audio_channels != 0;
    // The lowest channel, counted from 1: bit 2 reads 3 and bit 33 reads 34, while 0 says that
    // there is no audio.
    add("audio", std::to_string(has_audio ? std::countr_zero(wanted.audio_channels) + 1 : 0));
    answer += format_word(wanted.format);
    add("audmode", wanted.audio_inline ? "inline" : "udp");
    answer += mode_word(wanted.mode);
    add("pps", std::to_string(wanted.pps));
    add_numbers({"mp4rate", "repcamfail"});
    add("slaveip", text("slaveip"));
    add_numbers({"opchan"});
    add("proxymode", text("proxymode"));
    add_numbers({"proxypri", "proxyretry"});
    return answer;
}
