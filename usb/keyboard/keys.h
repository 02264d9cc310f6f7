// From the reports of a keyboard to the keys that were pressed and released.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <functional>
#include <span>

class key_decoder {
  public:
    using telling = std::function<void(std::uint32_t event)>;
    explicit key_decoder(telling tell) : tell_(std::move(tell)) {}

    // As every keyboard sends it when a PC starts: a byte of modifiers, an idle one, six keys.
    void decode(std::span<const std::uint8_t> report);

  private:
    static constexpr std::size_t report_size = 8;
    void press(std::uint8_t usage, bool down);
    void press_modifiers(std::uint8_t now);

    const telling tell_;
    std::array<std::uint8_t, report_size> last_{};
    std::bitset<256> unknown_; // each is in the log once
};
