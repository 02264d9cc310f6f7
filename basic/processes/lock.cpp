/*
 * A lock that one thread may take repeatedly: a count per thread lets guards nest, and a pause
 * sets it to 0, gives the lock up and later restores both.
 */
#include "basic/processes/interpreter.h"
#include "platform/kernel/kernel.h"

#include <utility>

namespace {

kernel::mutex lock;
thread_local int depth = 0; // how often the caller has taken it

} // namespace

bas_guard::bas_guard() {
    if (depth++ == 0) lock.lock();
}

bas_guard::~bas_guard() {
    if (--depth == 0) lock.unlock();
}

bas_pause::unlocked::unlocked() : depth(std::exchange(::depth, 0)) {
    if (depth > 0) lock.unlock();
}

bas_pause::unlocked::~unlocked() {
    if (depth > 0) lock.lock();
    ::depth = depth;
}
