// The clusters of one file, in order, found in the table as far as somebody has asked for them.
#pragma once

#include "fs/fat/space.h"

#include <cstdint>
#include <vector>

namespace fat {

class chain {
  public:
    chain() = default;
    // `length` clusters, as the file's size tells.
    chain(cluster first, std::uint32_t length) : first_(first), length_(length), stored_(length) {}

    cluster first() const { return first_; }
    std::uint32_t length() const { return length_; }

    // The clusters from `index` on that lie in a row, at most `wanted`. -OS_EBADFORMAT when the
    // table's chain ends before the file does.
    int find(fat_table &table, std::uint32_t index, std::uint32_t wanted, run &found);

    // New clusters at the end. What the medium already leads to isn't changed: the link from the
    // last stored cluster is written by `order`, when the new ones are safe.
    int append(fat_table &table, const run &added);
    // Forgets what lies behind.
    void cut(std::uint32_t length);

    // How many clusters the file's entry on the medium leads to.
    std::uint32_t stored() const { return stored_; }
    void all_stored() { stored_ = length_; }

  private:
    struct piece {
        std::uint32_t index;
        run clusters;
        std::uint32_t end() const { return index + clusters.count; }
    };
    std::uint32_t known() const { return pieces_.empty() ? 0 : pieces_.back().end(); }
    void add(const run &clusters);
    int learn(fat_table &table, std::uint32_t up_to);

    cluster first_ = 0;
    std::uint32_t length_ = 0;
    std::uint32_t stored_ = 0;
    std::vector<piece> pieces_;
    cluster mark_ = 0; // met again, it shows that the chain bites its own tail
};

} // namespace fat
