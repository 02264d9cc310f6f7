#include "pictures/images/images.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/times/times.h"
#include "store/record/record.h"
#include "vout/connections/feed.h"

#include <algorithm>

// Recorded as the monitor's own pictures, whichever camera they show, at the time of here.
void record_image(vout_connection &connection, const pic_struct &picture,
                  std::span<const std::uint8_t> content) {
    constexpr int segment_shift = 8; // the lower bits tell what kind of JPEG it is
    if (record_enabled_mask() == 0) return;
    const auto comment = static_cast<std::size_t>(picture.comment_length);
    for (const vout_route &route : connection_routes(connection, picture.camera)) {
        if (!vout_is_recorded(route.monitor)) continue;
        img_struct *const img = imgrequest_alloc_image_structure();
        if (img == nullptr) return;
        const img_ref made(img);
        pic_struct &header = *img_header(img);
        header = picture;
        header.camera = route.monitor + 1;
        header.type |= static_cast<std::uint32_t>(route.segment + 1) << segment_shift;
        time_ms(&header.time, &header.milliseconds);
        const auto room =
            img_make_room(img, bytes::as_text(content.first(comment)), content.size() - comment);
        if (room.empty()) return;
        std::ranges::copy(content.subspan(comment), room.begin());
        if (record_add(REC_DOMAIN_ALL, img) != 0)
            log_printf(LOG_DEBUG, "VOUTPUT2: record_image failed to write record request\n");
    }
}

void record_audio(const aud_header &sound, std::span<const std::uint8_t> coded) {
    if (record_enabled_mask() == 0 || sound.channel < 1 ||
        !vout_is_recorded(static_cast<int>(sound.channel) - 1))
        return;
    img_struct *const img = imgrequest_alloc_image_structure();
    if (img == nullptr) return;
    const img_ref made(img);
    aud_header header = sound;
    header.first_length = 0;
    header.length = static_cast<std::uint32_t>(coded.size());
    time_ms(&header.seconds, &header.milliseconds);
    const auto room = img_make_generic(img, aud_header_size + coded.size(), header.milliseconds);
    if (room.empty()) return;
    aud_header_store(header, room.data());
    std::ranges::copy(coded, room.subspan(aud_header_size).begin());
    if (record_add(REC_DOMAIN_ALL, img) != 0)
        log_printf(LOG_DEBUG, "VOUTPUT2: record_audio failed to write record request\n");
}
