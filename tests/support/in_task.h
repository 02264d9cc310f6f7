// Runs the work in a task of the unit and returns when it waits or has ended.
#pragma once

#include "runtime/threads/threads.h"

#include <functional>
#include <utility>

inline void in_task(std::function<void()> work) {
    static std::function<void()> handed_over;
    handed_over = std::move(work);
    create_task(
        "other", [](std::intptr_t, void *) { std::exchange(handed_over, {})(); }, 0, nullptr, 0,
        10);
    kernel::settle();
}
