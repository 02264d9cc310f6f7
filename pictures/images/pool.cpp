#include "pictures/images/pool.h"

#include <deque>
#include <new>

namespace images {

namespace {

// A record rests before it's used again: until then a second release finds it free.
constexpr std::size_t resting = 64;
constexpr std::size_t growth = 64;

std::mutex lock;
std::deque<record> all; // records keep their addresses while it grows
std::deque<record *> free_records;

} // namespace

record *take() try {
    std::lock_guard hold(lock);
    if (free_records.size() <= resting)
        for (std::size_t i = 0; i < growth; ++i) free_records.push_back(&all.emplace_back());
    record *const taken = free_records.front();
    free_records.pop_front();
    return taken;
} catch (const std::bad_alloc &) {
    return nullptr;
}

void give_back(record &img) {
    std::lock_guard hold(lock);
    free_records.push_back(&img); // has had the room before
}

} // namespace images
