// What a function prints while it holds a lock. It goes out when this goes, once the lock is free:
// a console whose peer takes nothing more must not hold up everybody else.
//
//     held_text text(stream);
//     const auto table = devices.lock();
//     std::fprintf(text.stream(), ...);
#pragma once

#include <cstdio>
#include <cstdlib>

class held_text {
  public:
    explicit held_text(std::FILE *to) : to_(to), memory_(open_memstream(&text_, &size_)) {}
    ~held_text() {
        if (memory_ == nullptr) return;
        std::fclose(memory_);
        std::fwrite(text_, 1, size_, to_);
        std::free(text_);
    }
    held_text(const held_text &) = delete;
    held_text &operator=(const held_text &) = delete;

    std::FILE *stream() const { return memory_ != nullptr ? memory_ : to_; }

  private:
    std::FILE *to_;
    char *text_ = nullptr;
    std::size_t size_ = 0;
    std::FILE *memory_;
};
