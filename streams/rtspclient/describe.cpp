#include "streams/rtspclient/rtspclient.h"

#include "runtime/inifile/inifile.h"
#include "runtime/text/text.h"

#include <cstdlib>

namespace rtsp_client {

namespace {

// "sprop-parameter-sets=" and its kin, up to the next ";".
std::string value_of(const std::string &line, std::string_view name) {
    const std::size_t at = str_lower_copy(line).find(name);
    if (at == std::string::npos) return {};
    const std::size_t begin = at + name.size();
    return line.substr(begin, line.find_first_of("; \t", begin) - begin);
}

} // namespace

description parse_description(const std::string &text) {
    description found;
    bool is_video = false;
    std::string format;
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
        if (line.starts_with("a=fmtp:")) format = line;
        if (!line.starts_with("a=rtpmap:")) continue;
        const std::string name = str_upper_copy(line.substr(std::min(line.find(' '), line.size())));
        if (name.starts_with(" H264/"))
            found.codec = rtp_payload::h264;
        else if (name.starts_with(" MP4V-ES/"))
            found.codec = rtp_payload::mpeg4;
        else if (name.starts_with(" JPEG/"))
            found.codec = rtp_payload::jpeg;
        else if (name.starts_with(" JPEG/"))
            found.codec = rtp_payload::jpeg;
        else
            found.payload_type = -1;
    }
    // Below the named ones the number alone tells the codec.
    constexpr int jpeg = 26, first_named = 34;
    if (found.payload_type == jpeg) found.codec = rtp_payload::jpeg;
    if (found.payload_type < first_named && found.payload_type != jpeg) found.payload_type = -1;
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

} // namespace rtsp_client
