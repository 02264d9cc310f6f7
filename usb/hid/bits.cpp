#include "usb/hid/hid.h"

#include <algorithm>

bool bits_get1(std::span<const std::uint8_t> packet, std::uint32_t position) {
    return (packet[position / 8] >> position % 8 & 1) != 0;
}

std::uint32_t bits_get32(std::span<const std::uint8_t> packet, std::uint32_t position,
                         unsigned count) {
    std::uint32_t value = 0;
    count = std::min(count, 32U);
    for (unsigned done = 0; done < count;) {
        const unsigned at = (position + done) % 8;
        const unsigned taken = std::min(8 - at, count - done);
        const unsigned bits = packet[(position + done) / 8] >> at & ((1U << taken) - 1);
        value |= bits << done;
        done += taken;
    }
    return value;
}

std::uint8_t bits_get8(std::span<const std::uint8_t> packet, std::uint32_t position,
                       unsigned count) {
    return static_cast<std::uint8_t>(bits_get32(packet, position, std::min(count, 8U)));
}

std::int16_t bits_get16s(std::span<const std::uint8_t> packet, std::uint32_t position,
                         unsigned count) {
    count = std::min(count, 16U);
    if (count == 0) return 0;
    const unsigned unused = 16 - count;
    const auto at_the_top =
        static_cast<std::int16_t>(bits_get32(packet, position, count) << unused);
    return static_cast<std::int16_t>(at_the_top >> unused);
}

void bits_set(std::span<std::uint8_t> packet, std::uint32_t position, unsigned count,
              std::uint32_t value) {
    for (unsigned i = 0; i < std::min(count, 32U); ++i) {
        const std::uint32_t at = position + i;
        const auto bit = static_cast<std::uint8_t>(1U << at % 8);
        if ((value >> i & 1) != 0)
            packet[at / 8] |= bit;
        else
            packet[at / 8] &= static_cast<std::uint8_t>(~bit);
    }
}
