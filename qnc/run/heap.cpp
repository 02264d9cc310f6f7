// What scripts get from "malloc". The list of blocks stands outside their memory, where they can't
// spoil it. A freed block keeps its bytes until somebody else gets it: stored programs read on in a
// list that they are freeing.
#include "qnc/run/block.h"

#include <algorithm>
#include <atomic>
#include <iterator>

namespace {

constexpr std::size_t most_of_run = 16 << 20, most_of_all = 64 << 20;
constexpr std::size_t step = 16;        // blocks begin at multiples of it
constexpr std::size_t cost = 128;       // what a block costs outside the script's memory
constexpr std::size_t growth = 1 << 16; // at least

std::atomic<std::size_t> heap_of_all{0};

} // namespace

memory_block::~memory_block() {
    heap_of_all -= heap_size_;
}

// Adds free memory at the end: more than asked for while there is plenty, since all of it moves.
// Everybody gets a first piece, however much others have: an alarm's script has arguments.
bool memory_block::grow(std::size_t size) {
    const std::size_t spent = heap_size_ + heap_.size() * cost;
    if (spent + size > most_of_run) return false;
    const auto take = [](std::size_t wanted, bool is_due) {
        if (heap_of_all.fetch_add(wanted) + wanted <= most_of_all || is_due) return true;
        heap_of_all -= wanted;
        return false;
    };
    const bool is_first = heap_size_ == 0 && size <= growth;
    std::size_t more = std::min(std::max({size, growth, heap_size_ / 2}), most_of_run - spent);
    more = more / step * step;
    if (!take(more, is_first)) {
        more = size;
        if (!take(more, false)) return false;
    }
    heap_size_ += more;
    const auto end = static_cast<qnc_address>(bytes_.size());
    bytes_.reserve(bytes_.size() + more); // and no more
    bytes_.resize(bytes_.size() + more);
    make_free(heap_.emplace(end, extent{static_cast<std::uint32_t>(more)}).first);
    return true;
}

// Together with free neighbours.
memory_block::extents::iterator memory_block::make_free(extents::iterator place) {
    place->second.is_used = false;
    if (const auto next = std::next(place); next != heap_.end() && !next->second.is_used) {
        place->second.size += next->second.size;
        free_.erase({next->second.size, next->first});
        heap_.erase(next);
    }
    if (place != heap_.begin() && !std::prev(place)->second.is_used) {
        const auto before = std::prev(place);
        free_.erase({before->second.size, before->first});
        before->second.size += place->second.size;
        heap_.erase(place);
        place = before;
    }
    free_.emplace(place->second.size, place->first);
    return place;
}

qnc_address memory_block::allocate(std::size_t size) {
    if (size >= most_of_run) return 0;
    // One byte more than asked for: texts are often forgotten their NUL.
    const auto needed = static_cast<std::uint32_t>((size + step) / step * step);
    auto fits = free_.lower_bound({needed, 0});
    if (fits == free_.end()) {
        std::size_t there = 0;
        if (!heap_.empty() && !heap_.rbegin()->second.is_used) there = heap_.rbegin()->second.size;
        if (!grow(needed - there)) return 0;
        fits = free_.lower_bound({needed, 0});
        if (fits == free_.end()) return 0;
    }
    const auto place = heap_.find(fits->second);
    free_.erase(fits);
    const std::uint32_t rest = place->second.size - needed;
    place->second = {needed, true};
    if (rest > 0) {
        heap_.emplace(place->first + needed, extent{rest});
        free_.emplace(rest, place->first + needed);
    }
    return place->first;
}

void memory_block::release(qnc_address address) {
    const auto place = heap_.find(address);
    if (place != heap_.end() && place->second.is_used) make_free(place);
}
