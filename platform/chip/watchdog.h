// The hardware watchdog: unless it is fed in time, the unit starts afresh.
//
// The key 0xaacc at +0 opens the other two for one write: control at +4 (14 on, 4 off) and reload
// at +8, which also feeds. It counts 48 a millisecond, and only while the process runs, so that a
// unit that was stopped for a while isn't punished for it.
//
// At +12 it reads 1 after it had to bite. A reload of 0, with which the unit restarts itself,
// doesn't count. Writing 0 clears it.
#pragma once

#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"

#include <mutex>

namespace chip {

class watchdog : public device {
  public:
    // What the reset line does, and where the memory of a bite outlives it.
    struct wiring {
        void (*reset)();
        bool (*has_bitten)();
        void (*note_bite)(bool bitten);
    };
    explicit watchdog(const wiring &wires) : wires_(wires) {}

    std::uint32_t read(std::uint32_t offset, unsigned width) override;
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override;

  private:
    void count_down();

    const wiring wires_;
    std::mutex lock_;
    std::uint32_t reload_ = 0;
    std::uint32_t control_ = 0;
    std::int64_t left_ms_ = 0;
    bool is_open_ = false;
    bool is_counting_ = false; // the thread is there
    kernel::semaphore turned_on_;
};

} // namespace chip
