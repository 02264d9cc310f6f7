// What many threads have one thread do, one after the other:
//
//     task_queue<report> reports("REPORTS", 100);
//     if (!reports.add(std::move(next))) log_printf(...); // any thread
//     for (;;) deliver(reports.take());                   // that one
#pragma once

#include "runtime/sync/sync.h"

#include <cstddef>
#include <deque>
#include <mutex>
#include <utility>

template <typename work> class task_queue {
  public:
    // `most` may wait.
    explicit task_queue(const char *name, std::size_t most = ~std::size_t{0}) : most_(most) {
        OS_SEM_CREATE(&arrived_, name, 0);
    }

    // False when it is full; then `next` is left as it was.
    bool add(work &&next) {
        {
            const std::lock_guard hold(lock_);
            if (waiting_.size() >= most_) return false;
            waiting_.push_back(std::move(next));
        }
        os_sem_post(&arrived_);
        return true;
    }

    // Waits until there is one.
    work take() {
        OS_SEM_WAIT(&arrived_);
        const std::lock_guard hold(lock_);
        work next = std::move(waiting_.front());
        waiting_.pop_front();
        return next;
    }

  private:
    const std::size_t most_;
    os_sem arrived_;
    std::mutex lock_; // guards the queue
    std::deque<work> waiting_;
};
