// A stream of bytes by UDP: the sender keeps what isn't acknowledged, and the receiver asks again
// for what is missing. Neither touches a socket or a clock.
//
// Positions count the stream's bytes; 24 bits of them travel. Not for several threads at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace unitlink {

inline constexpr std::size_t datagram_head_size = 4;
// As much as both sides keep, since either has to hold what the other one sends.
inline constexpr std::size_t datagram_window = 0x80000;

// How far `to` is behind `from`; less than half the range either way.
constexpr std::int32_t count_distance(std::uint32_t from, std::uint32_t to) {
    return static_cast<std::int32_t>((to - from) << 8) / 256;
}

// ---------------------------------------------------------------- the sender

class sent_bytes {
  public:
    std::size_t room() const;
    // No more than there is room for.
    void add(std::span<const std::uint8_t> bytes);

    struct piece {
        std::uint32_t count; // where it begins
        std::size_t length;
    };
    // What was added and hasn't been sent, up to that many bytes; from now on it counts as sent.
    piece next(std::size_t most);
    // Copies bytes that were sent; false when they aren't there.
    bool copy(piece wanted, std::span<std::uint8_t> into) const;
    // The last ones, for a receiver that seems to have missed the end: there may be none.
    piece last_word() const;

    enum class answer { moves_on, beyond, repeated, stale };
    answer acknowledge(std::uint32_t count, std::uint64_t now_ms);
    // The receiver has begun anew: he takes what comes next.
    void forget_unread() { acknowledged_ = sent_; }

  private:
    void adapt_window(std::uint64_t now_ms);

    std::vector<std::uint8_t> ring_ = std::vector<std::uint8_t>(datagram_window);
    std::uint64_t acknowledged_ = 0, sent_ = 0, added_ = 0;
    std::uint64_t window_ = 64 * 1024; // bytes that may be under way
    std::uint64_t last_look_ = 0, acknowledged_then_ = 0;
};

// ---------------------------------------------------------------- the receiver

class arrived_bytes {
  public:
    // A datagram's bytes, and where they begin: 24 bits.
    void take(std::uint32_t count, std::span<const std::uint8_t> payload, std::uint64_t now_ms);

    // What can be read in order.
    std::span<const std::uint8_t> ready() const;
    void done(std::size_t length) { read_ += length; }
    // Once after bytes were lost for good: ready() goes on behind them.
    bool has_lost_some();

    struct wish {
        std::uint32_t count;
        std::int32_t length; // 0: all before `count` is here; else bytes from there are missing
    };
    // What the sender has to hear now. Also gives up what he doesn't have any more.
    std::vector<wish> wishes(std::uint64_t now_ms);
    // Nothing new for so long that he may have begun anew; the next datagram says where he is.
    bool is_silent(std::uint64_t now_ms) const;
    void begin_anew() { has_begun_ = false; }

  private:
    struct gap {
        std::uint64_t begin, end;
        std::uint64_t since, asked; // when it was seen, and asked for; 0: never
        std::uint64_t first_asked;
    };
    std::uint64_t in_order_end() const { return gaps_.empty() ? end_ : gaps_.front().begin; }
    void begin_at(std::uint32_t count);
    void note_answer(std::uint64_t ms);
    void put(std::uint64_t at, std::span<const std::uint8_t> bytes);
    bool fill_gaps(std::uint64_t at, std::span<const std::uint8_t> bytes, std::uint64_t now_ms);
    void ask_for_gaps(std::uint64_t now_ms, std::vector<wish> &all);

    std::vector<std::uint8_t> ring_ = std::vector<std::uint8_t>(datagram_window);
    std::vector<gap> gaps_;             // in order
    std::uint64_t answer_ms_ = 30;      // until what was asked for is here
    std::size_t allowance_ = 64 * 1024; // bytes that may be asked for at a time
    std::size_t came_again_ = 0;        // since some were lost again
    std::uint64_t read_ = 0, end_ = 0;
    std::uint64_t told_ = 0;                  // the position that was acknowledged last
    std::uint64_t told_ms_ = 0, news_ms_ = 0; // when, and when something new came
    int known_in_a_row_ = 0;                  // datagrams without anything new
    bool has_begun_ = false, has_lost_some_ = false;
};

} // namespace unitlink
