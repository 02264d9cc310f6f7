/*
 * Feeds twelve channels and counts the picture buffers in use after each step, so that a picture
 * that isn't released shows at once. Each picture carries a camera number, which the test reads
 * back from the DMA link to see what was sent and in which order. Pictures stay queued only after
 * the link has been started.
 */
#include "vout/multiplexer/multiplexer.h"

#include "board/dma/dma.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"

#include <array>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr unsigned dma_channel = 5;

int in_use() {
    int segments = 0;
    dispbuff_get_stats(nullptr, &segments, nullptr);
    return segments;
}

DISP_BUFF *make_picture(int camera) {
    DISP_BUFF *const buffer = dispbuff_allocate_size(128 * 4);
    buffer->camera = camera;
    buffer->width = 64;
    buffer->lines = 4;
    buffer->stride = 128;
    return buffer;
}

// The camera of the next picture on the link; 0 when nothing is sent.
int receive() {
    int camera = 0;
    const auto take_header = [&](unsigned, std::span<const std::byte> row) {
        camera = std::to_integer<int>(row[4]);
    };
    // One picture takes two drains: the first yields the row with the camera in byte 4, the rows
    // of the second are ignored.
    if (!dma::drain(dma_channel, take_header)) return 0;
    kernel::settle();
    dma::drain(dma_channel, nullptr);
    kernel::settle();
    return camera;
}

TEST(Multiplexer, ChannelsTakeTurnsAndEveryPictureIsReleased) {
    dma::attach();
    dma_exec_init();
    dispbuff_init(40);
    std::array<vmux_channel, 12> channels;
    vmux_display_enqueue(make_picture(1), &channels[0]);
    EXPECT_EQ(in_use(), 0) << "without a link";

    vmux_start(dma_channel);
    // Cameras count from 1, since a 0 from receive ends the loop below.
    for (std::size_t n = 0; n < channels.size(); ++n)
        vmux_display_enqueue(make_picture(static_cast<int>(n) + 1), &channels[n]);
    EXPECT_EQ(in_use(), 11) << "one is under way, ten wait";
    vmux_display_enqueue(make_picture(30), &channels[3]);
    EXPECT_EQ(in_use(), 11) << "the newer picture takes the older one's place";
    std::vector<int> received;
    while (const int camera = receive()) received.push_back(camera);
    // Camera 30 comes in the turn of 4, which it replaced; 12 isn't sent, as only eleven buffers
    // stayed in use.
    EXPECT_EQ(received, (std::vector<int>{1, 2, 3, 30, 5, 6, 7, 8, 9, 10, 11}));
    EXPECT_EQ(in_use(), 0);
    EXPECT_EQ(vmux_get_counts().dropped, 2);
}

} // namespace
