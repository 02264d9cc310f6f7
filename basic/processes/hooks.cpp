// Names that SEMAPHORE and RELEASE know beside variables.
#include "basic/processes/processes.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <string>

struct bas_hook {
    std::string name;
    int (*take)(int argument) = nullptr;
    void (*release)(int argument) = nullptr;
    int argument = 0;
    bool is_held = false; // by the program
};

namespace {

std::mutex lock; // guards the count; a hook doesn't change once it counts
std::array<bas_hook, 16> hooks;
std::size_t count = 0;

// The lock covers only the count. The span may be used after it is free, because the array never
// moves and a registration writes only behind the counted entries.
std::span<bas_hook> registered() {
    const std::lock_guard hold(lock);
    return std::span(hooks).first(count);
}

} // namespace

int bas_hook_register(const char *name, int (*take)(int argument), void (*release)(int argument),
                      int argument) {
    const std::lock_guard hold(lock);
    // With sixteen hooks the seventeenth gets -1, and nothing is overwritten. Names aren't
    // compared here; of two equal ones hook_find returns the first.
    if (count == hooks.size()) return -1;
    hooks[count++] = {name, take, release, argument};
    return 0;
}

bas_hook *hook_find(std::string_view name) {
    const std::span<bas_hook> all = registered();
    const auto found = std::ranges::find(all, name, &bas_hook::name);
    return found == all.end() ? nullptr : &*found;
}

int hook_take(bas_hook &hook) {
    const int status = hook.take(hook.argument);
    // Only status 0 marks the hook as held. hooks_release_all relies on that to give back just
    // what the program took.
    if (status == 0) hook.is_held = true;
    return status;
}

void hook_release(bas_hook &hook) {
    hook.is_held = false;
    hook.release(hook.argument);
}

void hooks_release_all() {
    for (bas_hook &each : registered())
        if (each.is_held) hook_release(each);
}

std::vector<std::string> hook_names() {
    std::vector<std::string> names;
    for (const bas_hook &each : registered()) names.push_back(each.name);
    return names;
}
