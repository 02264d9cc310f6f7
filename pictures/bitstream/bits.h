// Reads numbers of any width out of a bitstream, from the top bit of the first byte on. Beyond the
// end there are zeros, and `ok` says so afterwards.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

namespace bitstream {

enum class escapes { none, h264 };

class bit_reader {
  public:
    // H.264 puts a 3 behind two zero bytes, so that no start code comes about; it is passed over.
    explicit bit_reader(std::span<const std::uint8_t> bytes, escapes which = escapes::none)
        : bytes_(bytes), escapes_(which) {}

    std::uint32_t get(int bits) {
        std::uint32_t value = 0;
        for (; bits > 0; --bits) value = value << 1 | bit();
        return value;
    }
    void skip(int bits) {
        for (; bits > 0; --bits) bit();
    }
    bool flag() { return bit() != 0; }

    // Exp-Golomb codes.
    std::uint32_t ue() {
        int zeros = 0;
        while (ok_ && bit() == 0) ++zeros;
        if (zeros > 31) ok_ = false;
        if (!ok_) return 0;
        return (std::uint32_t{1} << zeros) - 1 + get(zeros);
    }
    std::int32_t se() {
        const std::uint32_t code = ue();
        const auto half = static_cast<std::int32_t>(code / 2);
        return (code & 1) != 0 ? half + 1 : -half;
    }

    bool ok() const { return ok_; }

  private:
    std::uint32_t bit() {
        if (left_ == 0) next_byte();
        if (left_ == 0) return 0;
        --left_;
        return current_ >> left_ & 1;
    }
    void next_byte() {
        if (escapes_ == escapes::h264 && zeros_ >= 2 && at_ < bytes_.size() && bytes_[at_] == 3) {
            ++at_;
            zeros_ = 0;
        }
        if (at_ == bytes_.size()) {
            ok_ = false;
            return;
        }
        current_ = bytes_[at_++];
        zeros_ = current_ == 0 ? zeros_ + 1 : 0;
        left_ = 8;
    }

    std::span<const std::uint8_t> bytes_;
    escapes escapes_;
    std::size_t at_ = 0;
    std::uint32_t current_ = 0;
    int left_ = 0;  // bits of the current byte
    int zeros_ = 0; // bytes of 0 before the next one
    bool ok_ = true;
};

} // namespace bitstream
