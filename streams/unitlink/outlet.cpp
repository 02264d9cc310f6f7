/*
 * Collects what is to go to the peer by one way: texts stored of his cameras first, then packets
 * written to that way's image stream. The constructor opens the stream and listens for texts,
 * next() hands out one packet at a time, and sent() adds up their lengths for a report each
 * minute. send_to_peer() is the writing end and does nothing when it finds no such stream.
 */
#include "streams/unitlink/internal.h"

#include "fs/posix/posix.h"
#include "pictures/buffqueue/buffqueue.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/listeners/listeners.h"
#include "streams/packets/packets.h"

#include <algorithm>

namespace unitlink {

namespace {

const char *path_of(stream_kind way) {
    return way == STREAM_UDP ? "/stream/udp/image" : "/stream/ip/image";
}

} // namespace

// It is opened for both sides: so it takes packets from the first one on, whoever writes them.
outlet::outlet(stream_kind way)
    : way_(way), writer_(posix::open(path_of(way), posix::WRONLY)),
      reader_(posix::open(path_of(way), posix::RDONLY)), last_report_(timer_get_ticks()) {
    // stream_ stays null then, so is_open() is false; the destructor closes whichever side did
    // open.
    if (writer_ < 0 || reader_ < 0) return;
    stream_status status{.value = stream_room};
    posix::ioctl(reader_, STREAM_IOCTL_SET_SIZE, &status);
    posix::ioctl(reader_, STREAM_IOCTL_PURGE, &status); // what the last peer didn't get
    posix::ioctl(reader_, STREAM_IOCTL_GET_OBJECT, &stream_);
    // Without a listener the pictures still flow, only the texts are left out.
    if (fs_text_listener_add(&texts_) != 0) texts_ = -1;
}

outlet::~outlet() {
    if (texts_ >= 0) fs_text_listener_remove(texts_);
    for (const int each : {reader_, writer_})
        if (each >= 0) posix::close(each);
}

stream_bytes outlet::next(int patience_ms) {
    // Texts are looked for without waiting. One that comes while stream_take() waits is sent with
    // the next call.
    if (stream_bytes text = next_text()) return text;
    return stream_take(stream_, patience_ms);
}

stream_bytes outlet::next_text() const {
    img_ref text;
    while (texts_ >= 0 && buffqueue_read(texts_, &text, nullptr) > 0) {
        pic_struct header = *text->picture;
        // The peer knows the camera by his own number, so the header is rewritten, in a copy of
        // the stored bytes.
        header.camera = peer_camera(way_, header.camera);
        if (header.vid_format != PIC_MODE_XML || header.camera == 0) continue;
        std::vector<std::uint8_t> stored(text->stored.begin(), text->stored.end());
        pic_header_store(std::span(stored).first<pic_header_size>(), header);
        auto made = stream_packet_make({.type = STREAM_CAMERA, .camera = 0, .payload = stored});
        // Filled up with zeros to a multiple of four: 101 bytes become 104.
        made.resize((made.size() + 3) / 4 * 4);
        if (made.size() <= longest_packet)
            return std::make_shared<const std::vector<std::uint8_t>>(std::move(made));
    }
    return nullptr;
}

void outlet::sent(std::size_t length) {
    constexpr std::uint32_t minute = 60'000;
    constexpr std::uint64_t few = 76'800; // bytes in that time
    sent_ += length;
    if (timer_ticks_since(last_report_) < minute) return;
    stream_status level;
    posix::ioctl(reader_, STREAM_IOCTL_GET_SPACE, &level);
    // Limited to stream_room, or the share in use could fall below 0%.
    const std::size_t free = std::min<std::size_t>(level.value, stream_room);
    // Bits a second over the minute: 76'800 bytes give 10'240, and anything above is logged in
    // units of 1024.
    const std::uint64_t bits = sent_ * 8 / 60;
    log_printf(LOG_DEBUG, "IP_STREAMS: Stream buffer used %d%%, TX %d %sb/s\n",
               static_cast<int>(100 - free * 100 / stream_room),
               static_cast<int>(sent_ > few ? bits / 1024 : bits), sent_ > few ? "k" : "");
    sent_ = 0;
    last_report_ = timer_get_ticks();
    follow_peer_clock();
}

void send_to_peer(stream_kind way, std::span<const std::uint8_t> packet) {
    if (const stream_ref stream = stream_find(way, -1, "image")) stream_write(stream, packet);
}

} // namespace unitlink
