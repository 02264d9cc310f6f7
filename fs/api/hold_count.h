// Inside fs/api: who uses a table's entry right now, and whether newcomers may. Never waits, so
// that a guard's destructor can let go.
#pragma once

#include <atomic>
#include <cstdint>

class hold_count {
  public:
    // False when the entry is closed.
    [[nodiscard]] bool enter() {
        std::uint32_t now = word_;
        do {
            if ((now & closed) != 0) return false;
        } while (!word_.compare_exchange_weak(now, now + 1));
        return true;
    }
    // For who still has to enter a closed entry, to clean up.
    void enter_closed() { ++word_; }

    // True for the last one to leave a closed entry.
    bool leave() { return --word_ == closed; }

    void open() { word_ &= ~closed; }
    // False when somebody else closed it before.
    bool close() { return (word_.fetch_or(closed) & closed) == 0; }

    bool is_open() const { return (word_ & closed) == 0; }
    bool is_idle() const { return (word_ & ~closed) == 0; }
    std::uint32_t users() const { return word_ & ~closed; }

  private:
    static constexpr std::uint32_t closed = 0x80000000;
    std::atomic<std::uint32_t> word_{closed};
};
