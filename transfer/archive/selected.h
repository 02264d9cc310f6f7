// Inside transfer/archive: the pictures and sound of chosen cameras, put together in partitions
// that the store keeps free for archives.
//
// For the archives' task.
#pragma once

#include "transfer/archive/entries.h"

#include <functional>

namespace archives {

// Whether the unit has such partitions (`archive_reserve` of the machine file).
bool can_select_pictures();

// Bytes of the event's records.
std::uint64_t size_of_selected(const archive_event &event);

class picture_selector {
  public:
    // Gives each file as soon as it is full; `take` answers whether to go on. False when not all of
    // the event's pictures went that way, or there are none.
    using taker = std::function<bool(const partition_file &file)>;
    // With `frees_files` each file may be written anew once it was taken.
    bool select(const archive_event &event, bool frees_files, const taker &take);

  private:
    int next_ = 0;
};

} // namespace archives
