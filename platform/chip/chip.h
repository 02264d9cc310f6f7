// The video processor's address space: registers, answered by small device models, and the memory
// that it shares with the coprocessor.
//
// A driver reads and writes registers exactly as on the board. Any thread and any context.
#pragma once

#include <cstddef>
#include <cstdint>

namespace chip {

// Connects the board's devices to what the machine file says is plugged in. Once, after
// machine::open and kernel::start. Without it the registers are there and nobody answers.
void power_on();

// ---------------------------------------------------------------- registers

std::uint8_t read8(std::uint32_t address);
std::uint16_t read16(std::uint32_t address);
std::uint32_t read32(std::uint32_t address);
void write8(std::uint32_t address, std::uint8_t value);
void write16(std::uint32_t address, std::uint16_t value);
void write32(std::uint32_t address, std::uint32_t value);

// The free-running counter: 48 counts a microsecond, 32 bits. While a test's clock stands still,
// each look moves it on by one count, so that a busy wait ends.
std::uint32_t hw_ticks();
inline constexpr std::uint32_t ticks_per_us = 48;
// What it shows at that moment of the kernel's clock.
std::uint32_t hw_ticks_at(std::int64_t ns);

// A block of registers. Models guard themselves; an interrupt that one raises while it answers is
// served when the access is over. `width` is 1, 2 or 4 bytes.
class device {
  public:
    virtual ~device() = default;
    virtual std::uint32_t read(std::uint32_t offset, unsigned width) = 0;
    virtual void write(std::uint32_t offset, std::uint32_t value, unsigned width) = 0;
};

// The model answers for [base, base + size) as long as the program runs, or until a later one takes
// its place. Registers without a model read back what was written.
void attach_device(std::uint32_t base, std::uint32_t size, device &model);

// ---------------------------------------------------------------- memory

// Bit 31 of an address selects the alias past the data cache; it leads to the same bytes.
inline constexpr std::uint32_t uncached = 0x80000000;

// Memory that both processors see: the coprocessor's window lies at fixed addresses, the rest is
// handed out by the arena.
inline constexpr std::uint32_t memory_base = 0x10000000;
inline constexpr std::uint32_t memory_end = 0x20000000;
inline constexpr std::uint32_t window_base = 0x14000000;
inline constexpr std::uint32_t window_end = 0x17f00000;

// Null for an address outside the memory.
void *host_pointer(std::uint32_t address);
// 0 for a pointer outside the memory.
std::uint32_t bus_address(const void *pointer);

// Fills with zeroes; whole pages are given back to Linux and cost nothing until they are touched.
void clear_memory(std::uint32_t address, std::size_t size);

// Null when the arena is used up. The bytes are undefined. For what the coprocessor or a DMA
// channel must reach; everything else uses ordinary memory.
void *arena_allocate(std::size_t size, std::size_t alignment = 64);
void arena_free(void *block);

} // namespace chip
