/*
 * Finds connected pixels in two passes. The first cuts each line into runs, gives each run the
 * group of a run it touches in the line above, and joins groups that meet. The second goes over
 * the runs again and widens one box for each joined group. find_objects merges these boxes and
 * gives them empty region data.
 */
#include "analytics/blobs/blobs.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace {

// Pixels of one line that lie side by side.
struct run {
    int y, begin, end; // end: the first one behind
    // -1 until label has compared the run with the line above.
    int group;
};

// Groups that turn out to hang together; the lowest number stands for all.
class groups {
  public:
    int add() {
        parents_.push_back(static_cast<int>(parents_.size()));
        return parents_.back();
    }
    int find(int group) {
        while (parents_[at(group)] != group) {
            // Skips one step on the way up by pointing the group at its grandparent, which keeps
            // later searches short.
            parents_[at(group)] = parents_[at(parents_[at(group)])];
            group = parents_[at(group)];
        }
        return group;
    }
    void join(int one, int other) {
        // Only the lowest numbers of both groups are linked, the higher one below the lower. So
        // parents never have higher numbers than their children, and no circle can arise.
        one = find(one);
        other = find(other);
        parents_[at(std::max(one, other))] = std::min(one, other);
    }
    std::size_t count() const { return parents_.size(); }

  private:
    static std::size_t at(int group) { return static_cast<std::size_t>(group); }
    std::vector<int> parents_;
};

// Begins at the second pixel and stops before the last one, so that the side edges don't count.
void add_runs(const std::uint8_t *line, int y, int width, std::vector<run> &runs) {
    const std::uint8_t *const end = line + width - 1;
    for (const std::uint8_t *at = line + 1; at < end;) {
        const std::uint8_t *const begin =
            std::find_if(at, end, [](std::uint8_t pixel) { return pixel != 0; });
        if (begin == end) return;
        at = std::find(begin, end, 0);
        runs.push_back({y, static_cast<int>(begin - line), static_cast<int>(at - line), -1});
    }
}

} // namespace

namespace blobs {

std::vector<object_box> label(std::span<const std::uint8_t> map, int width, int height) {
    std::vector<run> runs;
    groups joined;
    std::size_t above = 0; // the first run of the line above
    std::size_t above_end = 0;
    for (int y = 1; y + 1 < height; ++y) {
        const std::size_t begin = runs.size();
        add_runs(&map[static_cast<std::size_t>(y) * static_cast<std::size_t>(width)], y, width,
                 runs);
        // Runs lie in order from left to right, so this only moves forward within a line. Runs
        // that end before the present one can't touch later ones either. As `end` is one behind, a
        // run of pixels 3 to 4 has end 5 and still touches one that begins at 5. A long run above
        // may touch several below, so the inner loop has its own index.
        std::size_t other = above;
        for (std::size_t i = begin; i < runs.size(); ++i) {
            run &own = runs[i];
            while (other < above_end && runs[other].end < own.begin) ++other;
            // Corners touch, too.
            for (std::size_t j = other; j < above_end && runs[j].begin <= own.end; ++j) {
                // The first run it touches gives the group; further ones only join theirs to it.
                // The number may not be the lowest, which the second pass looks up.
                if (own.group < 0)
                    own.group = runs[j].group;
                else
                    joined.join(own.group, runs[j].group);
            }
            if (own.group < 0) own.group = joined.add();
        }
        above = begin;
        above_end = runs.size();
    }

    // The box of each group, by its lowest number; -1 while it has none.
    std::vector<int> places(joined.count(), -1);
    std::vector<object_box> boxes;
    for (const run &each : runs) {
        int &place = places[static_cast<std::size_t>(joined.find(each.group))];
        if (place < 0) {
            place = static_cast<int>(boxes.size());
            boxes.push_back({each.begin, each.y, each.end - 1, each.y});
        }
        object_box &box = boxes[static_cast<std::size_t>(place)];
        box.x1 = std::min(box.x1, each.begin);
        box.x2 = std::max(box.x2, each.end - 1);
        // Runs come from top to bottom, so the first one sets y1 for good and the latest one is
        // always the lowest.
        box.y2 = each.y;
    }
    return boxes;
}

} // namespace blobs

std::vector<object_rect> find_objects(std::span<const std::uint8_t> map, int width, int height) {
    // Without its edges such a picture has no pixels left.
    if (width < 3 || height < 3) return {};
    const std::vector<object_box> boxes = blobs::merge(blobs::label(map, width, height));
    std::vector<object_rect> objects;
    objects.reserve(boxes.size());
    for (const object_box &each : boxes) objects.push_back({each, {}, {}, {}});
    return objects;
}
