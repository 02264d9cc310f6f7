// Which cameras somebody wants pictures of: told to those who bring them from the network.
#include "capture/requests/internal.h"

#include <atomic>

using namespace imgrequest;

static std::atomic<void (*)(mask64)> watch_hook{nullptr};

void imgrequest_set_watch_hook(void (*hook)(mask64 begin)) {
    watch_hook = hook;
}

mask64 imgrequest_watched_cameras() {
    mask64 watched = 0;
    const auto all = shared().lock();
    for (const auto &each : all->requesters)
        if (each != nullptr && !each->attachments.empty()) watched |= each->cameras;
    return watched;
}

void imgrequest::tell_watched(mask64 begin) {
    if (const auto hook = watch_hook.load()) hook(begin);
}
