// Segments that lie over others, as a small picture in a large one.
#include "vout/display/internal.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

namespace displaying {

namespace {

// The last picture of each segment that may lie over another one. It is drawn again after what is
// behind it. The task's.
std::array<DISP_BUFF *, display_segments> in_front{};

bool meet(const disp_area &a, const disp_area &b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.lines && b.y < a.y + a.lines;
}

void keep_or_free(int segment, DISP_BUFF *buffer) {
    const bool may_be_in_front = buffer->plane == 0 && (buffer->display_mode & DISPLAY_CLEAR) == 0;
    DISP_BUFF *const before = std::exchange(in_front[segment], may_be_in_front ? buffer : nullptr);
    if (before != nullptr) dispbuff_free(before, true);
    if (!may_be_in_front) dispbuff_free(buffer, true);
}

} // namespace

bool draw_due_pictures(const image_descriptor &frame, bool interlaced) {
    std::vector<disp_area> covered; // areas where segments in front have to be drawn again
    bool any = false;
    const auto show = [&](int segment, DISP_BUFF *buffer) {
        draw(segment, *buffer, frame, interlaced);
        if (buffer->plane > 0) covered.push_back(buffer->shown);
        keep_or_free(segment, buffer);
        any = true;
    };
    for (int segment = 0; segment < display_segments; ++segment)
        while (DISP_BUFF *const clear = take_clear(segment)) show(segment, clear);

    std::vector<std::pair<int, DISP_BUFF *>> due;
    for (int segment = 0; segment < display_segments; ++segment)
        if (DISP_BUFF *const picture = take_due(segment)) due.emplace_back(segment, picture);
    std::ranges::stable_sort(due, std::ranges::greater(),
                             [](const auto &each) { return each.second->plane; });
    for (const auto &[segment, picture] : due) show(segment, picture);

    for (int segment = 0; segment < display_segments; ++segment) {
        const DISP_BUFF *const picture = in_front[segment];
        const auto is_hidden = [&](const disp_area &area) { return meet(area, picture->shown); };
        if (picture != nullptr && std::ranges::any_of(covered, is_hidden))
            draw(segment, *picture, frame, interlaced);
    }
    return cover_new_areas(frame) || any;
}

} // namespace displaying
