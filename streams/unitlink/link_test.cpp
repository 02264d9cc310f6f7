/*
 * Shows one link a row of packets after a loss and checks which of them it lets through. The cases
 * share the link's state, so their order counts: camera 2's last picture passes only because its
 * key picture came just before.
 */
#include "streams/unitlink/link.h"

#include "streams/packets/packets.h"

#include <gtest/gtest.h>

namespace {

std::vector<std::uint8_t> picture(int camera, int format) {
    return stream_picture_packet(STREAM_FOR_US, {.camera = camera, .vid_format = format}, "", {});
}

// Decoders would show torn pictures, and recordings keep them.
TEST(Links, VideosGoOnWithAKeyPictureWhereSomethingIsMissing) {
    // No stream is needed, as is_usable() looks only at the packet and the link's own marks.
    unitlink::unit_link link(nullptr);
    EXPECT_TRUE(link.is_usable(picture(2, PIC_MODE_H264_P)));
    link.has_lost_some();
    const struct {
        std::vector<std::uint8_t> packet;
        bool is_usable;
    } cases[] = {
        {picture(2, PIC_MODE_H264_P), false},
        {picture(3, PIC_MODE_JPEG_411), true},
        {stream_packet_make({.type = STREAM_SOUND, .camera = 2, .payload = {}}), true},
        {picture(2, PIC_MODE_H264_I), true},
        {picture(2, PIC_MODE_H264_P), true},
        {picture(4, PIC_MODE_MPEG4_P), false},
        {picture(99, PIC_MODE_H264_P), true}, // the reader refuses it
    };
    for (const auto &each : cases)
        EXPECT_EQ(link.is_usable(each.packet), each.is_usable) << &each - cases;
}

} // namespace
