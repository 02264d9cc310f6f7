// For sensors that don't tell how bright they find the picture: one is grabbed a few times a second
// while the lens needs it.
#include "cameras/lens/internal.h"

#include "cameras/frontend/frontend.h"
#include "cameras/grab/img_grab.h"
#include "platform/chip/chip.h"

#include <algorithm>

namespace lens {

namespace {

constexpr int window_width = 640;
constexpr int window_height = 360;

// While is_on_its_way is set, the request and the memory belong to the grab; the control's thread
// must not touch them.
struct {
    img_grab request;
    std::byte *memory = nullptr;
    std::atomic<bool> is_on_its_way{false};
    std::atomic<int> brightness{-1};
    std::uint32_t last = 0;
} picture;

// The upper left corner of the window.
std::pair<int, int> corner(int width, int height) {
    const int middle_x = width / 2;
    const int middle_y = height / 2;
    switch (set.mean_area) {
    case 1: return {0, 0};
    // The window starts at the middle unless it would then stick out: a width of 1280 gives 640,
    // but 720 gives 80 instead of 360.
    case 2: return {std::min(middle_x, width - window_width), 0};
    case 3: return {0, std::min(middle_y, height - window_height)};
    case 4:
        return {std::min(middle_x, width - window_width),
                std::min(middle_y, height - window_height)};
    default: return {middle_x - window_width / 2, middle_y - window_height / 2};
    }
}

// The luma of every eighth pixel in every fourth line.
int mean_of(const img_grab &grabbed) {
    const auto [left, top] = corner(grabbed.pixels, grabbed.lines);
    int sum = 0;
    int samples = 0;
    for (int y = top; y < top + window_height; y += 4)
        for (int x = left; x < left + window_width; x += 8, ++samples)
            sum += std::to_integer<int>(picture.memory[y * grabbed.line_bytes + 2 * x + 1]);
    // There are always 80 times 90 samples, so the division has no zero case. A mean luma of 128
    // becomes 100, and 58 becomes 45, the default target.
    return sum / samples * 100 / 128;
}

void request_picture() {
    constexpr std::uint32_t period_ms = 200;
    if (picture.is_on_its_way || timer_ticks_since(picture.last) < period_ms) return;
    // Noted before the checks, so a failed attempt also waits for the next period.
    picture.last = timer_get_ticks();
    img_grab &request = picture.request;
    // The picture must be larger than the window, or corner could give a negative position.
    if (dmsd_get_max_res(0, 0, &request.pixels, &request.lines) != 0 ||
        request.pixels <= window_width || request.lines <= window_height)
        return;
    request.line_bytes = 2 * request.pixels;
    if (picture.memory == nullptr)
        picture.memory = static_cast<std::byte *>(
            chip::arena_allocate(static_cast<std::size_t>(request.line_bytes * request.lines)));
    if (picture.memory == nullptr) return;
    request.buffers[0] = picture.memory;
    request.callback = [](img_grab *done) {
        // The mean is taken before the flag falls, because the next request may then overwrite the
        // memory.
        if (done->result == IMG_GRAB_DONE) picture.brightness = mean_of(*done);
        picture.is_on_its_way = false;
    };
    // Set before asking, as the callback may come before the call returns; a refused request must
    // clear it, or no other would follow.
    picture.is_on_its_way = true;
    if (img_grab_request(&request, 1) != 0) picture.is_on_its_way = false;
}

} // namespace

std::optional<int> measure_picture() {
    request_picture();
    const int brightness = picture.brightness;
    return brightness >= 0 ? std::optional(brightness) : std::nullopt;
}

} // namespace lens
