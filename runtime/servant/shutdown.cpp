#include "runtime/servant/servant.h"

#include <array>
#include <atomic>
#include <mutex>

namespace {

std::array<shutdown_hook, 16> hooks{};
std::atomic<std::size_t> hook_count{0};
std::mutex adding;

} // namespace

int shutdown_hook_add(shutdown_hook hook) {
    const std::lock_guard hold(adding);
    const std::size_t count = hook_count;
    if (count == hooks.size()) return -1;
    hooks[count] = hook;
    hook_count = count + 1;
    return 0;
}

std::intptr_t shutdown_hooks_run(std::intptr_t value) {
    for (std::size_t i = 0; i < hook_count; ++i) value = hooks[i](value);
    return value;
}
