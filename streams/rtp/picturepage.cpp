// "mcastdisplaypic.cgi?cam=2" answers with a picture of a camera as its group gets it now: one that
// players can begin with, coded.
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "streams/rtp/groups.h"
#include "streams/rtp/packets.h"
#include "streams/rtp/source.h"
#include "web/http/http.h"

#include <bit>
#include <ctime>

namespace {

constexpr cgi_argument arguments[] = {{"cam", "1"},
                                      {"seq", "0"}}; // "seq" where a realm allows some
constexpr int patience_ms = 5000;

std::string date_of(const pic_struct &picture) {
    const std::time_t seconds = picture.time;
    std::tm parts{};
    gmtime_r(&seconds, &parts);
    char text[40];
    const std::size_t length =
        std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &parts);
    return {text, length};
}

img_ref next_key_picture(int camera) {
    rtp_source source(mask64{1} << (camera - 1));
    const std::uint32_t deadline = timer_deadline(patience_ms);
    while (source && !timer_deadline_passed(deadline)) {
        img_ref img = source.read(os_ticks_per_second() / 10);
        if (!img || img->data.empty()) continue;
        const rtp_codec codec = rtp_codec_in(*img->picture);
        if (codec == rtp_codec::none) {
            log_printf(LOG_DEBUG, "MULTICAST: Unsupported codec for CGI on camera %d\n", camera);
            return {};
        }
        if (rtp_is_key({codec, 0}, img->data)) return img;
    }
    return {};
}

mask64 wanted_camera(const http_request &request) {
    mask64 cameras = mask64_from_hex(request.value("seq"));
    const int camera = request.number("cam");
    if (cameras == 0 && camera >= 1 && camera <= rtp_groups::most_cameras)
        mask64_set_bit(cameras, static_cast<unsigned>(camera - 1));
    return cameras;
}

void send_picture(const http_request &request) {
    const mask64 sent = wanted_camera(request) & rtp_groups::sent_cameras();
    if (sent == 0) {
        http_send_not_found(request.socket, "This camera isn't sent to a group.");
        return;
    }
    const img_ref img = next_key_picture(std::countr_zero(sent) + 1);
    if (!img) {
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
        return;
    }
    const bool is_h264 = rtp_codec_in(*img->picture) == rtp_codec::h264;
    http_send_header(request.socket, {.content_type = is_h264 ? "image/zrh264" : "image/zrmp4",
                                      .content_length = static_cast<std::int64_t>(img->data.size()),
                                      .last_modified = date_of(*img->picture)});
    http_put_line(request.socket,
                  {reinterpret_cast<const char *>(img->data.data()), img->data.size()});
}

} // namespace

void rtp_groups::add_picture_page() {
    cgi_add("mcastdisplaypic.cgi", camera_kind::live, send_picture, arguments);
}
