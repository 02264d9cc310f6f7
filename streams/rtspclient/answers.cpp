#include "streams/rtspclient/answers.h"

#include "runtime/inifile/inifile.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <arpa/inet.h>

namespace rtsp_client {

namespace {

// "sprop-parameter-sets=" and its kin, up to the next ";".
std::string value_of(const std::string &line, std::string_view name) {
    const std::size_t at = str_lower_copy(line).find(name);
    if (at == std::string::npos) return {};
    const std::size_t begin = at + name.size();
    return line.substr(begin, line.find_first_of("; \t", begin) - begin);
}

std::optional<rtp_payload> codec_of(const std::string &line) {
    const std::string name = str_upper_copy(line.substr(std::min(line.find(' '), line.size())));
    if (name.starts_with(" H264/")) return rtp_payload::h264;
    if (name.starts_with(" MP4V-ES/")) return rtp_payload::mpeg4;
    if (name.starts_with(" JPEG/")) return rtp_payload::jpeg;
    return std::nullopt;
}

// Two makers' ways to tell what JPEG packets have no room for: "a=x-dimensions:2560,1440" and
// "a=framesize:26 2560-1440".
void take_size(const std::string &line, description &found) {
    int width = 0, height = 0;
    if (std::sscanf(line.c_str(), "a=x-dimensions:%5d,%5d", &width, &height) != 2 &&
        std::sscanf(line.c_str(), "a=framesize:%*5d %5d-%5d", &width, &height) != 2)
        return;
    constexpr int most = 0xFFFF;
    if (width <= 0 || height <= 0 || width > most || height > most) return;
    found.width = width;
    found.height = height;
}

} // namespace

description parse_description(const std::string &text) {
    description found;
    bool is_video = false;
    std::string format;
    // Cameras may offer several codecs, of which the first one named is taken.
    const auto is_about = [&found](const std::string &line, std::string_view name) {
        return line.starts_with(name) && std::atoi(&line[name.size()]) == found.payload_type;
    };
    for (const std::string &line : text_lines(text)) {
        if (line.starts_with("m=")) {
            if (is_video) break; // the first one counts
            is_video = line.starts_with("m=video");
            const auto words = str_split(line, ' ');
            if (is_video && words.size() >= 4) found.payload_type = std::atoi(words[3].c_str());
            continue;
        }
        if (!is_video) continue;
        if (line.starts_with("a=control:")) found.control = line.substr(10);
        if (is_about(line, "a=fmtp:")) format = line;
        take_size(line, found);
        if (!is_about(line, "a=rtpmap:")) continue;
        const auto codec = codec_of(line);
        found.codec = codec.value_or(rtp_payload::h264);
        if (!codec) found.payload_type = -1;
    }
    // Below the named ones the number alone tells the codec.
    constexpr int jpeg = 26, first_named = 34, last = 127;
    if (found.payload_type == jpeg) found.codec = rtp_payload::jpeg;
    const bool is_named = found.payload_type >= first_named && found.payload_type <= last;
    if (!is_named && found.payload_type != jpeg) found.payload_type = -1;
    if (found.codec == rtp_payload::jpeg) return found;
    found.begin = rtp_begin_of(
        found.codec,
        value_of(format, found.codec == rtp_payload::h264 ? "sprop-parameter-sets=" : "config="));
    return found;
}

std::string control_url(const std::string &base, const std::string &control) {
    if (control.empty() || control == "*") return base;
    if (str_lower_copy(control).starts_with("rtsp://")) return control;
    return base + (base.ends_with("/") || control.starts_with("/") ? "" : "/") + control;
}

std::string field(std::string_view headers, std::string_view name) {
    const std::size_t at = str_lower_copy(headers).find("\n" + std::string(name) + ":");
    if (at == std::string::npos) return {};
    const std::size_t begin = at + name.size() + 2;
    return std::string(str_trim(headers.substr(begin, headers.find('\r', begin) - begin)));
}

transport parse_transport(const std::string &text) {
    transport found;
    for (const std::string &part : str_split(str_lower_copy(text), ';')) {
        const std::string value = part.substr(std::min(part.find('='), part.size() - 1) + 1);
        if (part.starts_with("ssrc=") && str_is_hex(value) && !value.empty() && value.size() <= 8)
            found.source = static_cast<std::uint32_t>(std::strtoul(value.c_str(), nullptr, 16));
        int first = 0, second = 0;
        const int ports = std::sscanf(part.c_str(), "server_port=%5d-%5d", &first, &second);
        if (ports >= 1) found.control_port = ports == 2 ? second : first + 1;
        ip_address address{};
        if (part.starts_with("source=") && inet_pton(AF_INET, value.c_str(), address.data()) == 1)
            found.address = address;
    }
    if (found.control_port < 0 || found.control_port > 0xFFFF) found.control_port = 0;
    return found;
}

} // namespace rtsp_client
