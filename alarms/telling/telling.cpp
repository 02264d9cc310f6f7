#include "alarms/telling/telling.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <utility>

void telling_jobs::create(const char *name) {
    OS_SEM_CREATE(&news_, name, 0);
}

void telling_jobs::add(telling kind, const std::shared_ptr<void> &whose,
                       std::function<void()> work) {
    {
        const std::lock_guard hold(lock_);
        jobs_.at(static_cast<std::size_t>(kind)).push_back({whose, std::move(work)});
        ++waiting_[whose.get()];
    }
    os_sem_post(&news_);
}

std::size_t telling_jobs::alarms() {
    const std::lock_guard hold(lock_);
    return waiting_.size();
}

void telling_jobs::wait() {
    os_sem_timedwait(&news_, os_ticks_per_second());
}

bool telling_jobs::do_next() {
    job next;
    {
        const std::lock_guard hold(lock_);
        const auto kind =
            std::ranges::find_if(jobs_, [](const auto &each) { return !each.empty(); });
        if (kind == jobs_.end()) return false;
        next = std::move(kind->front());
        kind->pop_front();
        const auto own = waiting_.find(next.whose.get());
        if (--own->second == 0) waiting_.erase(own);
    }
    next.work();
    return true;
}

std::uint32_t alarm_begin(std::uint32_t time, std::uint64_t ticks) {
    constexpr std::uint32_t minute = 60;
    const std::uint32_t now = timer_wall_seconds();
    const auto lasted = static_cast<std::uint32_t>((timer_get_ticks64() - ticks) / 1000);
    const std::uint32_t begun = now - std::min(lasted, now);
    return std::max(begun, time) - std::min(begun, time) > minute ? begun : time;
}
