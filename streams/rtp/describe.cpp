#include "streams/rtp/rtp.h"

#include "cameras/resolution/resolution.h"
#include "cameras/vidfncs/vidfncs.h"
#include "net/ipv4/ipv4.h"
#include "pictures/bitstream/bitstream.h"
#include "runtime/sync/guarded.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "store/profiles/profiles.h"
#include "streams/rtp/packets.h"
#include "sysvars/core/core.h"

#include <array>
#include <map>
#include <string>

namespace {

constexpr unsigned clock_rate = 90000;

// Titles are people's words, and a line end would begin another field.
std::string one_line(std::string text) {
    for (char &each : text)
        if (static_cast<unsigned char>(each) < ' ') each = ' ';
    return text.empty() ? "-" : text;
}

struct picture_size {
    int width = 0, height = 0;
};
picture_size size_of(int camera) {
    if (const auto sent = profile_original_video(camera); sent && sent->width > 0)
        return {sent->width, sent->height};
    picture_size own;
    compress_res_size(profile_get_param(PROFILE_RESOLUTION, camera - 1, PROFILE_MPEG_HI),
                      &own.width, &own.height);
    return own;
}

// What MPEG-4's pictures of this size begin with.
std::string configuration(int camera) {
    const picture_size size = size_of(camera);
    std::array<std::uint8_t, 64> header{};
    const int length = mp4_write_vos_vol_header(header, size.width, size.height);
    std::string text;
    for (int i = 0; i < length; ++i)
        text += str_printf("%02X", header.at(static_cast<std::size_t>(i)));
    return text;
}

// Receivers tell sessions by the first number, and news of one by the second.
struct origin {
    std::uint32_t session = 0, version = 0;
};

// A group's stay until something changes: it is announced every few seconds.
origin origin_of_group(int camera, const std::string &text) {
    struct announced {
        origin numbers;
        std::string text;
    };
    static os_guarded<std::map<int, announced>> groups("SAP");
    const std::uint32_t now = timer_wall_seconds();
    const auto all = groups.lock();
    announced &own = all->try_emplace(camera, announced{{now, now}, text}).first->second;
    if (own.text != text) own = {{own.numbers.session, now}, text};
    return own.numbers;
}

std::string session_head(int camera, const origin &numbers, const ip_address &unit) {
    std::string site;
    {
        const sv_guard held;
        site = sys_unit_name();
    }
    return str_printf("v=0\r\no=- %u%02d %u%02d IN IP4 %s\r\ns=%s\r\n", numbers.session, camera,
                      numbers.version, camera, ip_text(unit).c_str(), one_line(site).c_str());
}

std::string title_line(int camera) {
    return "i=" + one_line(vidfncs_get_camera_title(camera)) + "\r\n";
}

// `details` are MPEG-4's own lines.
std::string video(int camera, int port, const std::string &details) {
    if (rtp_codec_of(camera) == rtp_codec::h264)
        return str_printf("m=video %d RTP/AVP 97\r\n%sa=rtpmap:97 H264/%u\r\n"
                          "a=fmtp:97 profile-level-id=42E015;packetization-mode=1\r\n",
                          port, title_line(camera).c_str(), clock_rate);
    return str_printf("m=video %d RTP/AVP 96\r\n%sa=rtpmap:96 MP4V-ES/%u\r\n"
                      "a=fmtp:96 profile-level-id=1;config=%s\r\n",
                      port, details.c_str(), clock_rate, configuration(camera).c_str());
}

} // namespace

rtp_codec rtp_codec_of(int camera) {
    if (const auto sent = profile_original_video(camera)) return rtp_codec_in(*sent);
    switch (profile_get_param(PROFILE_COMPRESSION, camera - 1, PROFILE_MPEG_HI)) {
    case PROFILE_MPEG4:
    case PROFILE_MPEG4_GOV: return rtp_codec::mpeg4;
    case PROFILE_H264: return rtp_codec::h264;
    default: return rtp_codec::none;
    }
}

std::string rtp_describe_group(int camera, const ip_address &unit) {
    const rtp_group group = rtp_group_of(camera);
    const std::string text =
        str_printf("c=IN IP4 %s/%d\r\nt=0 0\r\n", ip_text(group.address).c_str(), group.ttl) +
        video(camera, group.port, title_line(camera)) +
        rtp_describe_sound(camera, group.port + 2, false);
    const picture_size size = size_of(camera);
    const std::string shape = str_printf("%dx%d", size.width, size.height);
    return session_head(camera, origin_of_group(camera, text + shape), unit) + text;
}

namespace {

std::string viewers_head(int camera, const ip_address &unit) {
    const std::uint32_t now = timer_wall_seconds();
    return session_head(camera, {now, now}, unit) + "t=0 0\r\na=control:*\r\na=range:npt=0-\r\n";
}

} // namespace

std::string rtp_describe_listener(int camera, const ip_address &unit) {
    return viewers_head(camera, unit) + rtp_describe_sound(camera, 0, true);
}

std::string rtp_describe_viewer(int camera, const ip_address &unit) {
    return viewers_head(camera, unit) + video(camera, 0, "c=IN IP4 0.0.0.0\r\nb=AS:500\r\n") +
           "a=control:trackID=1\r\n" + rtp_describe_sound(camera, 0, true);
}
