// One connection to a camera's web server, from the first request to its end.
#include "streams/ipcams/internal.h"
#include "streams/ipcams/parts.h"

#include "net/hosts/hosts.h"
#include "net/ipv4/ipv4.h"
#include "net/url/url.h"
#include "pictures/images/images.h"
#include "runtime/logger/logger.h"
#include "vout/connections/stream.h"
#include "web/server/target.h"

namespace ipcams {

namespace {

void read_unit(connection &from, stream_input &input) {
    stream_reader reader(input);
    for (;;) {
        switch (reader.next()) {
        case stream_event::picture:
            if (reader.content().size() > pic_max_size() ||
                vid_format_to_codec_class(reader.picture().vid_format) < 0)
                break;
            if (!from.give(reader.picture(), reader.content())) return;
            break;
        case stream_event::sound: break;
        case stream_event::closed:
        case stream_event::lost: return;
        }
    }
}

void read_other(connection &from, stream_input &input, bool is_raw) {
    part_reader parts(input, pic_max_size(), is_raw);
    picture_finder finder;
    while (parts.next()) {
        const auto found = finder.find(parts.content());
        if (found && !from.give(*found)) return;
    }
}

// Some cameras want to be asked for something else first.
void prepare(connection &from, const ipcam_type &type, const std::string &address) {
    if (type.init_url.empty()) return;
    const std::string url =
        ipcam_build_url(from.camera, type.init_url, address, from.wanted.pictures.resolution);
    from.open(url, address, type.family == IPCAM_KARTO);
}

void read_pages(connection &from, const ipcam_type &type, const std::string &address) {
    prepare(from, type, address);
    const std::string &pattern = from.wanted.pictures.is_video ? type.mpeg_url : type.jpeg_url;
    const std::string url =
        ipcam_build_url(from.camera, pattern, address, from.wanted.pictures.resolution);
    if (ip_debug_has(IP_DEBUG_CAMERAS))
        log_printf(LOG_DEBUG, "IPCAM: current URL string %s\n", loggable(url).c_str());
    if (!from.open(url, address, type.family == IPCAM_KARTO)) {
        log_printf(LOG_DEBUG, "IPCAM(%d): connection failed\n", from.camera);
        return;
    }
    log_printf(LOG_DEBUG, "IPCAM(%d): Connection established to %s over IP\n", from.camera,
               address.c_str());
    stream_input input([&from](auto room) { return from.read(room); });
    if (type.family == IPCAM_KARTO || type.family == IPCAM_COMPATIBLE)
        read_unit(from, input);
    else
        read_other(from, input, type.raw_jfif);
    log_printf(LOG_DEBUG, "IPCAM(%d): %s\n", from.camera,
               !from.is_wanted() ? "Relinquishing Control"
               : from.is_alive() ? "Connection closed by host"
                                 : "Slave connection lost");
}

} // namespace

void read_camera(connection &from) {
    const ipcam_type *const type = ipcam_type_of(from.camera);
    const std::string &host = from.wanted.host;
    const std::size_t colon = host.find(':');
    // Looked up for each connection: cameras may move.
    const auto address = net_look_up("IPCAM", host.substr(0, colon));
    if (type == nullptr || !address) return;
    const std::string text = ip_text(*address) + (colon == host.npos ? "" : host.substr(colon));
    url_set_auth_profile("ipcam", text, type->user, type->password);
    if (type->family == IPCAM_TUNNELLED)
        read_tunnel(from, *type, text);
    else
        read_pages(from, *type, text);
}

} // namespace ipcams
