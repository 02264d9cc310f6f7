// How alarms are told: what is done for them that may wait for a drive, a camera or a network. It
// is always the quickest kind that comes next, for whichever alarm, so that none waits for all of
// another one.
//
// Any thread.
#pragma once

#include "runtime/sync/sync.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>

enum class telling : std::uint8_t {
    AT_ONCE, // pictures of this moment, text messages
    EVENTS,
    PROTECTION,
    LAST, // mails, uploads
};

class telling_jobs {
  public:
    void create(const char *name);

    // `whose`: the alarm, which counts once while anything of it waits.
    void add(telling kind, const std::shared_ptr<void> &whose, std::function<void()> work);
    std::size_t alarms();

    // For the one thread that does them. Waits for news, at most a second.
    void wait();
    // The next one; false when there is none.
    bool do_next();

  private:
    struct job {
        std::shared_ptr<void> whose;
        std::function<void()> work;
    };

    os_sem news_;
    std::mutex lock_; // guards what follows
    std::array<std::deque<job>, 4> jobs_;
    std::unordered_map<const void *, int> waiting_; // jobs of each alarm
};

// When an alarm began, by the clock as it is now, which may have been set since: `time` was its UTC
// seconds, `ticks` the milliseconds since the start.
std::uint32_t alarm_begin(std::uint32_t time, std::uint64_t ticks);
