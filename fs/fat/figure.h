// A number that one thread counts while another one prints it.
#pragma once

#include <atomic>
#include <cstdint>

namespace fat {

class figure {
  public:
    constexpr figure(std::int64_t value = 0) : value_(value) {}
    figure(const figure &other) : value_(other) {}
    figure &operator=(const figure &other) { return *this = std::int64_t{other}; }
    figure &operator=(std::int64_t value) {
        value_.store(value, std::memory_order_relaxed);
        return *this;
    }
    figure &operator+=(std::int64_t more) { return *this = *this + more; }
    operator std::int64_t() const { return value_.load(std::memory_order_relaxed); }

  private:
    std::atomic<std::int64_t> value_;
};

} // namespace fat
