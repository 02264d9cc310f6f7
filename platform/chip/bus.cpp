/*
 * Routes each register access. The uncached bit is dropped, then the newest attached block that
 * covers the address answers through its model, with interrupts held until it returns. Without a
 * block, an address below memory_end is plain memory; beyond that, reads give 0 and writes vanish.
 * Attaching takes a lock, looking up takes none. The free-running counter is itself the first
 * block, and is computed from the kernel's clock.
 */
#include "platform/chip/internal.h"
#include "platform/chip/map.h"
#include "platform/kernel/kernel.h"

#include <array>
#include <atomic>
#include <cstdlib>
#include <mutex>

namespace chip {

namespace {

struct tick_register : device {
    std::uint32_t read(std::uint32_t, unsigned) override { return hw_ticks(); }
    void write(std::uint32_t, std::uint32_t, unsigned) override {}
};
tick_register ticks;

struct block {
    std::uint32_t base = 0;
    std::uint32_t size = 0;
    device *model = nullptr;
};

// Blocks are only ever added, so that looking one up takes no lock.
constinit std::array<block, 64> blocks = {{{tick_counter, 4, &ticks}}};
constinit std::atomic<unsigned> block_count{1};
constinit std::mutex attaching;

// Null where no model answers.
const block *find_block(std::uint32_t address) {
    // From the newest to the oldest, so that a later model wins. One comparison checks both ends:
    // an address below base wraps to a huge number.
    for (unsigned n = block_count.load(std::memory_order_acquire); n-- > 0;)
        if (address - blocks[n].base < blocks[n].size) return &blocks[n];
    return nullptr;
}

// An access is aligned to its width, as on the chip's bus.
template <typename Word> Word *plain_register(std::uint32_t address) {
    // A misaligned address is rounded down: a 32-bit access at 0x1003 goes to the word at 0x1000.
    return reinterpret_cast<Word *>(address_space() + (address & ~(sizeof(Word) - 1)));
}

template <typename Word> Word read(std::uint32_t address) {
    address &= ~uncached;
    if (const block *found = find_block(address)) {
        kernel::interrupt_hold until_the_model_answered;
        return static_cast<Word>(found->model->read(address - found->base, sizeof(Word)));
    }
    if (address >= memory_end) return 0;
    return std::atomic_ref(*plain_register<Word>(address)).load();
}

template <typename Word> void write(std::uint32_t address, Word value) {
    address &= ~uncached;
    if (const block *found = find_block(address)) {
        kernel::interrupt_hold until_the_model_is_done;
        found->model->write(address - found->base, value, sizeof(Word));
    } else if (address < memory_end) {
        std::atomic_ref(*plain_register<Word>(address)).store(value);
    }
}

} // namespace

std::uint8_t read8(std::uint32_t address) {
    return read<std::uint8_t>(address);
}
std::uint16_t read16(std::uint32_t address) {
    return read<std::uint16_t>(address);
}
std::uint32_t read32(std::uint32_t address) {
    return read<std::uint32_t>(address);
}
void write8(std::uint32_t address, std::uint8_t value) {
    write(address, value);
}
void write16(std::uint32_t address, std::uint16_t value) {
    write(address, value);
}
void write32(std::uint32_t address, std::uint32_t value) {
    write(address, value);
}

std::uint32_t hw_ticks() {
    static std::atomic<std::uint32_t> looks{0};
    const std::uint32_t stepped = kernel::clock_is_manual() ? ++looks : 0;
    return hw_ticks_at(kernel::now_ns()) + stepped;
}

std::uint32_t hw_ticks_at(std::int64_t ns) {
    // Split so that the product doesn't overflow, as ns * 48 would after some six years. 1500 ns
    // give 48 + 24 = 72 counts; the cast wraps at 32 bits.
    return static_cast<std::uint32_t>(ns / 1000 * ticks_per_us + ns % 1000 * ticks_per_us / 1000);
}

void attach_device(std::uint32_t base, std::uint32_t size, device &model) {
    std::lock_guard hold(attaching);
    const unsigned count = block_count.load();
    if (count == blocks.size()) std::abort();
    // The entry is filled before the new count is published, so a lookup without the lock doesn't
    // see half of one.
    blocks[count] = {base, size, &model};
    block_count.store(count + 1, std::memory_order_release);
}

} // namespace chip
