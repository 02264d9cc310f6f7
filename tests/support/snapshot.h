// A raw picture of camera 1, straight from the grab engine: one field of a decoder, the whole
// picture of a sensor.
#pragma once

#include "cameras/frontend/frontend.h"
#include "cameras/grab/img_grab.h"
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"

#include <cstring>
#include <vector>

#include <gtest/gtest.h>

// Grabs one picture while it is being constructed: asks for the largest size, lets the grab engine
// fill a buffer from the chip's arena, moves the clock on until the answer has come, and copies
// the bytes out before the buffer is freed. line() and brightness() read that copy.
struct snapshot {
    int width = 0, height = 0;
    std::vector<std::byte> bytes;

    snapshot() {
        EXPECT_EQ(dmsd_get_max_res(0, 0, &width, &height), 0);
        // Two bytes for a pixel: 720 by 240 need 345,600.
        bytes.resize(std::size_t{2} * static_cast<std::size_t>(width * height));
        auto *const memory = static_cast<std::byte *>(chip::arena_allocate(bytes.size()));
        img_grab request;
        request.fields = IMG_GRAB_FIRST_FIELD;
        request.lines = height;
        request.pixels = width;
        request.line_bytes = 2 * width;
        request.buffers[0] = memory;
        int answers = 0;
        // The request and this counter end with the constructor, so the answer has to come before
        // that.
        request.context = &answers;
        request.callback = [](img_grab *done) { ++*static_cast<int *>(done->context); };
        EXPECT_EQ(img_grab_request(&request, 1), 0);
        kernel::advance(1500);
        EXPECT_EQ(answers, 1);
        EXPECT_EQ(request.result, IMG_GRAB_DONE);
        std::memcpy(bytes.data(), memory, bytes.size());
        chip::arena_free(memory);
    }

    const std::byte *line(int y) const {
        return bytes.data() + std::size_t{2} * static_cast<std::size_t>(y * width);
    }
    // The mean luma above black.
    double brightness() const {
        double sum = 0;
        // Luma is every second byte, beginning with the second; black is 16.
        for (std::size_t at = 1; at < bytes.size(); at += 2)
            sum += std::to_integer<int>(bytes[at]) - 16;
        // Half of the bytes are luma, hence the 2: lumas of 26 and 36 in four bytes give 2 * 30 /
        // 4 = 15.
        return 2 * sum / static_cast<double>(bytes.size());
    }
};
