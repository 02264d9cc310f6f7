// A ring of text that keeps the newest: what doesn't fit pushes out the oldest.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <span>
#include <string_view>

template <std::size_t capacity> class text_ring {
  public:
    // False when older text had to go.
    bool append(std::string_view text) {
        if (text.size() > capacity) text = text.substr(text.size() - capacity);
        const std::size_t write = (read_ + held_) % capacity;
        const std::size_t first = std::min(text.size(), capacity - write);
        std::copy_n(text.data(), first, bytes_.data() + write);
        std::copy_n(text.data() + first, text.size() - first, bytes_.data());
        held_ += text.size();
        if (held_ <= capacity) return true;
        drop(held_ - capacity);
        return false;
    }

    std::size_t take(std::span<char> out) {
        std::size_t taken = 0;
        for (const std::string_view piece : pieces())
            taken += piece.copy(out.data() + taken, out.size() - taken);
        drop(taken);
        return taken;
    }

    // All of the text, which may go over the ring's end.
    std::array<std::string_view, 2> pieces() const {
        const std::size_t first = std::min(held_, capacity - read_);
        return {std::string_view(bytes_.data() + read_, first),
                std::string_view(bytes_.data(), held_ - first)};
    }

    void drop(std::size_t count) {
        read_ = (read_ + count) % capacity;
        held_ -= count;
    }

    // After older text went: drops the rest of the line that was cut.
    void drop_to_line_start() {
        std::size_t before = 0;
        for (const std::string_view piece : pieces()) {
            const std::size_t end = piece.find('\n');
            if (end != piece.npos) return drop(before + end + 1);
            before += piece.size();
        }
        drop(held_);
    }

  private:
    std::array<char, capacity> bytes_{};
    std::size_t read_ = 0;
    std::size_t held_ = 0;
};
