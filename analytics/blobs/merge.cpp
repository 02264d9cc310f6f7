// Snow makes thousands of specks, and looking at every pair would keep all other cameras waiting.
// So small boxes lie in a grid, where a box only looks around itself.
#include "analytics/blobs/blobs.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int cell = 8;       // pixels
constexpr int small_half = 8; // half the size of boxes that lie in the grid

struct place {
    int x, y; // the middle
    int half_width, half_height;

    // Halves are rounded down: a box from 10 to 13 has a half of 2 and its middle at 12. A box one
    // pixel wide has a half of 0, so two of these touch only in the same column.
    explicit place(const object_box &box)
        : half_width(box.width() >> 1), half_height(box.height() >> 1) {
        x = box.x1 + half_width;
        y = box.y1 + half_height;
    }
    bool touches(const place &other) const {
        return std::abs(x - other.x) <= half_width + other.half_width &&
               std::abs(y - other.y) <= half_height + other.half_height;
    }
    // The longer side decides: up to 17 pixels both ways is small, as 17 >> 1 is 8.
    bool is_small() const { return std::max(half_width, half_height) <= small_half; }
};

constexpr int none = -1;

// The boxes that nobody has taken yet, each list in the order of the boxes.
class waiting_boxes {
  public:
    explicit waiting_boxes(const std::vector<object_box> &boxes) : taken_(boxes.size()) {
        for (const object_box &box : boxes) {
            places_.emplace_back(box);
            columns_ = std::max(columns_, places_.back().x / cell + 1);
            rows_ = std::max(rows_, places_.back().y / cell + 1);
        }
        // Only now is the number of columns final, and cell_of depends on it. The middles must not
        // be negative, or they would lie outside the grid.
        cells_.resize(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(rows_));
        // Going up by number leaves each list sorted, which lets first_in stop early.
        for (int i = 0; i < static_cast<int>(places_.size()); ++i) {
            const place &own = places_[at(i)];
            (own.is_small() ? cells_[cell_of(own.x / cell, own.y / cell)] : large_).push_back(i);
        }
    }

    bool is_taken(int box) const { return taken_[at(box)]; }
    void take(int box) { taken_[at(box)] = true; }

    // The first one that touches.
    int find(const place &grown) {
        // A small box has a half of at most 8, so its middle must lie within this reach if it
        // touches. With a half of 3 and its middle at 50, the grown box reaches from 39 to 61, and
        // cells 4 to 7 are enough.
        const int reach_x = grown.half_width + small_half;
        const int reach_y = grown.half_height + small_half;
        const int left = std::max(grown.x - reach_x, 0) / cell;
        // A grown box may reach beyond the last cell that holds a middle.
        const int right = std::min((grown.x + reach_x) / cell, columns_ - 1);
        const int bottom = std::min((grown.y + reach_y) / cell, rows_ - 1);
        const int top = std::max(grown.y - reach_y, 0) / cell;

        // One that has grown over many cells touches most of those that come next.
        const int near = find_among_next((right - left + 1) * (bottom - top + 1), grown);
        // These are looked at in order from the first waiting box, so a hit is the lowest number
        // of all and the lists needn't be asked. A miss costs no more looks than there are cells
        // to search.
        if (near != none) return near;
        // Starts with a number behind the last box, for nothing found. Each list then only looks
        // for something lower, so the result is the first box in order, whichever cell it lies in.
        int best = first_in(large_, grown, static_cast<int>(places_.size()));
        for (int row = top; row <= bottom; ++row)
            for (int column = left; column <= right; ++column)
                best = first_in(cells_[cell_of(column, row)], grown, best);
        return best < static_cast<int>(places_.size()) ? best : none;
    }

  private:
    struct list {
        std::vector<int> boxes;
        std::size_t begin = 0; // those before are taken
        void push_back(int box) { boxes.push_back(box); }
    };

    static std::size_t at(int index) { return static_cast<std::size_t>(index); }
    std::size_t cell_of(int column, int row) const { return at(row * columns_ + column); }

    int find_among_next(int count, const place &grown) {
        const int size = static_cast<int>(places_.size());
        while (next_ < size && taken_[at(next_)]) ++next_;
        // Counts from the first waiting box and passes over taken ones, which use up the count
        // too.
        for (int box = next_; box < std::min(next_ + count, size); ++box)
            if (!taken_[at(box)] && places_[at(box)].touches(grown)) return box;
        return none;
    }

    int first_in(list &all, const place &grown, int best) {
        while (all.begin < all.boxes.size() && taken_[at(all.boxes[all.begin])]) ++all.begin;
        // The numbers rise, so behind the best one so far there is nothing better.
        for (std::size_t i = all.begin; i < all.boxes.size() && all.boxes[i] < best; ++i) {
            const int box = all.boxes[i];
            if (!taken_[at(box)] && places_[at(box)].touches(grown)) return box;
        }
        return best;
    }

    std::vector<place> places_;
    std::vector<char> taken_;
    std::vector<list> cells_;
    list large_;
    int columns_ = 1, rows_ = 1;
    int next_ = 0; // those before are taken
};

} // namespace

namespace blobs {

// Each waiting box in turn grows until nothing that waits touches it, so the results are in the
// order of their first boxes. One that is finished isn't looked at again, even if a later one
// grows into it.
std::vector<object_box> merge(const std::vector<object_box> &boxes) {
    waiting_boxes waiting(boxes);
    std::vector<object_box> merged;
    for (int i = 0; i < static_cast<int>(boxes.size()); ++i) {
        if (waiting.is_taken(i)) continue;
        // Must come before the search, or the box would find itself.
        waiting.take(i);
        object_box grown = boxes[static_cast<std::size_t>(i)];
        // Asks again after each box, with the new size: growing may reach boxes that didn't touch
        // before, even ones with lower numbers than the last.
        for (int other = waiting.find(place(grown)); other != none;
             other = waiting.find(place(grown))) {
            waiting.take(other);
            const object_box &box = boxes[static_cast<std::size_t>(other)];
            grown.x1 = std::min(grown.x1, box.x1);
            grown.y1 = std::min(grown.y1, box.y1);
            grown.x2 = std::max(grown.x2, box.x2);
            grown.y2 = std::max(grown.y2, box.y2);
        }
        merged.push_back(grown);
    }
    return merged;
}

} // namespace blobs
