/*
 * Keeps a file's clusters as runs in memory and reads the table only as far as a caller needs.
 * find and append go through learn, which hands each new cluster to add, where neighbours join
 * into one run. cut shortens what is remembered and leaves the table alone.
 */
#include "fs/fat/chain.h"

#include <algorithm>
#include <bit>

namespace fat {

void chain::add(const run &clusters) {
    if (!pieces_.empty() && pieces_.back().clusters.end() == clusters.first) {
        pieces_.back().clusters.count += clusters.count;
    } else {
        pieces_.push_back({known(), clusters});
    }
}

// Follows the table until `up_to` clusters are known.
int chain::learn(fat_table &table, std::uint32_t up_to) {
    if (pieces_.empty() && up_to > 0) {
        if (!table.holds(first_)) return -OS_EBADFORMAT;
        add({first_, 1});
    }
    while (known() < up_to) {
        const std::int64_t next = table.get(pieces_.back().clusters.end() - 1);
        if (next < 0) return static_cast<int>(next);
        // A chain that ends too early fails here too. With 5, 6, 7 and back to 6, the mark is set
        // on 6 as the second cluster and met after the third.
        if (!table.holds(static_cast<cluster>(next)) || next == mark_) return -OS_EBADFORMAT;
        add({static_cast<cluster>(next), 1});
        // Moved on at ever longer distances, the mark comes to lie on any circle there is.
        if (std::has_single_bit(known())) mark_ = static_cast<cluster>(next);
    }
    return 0;
}

int chain::find(fat_table &table, std::uint32_t index, std::uint32_t wanted, run &found) {
    if (index >= length_) return -OS_EBADFORMAT;
    const std::uint32_t end = index + std::min(length_ - index, wanted);
    if (const int status = learn(table, end); status < 0) return status;
    // The last run that begins at or before `index` holds it. With 8 clusters in runs {5, 4} and
    // {12, 4}, index 5 gives at most {13, 3}.
    const auto holder = std::ranges::upper_bound(pieces_, index, {}, &piece::index) - 1;
    found = {holder->clusters.first + (index - holder->index),
             std::min(end, holder->end()) - index};
    return 0;
}

int chain::append(fat_table &table, const run &added) {
    if (const int status = learn(table, length_); status < 0) return status;
    if (length_ == 0) {
        first_ = added.first;
    } else if (length_ > stored_) {
        // The medium doesn't lead to this cluster yet, so its link is written at once, and before
        // add, so that a failure leaves the chain as it was.
        const cluster last = pieces_.back().clusters.end() - 1;
        if (const int status = table.put(last, added.first); status < 0) return status;
    }
    add(added);
    length_ += added.count;
    return 0;
}

void chain::cut(std::uint32_t length) {
    while (!pieces_.empty() && pieces_.back().index >= length) pieces_.pop_back();
    if (!pieces_.empty() && pieces_.back().end() > length)
        pieces_.back().clusters.count = length - pieces_.back().index;
    length_ = length;
    stored_ = std::min(stored_, length);
    if (length == 0) first_ = 0;
}

} // namespace fat
