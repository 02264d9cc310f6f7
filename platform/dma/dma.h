// The chip's DMA channels. Each moves what its device delivers into memory, or takes from memory
// what its device wants, as a chain of descriptors says, and raises one common interrupt when it is
// done. The copy channel has no device: it moves pictures within the memory.
#pragma once

#include "platform/chip/map.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

namespace dma {

inline constexpr unsigned channels = 8;
inline constexpr unsigned copy_channel = 0;

// ---------------------------------------------------------------- registers

// Of one channel; the next one's follow after 0x20 bytes.
constexpr std::uint32_t channel_base(unsigned channel) {
    return chip::dma_base + 0x20 * channel;
}
inline constexpr std::uint32_t descriptor_register = 0x00; // bus address of the first one
inline constexpr std::uint32_t control_register = 0x04;    // 1 starts, 0 stops at once
inline constexpr std::uint32_t status_register = 0x08;     // write ones to clear them
enum status : std::uint32_t { finished = 1, failed = 2 };

// ---------------------------------------------------------------- descriptors

// Little-endian words in memory: rows of bytes with a gap after each.
namespace descriptor {
inline constexpr std::size_t next = 0; // bus address, 0 for the last
inline constexpr std::size_t memory = 4;
inline constexpr std::size_t row_bytes = 8;
inline constexpr std::size_t rows = 12;
inline constexpr std::size_t skip = 16;
inline constexpr std::size_t flags = 20;
inline constexpr std::size_t target = 24; // of a copy: where its rows go
inline constexpr std::size_t target_skip = 28;
inline constexpr std::size_t size = 32;
inline constexpr std::uint32_t row_per_line = 1; // every line of the device begins a row
} // namespace descriptor

// ---------------------------------------------------------------- the machine's side

// Plugs the channels into the chip. Does nothing when called again.
void attach();

// The transfer that wants the device's data; 0 for none.
unsigned running_transfer(unsigned channel);

// A device delivers a line to that transfer. False once it has all of its bytes or was stopped:
// the rest is lost, also when another one runs by now.
bool feed(unsigned channel, unsigned transfer, std::span<const std::byte> line);

// A device takes all rows that the current descriptor of its transfer describes, after the copies
// that were begun before. None changes them meanwhile. Without `take` it lets them pass. False when
// no transfer runs.
using row_taker = std::function<void(unsigned row, std::span<const std::byte> bytes)>;
bool drain(unsigned channel, const row_taker &take);

} // namespace dma
