// Who is told when segments show something else, or something in another place.
#include "vout/framestore/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>

namespace framestores {

namespace {

constexpr std::size_t most_followers = 4;

struct follower {
    fsto_scale_callback callback;
    void *argument;
};

// Locked while they are called: whoever has been removed isn't called any more.
os_guarded<std::vector<follower>> followers("fsto_info");

} // namespace

void tell_scale(int segment, const fsto_scale_info &info) {
    const auto all = followers.lock();
    const std::vector<follower> now = *all; // they may remove themselves
    for (const follower &each : now) each.callback(0, segment, info, each.argument);
}

int set_scale_callback(int framestore, fsto_scale_callback callback, void *argument) {
    if (!exists(framestore) || callback == nullptr) return -1;
    const auto all = followers.lock();
    if (all->size() == most_followers) return -1;
    all->push_back({callback, argument});
    log_printf(LOG_DEBUG, "FSTO_DRV_CW: fsto_set_scale_info_callback fs_num %d, n= %zu\n",
               framestore, all->size());
    return 0;
}

int remove_scale_callback(int framestore, fsto_scale_callback callback) {
    if (!exists(framestore)) return -1;
    const auto all = followers.lock();
    const auto found = std::ranges::find(*all, callback, &follower::callback);
    if (found == all->end()) return -1;
    all->erase(found);
    log_printf(LOG_DEBUG, "FSTO_DRV_CW: fsto_remove_scale_info_callback fs_num %d, n= %zu\n",
               framestore, all->size());
    return 0;
}

} // namespace framestores
