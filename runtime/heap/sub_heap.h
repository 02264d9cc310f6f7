// One piece of memory, carved into blocks. What is free and what isn't stands outside the piece,
// where an overrun can't reach it.
#pragma once

#include <cstddef>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>

struct sub_heap {
  public:
    struct block {
        std::size_t size;
        bool is_free;
    };
    struct figures {
        std::size_t free;
        std::size_t least_free; // ever
    };

    sub_heap(std::string heap_name, std::byte *area, std::size_t area_size);

    const std::string name;
    const std::size_t size;

    // The smallest free block that is large enough. Null when there is none.
    std::byte *allocate(std::size_t bytes);
    void release(std::byte *allocated);

    figures free_bytes();
    std::map<std::byte *, block> all_blocks();

  private:
    using place = std::map<std::byte *, block>::iterator;
    void mark_free(place which);
    void mark_taken(place which);

    std::mutex lock_;
    std::map<std::byte *, block> blocks_;                // by address, without gaps
    std::set<std::pair<std::size_t, std::byte *>> free_; // by size
    figures free_bytes_;
};
