#include "board/display/display.h"

#include <algorithm>

int plat_fsto_scale_hook() {
    return -1;
}
int plat_fsto_port_ready() {
    return -1;
}
int plat_fsto_port_active() {
    return -1;
}
int plat_bosd_lock() {
    return 0;
}

int plat_max_output_res(int *width, int *height) {
    *width = 1280;
    *height = 720;
    return 0;
}

void disp_queue_append(display_segment &segment, display_links &buffer, int field) {
    display_queue &queue = segment.fields.at(field);
    buffer.next.at(field) = nullptr;
    (queue.tail != nullptr ? queue.tail->next.at(field) : queue.head) = &buffer;
    queue.tail = &buffer;
    buffer.queued_count = buffer.queued_count + 1;
}

bool disp_segment_active(const display_segment &segment) {
    return segment.source != nullptr && segment.queued < 2;
}

bool disp_deint_field_ok(bool deinterlacing, int mode) {
    return deinterlacing && (mode == 0 || mode == 2);
}

void disp_block_average(std::uint8_t *start, int block_width, int block_height, int sample_step,
                        int line_step, int width, int height) {
    if (block_width <= 0 || block_height <= 0) return;
    const auto for_each_sample = [&](int left, int top, auto work) {
        for (int y = top; y < std::min(top + block_height, height); ++y)
            for (int x = left; x < std::min(left + block_width, width); ++x)
                work(start[std::ptrdiff_t{y} * line_step + std::ptrdiff_t{x} * sample_step]);
    };
    for (int top = 0; top < height; top += block_height)
        for (int left = 0; left < width; left += block_width) {
            std::uint32_t sum = 0;
            std::uint32_t count = 0;
            for_each_sample(left, top, [&](std::uint8_t sample) { sum += sample, ++count; });
            const auto mean = static_cast<std::uint8_t>(sum / count);
            for_each_sample(left, top, [&](std::uint8_t &sample) { sample = mean; });
        }
}
