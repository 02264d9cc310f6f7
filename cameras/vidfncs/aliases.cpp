#include "cameras/vidfncs/aliases.h"

#include <algorithm>

namespace vidfncs {

int number_cameras(mask64 cameras, int first, std::span<std::int32_t> aliases) {
    int next = first;
    for (std::size_t i = 0; i < aliases.size(); ++i)
        aliases[i] = mask64_test_bit(cameras, static_cast<unsigned>(i)) ? next++ : 0;
    return next > first ? next - 1 : 0;
}

alias_range range_of(std::span<const std::int32_t> aliases) {
    alias_range range;
    for (std::size_t i = 0; i < aliases.size(); ++i) {
        const int alias = aliases[i];
        if (alias <= 0) continue; // -1 was never set
        mask64_set_bit(range.cameras, static_cast<unsigned>(i));
        range.first = range.first == 0 ? alias : std::min(range.first, alias);
        range.last = std::max(range.last, alias);
    }
    return range;
}

} // namespace vidfncs
