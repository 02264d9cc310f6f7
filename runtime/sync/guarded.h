// A record together with the mutex that guards it: whoever wants the record gets it through the
// guard, for as long as the guard lives. A cancelled thread doesn't leave while it waits here, so
// that destructors may lock.
//
//     os_guarded<mount_table> mounts("MTAB_SEM");
//     const auto table = mounts.lock();
//     table->insert(...);
#pragma once

#include "runtime/sync/sync.h"

template <typename record> class os_guarded {
  public:
    explicit os_guarded(const char *name) : lock_(name) {}

    class access {
      public:
        explicit access(os_guarded &owner) : hold_(owner.lock_), record_(owner.record_) {}
        record *operator->() const { return &record_; }
        record &operator*() const { return record_; }

      private:
        os_mutex_guard hold_;
        record &record_;
    };

    // Waits until nobody else has it.
    [[nodiscard]] access lock() { return access(*this); }

  private:
    os_mutex lock_;
    record record_{};
};
