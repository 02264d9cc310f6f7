// A record together with the semaphore that guards it: whoever wants the record gets it through the
// guard, for as long as the guard lives.
//
//     os_guarded<mount_table> mounts("MTAB_SEM");
//     const auto table = mounts.lock();
//     table->insert(...);
#pragma once

#include "runtime/sync/sync.h"

template <typename record> class os_guarded {
  public:
    explicit os_guarded(const char *name) { OS_SEM_CREATE(&lock_, name, 1); }

    class access {
      public:
        explicit access(os_guarded &owner) : hold_(owner.lock_), record_(owner.record_) {}
        record *operator->() const { return &record_; }
        record &operator*() const { return record_; }

      private:
        os_sem_guard hold_;
        record &record_;
    };

    // Waits until nobody else has it. A thread that has it already would wait for itself.
    [[nodiscard]] access lock() { return access(*this); }

  private:
    os_sem lock_;
    record record_{};
};
