// Inside the store: its locks, which know who has them, so that a stuck store can be explained.
//
// Where more than one is taken: a domain's "fs_mutx", then its "cf_mutx", then "sl_mutx". Nobody
// waits for a drive with "sl_mutx".
#pragma once

#include "runtime/sync/sync.h"
#include "store/realms/realms.h"

#include <atomic>
#include <cstdint>

class store_mutex {
  public:
    // `what` is its name in messages.
    store_mutex(const char *name, const char *what) : lock_(name), what_(what) {}

    void lock(int line);
    void unlock() { os_mutex_unlock(&lock_); }
    // Logs who has it; false when nobody else does.
    bool report(const char *prefix);

  private:
    os_mutex lock_;
    const char *what_;
    std::atomic<int> line_{0};
    std::atomic<std::int64_t> since_{0};
};

class store_guard {
  public:
    explicit store_guard(store_mutex &mutex, int line = __builtin_LINE()) : mutex_(mutex) {
        const kernel::cancel_hold hold;
        mutex_.lock(line);
    }
    ~store_guard() { mutex_.unlock(); }
    store_guard(const store_guard &) = delete;
    store_guard &operator=(const store_guard &) = delete;

  private:
    store_mutex &mutex_;
};

store_mutex &lock_fsimage(rec_domain domain); // a domain's writer
// A realm's control file. Those of others don't wait for its drive.
store_mutex &lock_control(rec_domain domain, int realm);
store_mutex &lock_tslist(); // realms and lists
