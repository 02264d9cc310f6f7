/*
 * Keeps a list of buffer queues and writes each picture it is told of to all of them. Adding,
 * removing and telling take the same lock, so a queue isn't deleted here while it is being written
 * to.
 */
#include "store/listeners/listeners.h"

#include "runtime/sync/guarded.h"

#include <vector>

namespace {

constexpr std::size_t most_listeners = 21;
constexpr int entries = 32;

os_guarded<std::vector<int>> &queues() {
    static os_guarded<std::vector<int>> all("fs_text");
    return all;
}

} // namespace

int fs_text_listener_add(int *queue) {
    const auto all = queues().lock();
    if (queue == nullptr || all->size() >= most_listeners) return -1;
    const int made = buffqueue_create(entries);
    if (made < 0) return -1;
    all->push_back(made);
    *queue = made;
    return 0;
}

int fs_text_listener_remove(int queue) {
    const auto all = queues().lock();
    // Only a number found in the list is deleted, so a wrong one can't remove a queue that belongs
    // to something else.
    return std::erase(*all, queue) != 0 && buffqueue_delete(queue) == 0 ? 0 : -1;
}

void fs_text_listeners_tell(const img_struct *img) {
    const auto all = queues().lock();
    for (const int queue : *all) buffqueue_write(queue, img);
}
