#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "vout/connections/internal.h"

#include <algorithm>
#include <cstring>

namespace {

bool is_whole(const pic_struct &header, std::size_t size) {
    return header.comment_length >= 0 && header.size >= 0 &&
           pic_header_size + static_cast<std::size_t>(header.comment_length) +
                   static_cast<std::size_t>(header.size) <=
               size;
}

// How a picture came here, for its private areas.
std::uint32_t flags_of(const vout_connection &connection) {
    constexpr std::uint32_t is_still = 0x40000;
    const std::uint32_t still = connection.is_one_shot ? is_still : 0;
    switch (connection.type) {
    case VOUT2_REMOTE_LIVE: return PIC_FROM_OTHER_UNIT | still;
    case VOUT2_LOCAL_REPLAY: return PIC_FROM_REPLAY | still;
    case VOUT2_REMOTE_REPLAY: return PIC_FROM_OTHER_UNIT | PIC_FROM_REPLAY | still;
    default: return still;
    }
}

// A picture on its way to one segment.
struct delivery {
    std::shared_ptr<vout_connection> connection;
    vout_route route;
};

bool is_still_routed(const vout_decode &request) {
    const auto &[connection, route] = *static_cast<const delivery *>(request.argument);
    const auto list = vout_connections.lock();
    return std::ranges::find(connection->routes, route) != connection->routes.end();
}

// What follows builds on a picture that the decoder doesn't have.
void wait_for_key_picture(vout_connection &connection, int camera) {
    if (camera > 0 && camera <= 64 &&
        (connection.got_iframe_mask.fetch_and(~(mask64{1} << (camera - 1))) >> (camera - 1) & 1))
        log_printf(LOG_DEBUG, "VOUTPUT2: decode_fs_callback, clearing bit %d in got_iframe_mask\n",
                   camera - 1);
}

void decoded(int, int, int camera, void *argument, int status) {
    const std::unique_ptr<delivery> done(static_cast<delivery *>(argument));
    vout_connection &connection = *done->connection;
    // Those that came while the monitor changed count as halted.
    if (status == FSTO_HALTED || status == FSTO_NOT_DECODED)
        wait_for_key_picture(connection, camera);
    --connection.queued;
    os_event_flag_set(&connection.events, connection_decoded, OS_EVENT_OR);
}

} // namespace

std::vector<vout_route> connection_routes(vout_connection &connection, int camera) {
    const auto list = vout_connections.lock();
    std::vector<vout_route> found;
    std::ranges::copy_if(connection.routes, std::back_inserter(found), [camera](const auto &each) {
        return camera == 0 || each.camera == 0 || each.camera == camera;
    });
    return found;
}

int connection_deliver(vout_connection &connection, pic_buffer *buffer, std::uint32_t timestamp,
                       const char *site) {
    constexpr std::uint32_t origin_flags = 0x4C000;
    auto &header = *reinterpret_cast<pic_struct *>(buffer->memory);
    if (!is_whole(header, buffer->size)) {
        release_pic_buffer(buffer);
        return -1;
    }
    header.flags = (header.flags & ~origin_flags) | flags_of(connection);
    int result = 0;
    const std::vector<vout_route> routes = connection_routes(connection, header.camera);
    if (routes.empty()) wait_for_key_picture(connection, header.camera);
    for (const vout_route &route : routes) {
        if (connection.is_stopped) break;
        vout_forget_status(route.monitor, route.segment);
        retain_pic_buffer(buffer);
        ++connection.queued;
        vout_decode request = {.monitor = route.monitor,
                               .segment = route.segment,
                               .buffer = buffer,
                               .timestamp = timestamp,
                               .lens = connection_lens(connection, header.camera),
                               .is_wanted = is_still_routed,
                               .done = decoded,
                               .argument = new delivery{connection.shared_from_this(), route}};
        strncpy_term(request.site, site != nullptr ? site : "");
        if (vout_queue_decode(request) != 0) result = -1;
    }
    release_pic_buffer(buffer);
    return result;
}

void connection_wait_decoded(vout_connection &connection) {
    while (connection.queued > 0)
        OS_EVENT_FLAG_WAIT(&connection.events, connection_decoded, OS_EVENT_ANY | OS_EVENT_CONSUME,
                           nullptr);
}

void connection_show_status(vout_connection &connection, const char *file, int camera) {
    constexpr int delay_ms = 2000;
    if (connection.is_one_shot) return;
    for (const vout_route &route : connection_routes(connection, camera))
        vout_show_status({.monitor = route.monitor,
                          .segment = route.segment,
                          .camera = route.camera,
                          .file = file,
                          .delay_ms = delay_ms});
}

void connection_pass_data(vout_connection &connection, std::span<const std::byte> bytes) {
    for (const vout_route &route : connection_routes(connection))
        vout_pass_data(route.monitor, route.segment, connection.words, bytes);
}
