// What many threads have one thread do, one after the other:
//
//     task_queue<report> reports("REPORTS", 100);
//     if (!reports.add(std::move(next))) log_printf(...); // any thread
//     for (;;) deliver(reports.take());                   // that one
//
// What is urgent goes first, and has places of its own.
#pragma once

#include "runtime/sync/sync.h"

#include <cstddef>
#include <deque>
#include <mutex>
#include <utility>

template <typename work> class task_queue {
  public:
    // So many may wait.
    explicit task_queue(const char *name, std::size_t most = ~std::size_t{0},
                        std::size_t most_urgent = ~std::size_t{0})
        : most_(most), most_urgent_(most_urgent) {
        OS_SEM_CREATE(&arrived_, name, 0);
    }

    // False when it is full; then `next` is left as it was.
    bool add(work &&next, bool is_urgent = false) {
        {
            const std::lock_guard hold(lock_);
            std::deque<work> &line = is_urgent ? urgent_ : waiting_;
            if (line.size() >= (is_urgent ? most_urgent_ : most_)) return false;
            line.push_back(std::move(next));
        }
        os_sem_post(&arrived_);
        return true;
    }

    // Waits until there is one.
    work take() {
        OS_SEM_WAIT(&arrived_);
        const std::lock_guard hold(lock_);
        std::deque<work> &line = urgent_.empty() ? waiting_ : urgent_;
        work next = std::move(line.front());
        line.pop_front();
        return next;
    }

    bool is_empty() {
        const std::lock_guard hold(lock_);
        return urgent_.empty() && waiting_.empty();
    }

  private:
    const std::size_t most_, most_urgent_;
    os_sem arrived_;
    std::mutex lock_; // guards the lines
    std::deque<work> urgent_, waiting_;
};
