/*
 * Checks the address space through its public calls: accesses to a recording model, conversion
 * between addresses and pointers, the arena, the clearing of memory and the counter. The recorder
 * and an interrupt handler share two flags that show when the interrupt was served. An attached
 * model stays for as long as the program runs, so the recorder is static.
 */
#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"

#include <cstring>
#include <vector>

#include <gtest/gtest.h>
#include <sys/mman.h>

namespace {

struct bus_write {
    std::uint32_t offset, value;
    unsigned width;
    bool operator==(const bus_write &) const = default;
};

struct recorder : chip::device {
    std::vector<bus_write> written;
    // The answer carries offset and width: a 2-byte read at 0x10 gives 0xaabbcc12, of which read16
    // keeps 0xcc12.
    std::uint32_t read(std::uint32_t offset, unsigned width) override {
        return 0xaabbcc00 + offset + width;
    }
    void write(std::uint32_t offset, std::uint32_t value, unsigned width) override {
        written.push_back({offset, value, width});
        // Raised while busy is still set, so that a handler served at once, inside the access,
        // would find it so.
        kernel::interrupt_raise(5);
        busy = false;
    }
    bool busy = true;
    bool served_while_busy = false;
};

// mincore needs begin on a page boundary and gives a byte for each page, whose lowest bit says
// whether it is in memory.
std::size_t resident_pages(const void *begin, std::size_t size) {
    std::vector<unsigned char> pages(size / 4096);
    EXPECT_EQ(mincore(const_cast<void *>(begin), size, pages.data()), 0);
    std::size_t count = 0;
    for (const unsigned char page : pages) count += page & 1;
    return count;
}

} // namespace

TEST(Chip, RegistersReachTheirModelOrKeepWhatWasWritten) {
    static recorder model;
    chip::attach_device(0x00150000, 0x20, model);
    kernel::interrupt_attach(
        5, [](unsigned, void *) { model.served_while_busy |= model.busy; }, nullptr);
    kernel::vector_unmask(5);

    chip::write8(0x00150003, 0x12);
    chip::write32(0x8015001c, 0x12345678);
    EXPECT_EQ(model.written, (std::vector<bus_write>{{3, 0x12, 1}, {0x1c, 0x12345678, 4}}));
    EXPECT_FALSE(model.served_while_busy);
    EXPECT_EQ(chip::read16(0x00150010), 0xcc12);
    kernel::interrupt_detach(5);

    // The first address past the model's 0x20 bytes keeps what is written. Its second byte is
    // 0xf0, as the lowest byte comes first.
    chip::write32(0x00150020, 0xcafef00d);
    EXPECT_EQ(chip::read32(0x00150020), 0xcafef00du);
    EXPECT_EQ(chip::read8(0x00150021), 0xf0);
    chip::write32(0x7ffffff0, 1); // nothing is there
    EXPECT_EQ(chip::read32(0x7ffffff0), 0u);
}

TEST(Chip, AddressesAndPointersConvertBothWays) {
    auto *const word = static_cast<std::uint32_t *>(chip::host_pointer(chip::window_base));
    *word = 77;
    EXPECT_EQ(*static_cast<std::uint32_t *>(chip::host_pointer(chip::window_base | chip::uncached)),
              77u);
    EXPECT_EQ(chip::read32(chip::window_base), 77u);
    EXPECT_EQ(chip::bus_address(word), chip::window_base);
    int elsewhere = 0;
    EXPECT_EQ(chip::bus_address(&elsewhere), 0u);
    EXPECT_EQ(chip::host_pointer(chip::memory_base - 1), nullptr);
    EXPECT_EQ(chip::host_pointer(chip::memory_end), nullptr);
}

TEST(Chip, TheArenaHandsOutEveryByteAgain) {
    constexpr std::size_t most = chip::memory_end - chip::window_end;
    std::vector<void *> blocks;
    for (int n = 0; n < 40; ++n) {
        void *const block = chip::arena_allocate(100000 + n, n % 2 ? 4096 : 64);
        ASSERT_NE(block, nullptr);
        ASSERT_EQ(chip::bus_address(block) % (n % 2 ? 4096 : 64), 0u);
        std::memset(block, n, 100000 + n);
        blocks.push_back(block);
    }
    for (std::size_t n = 0; n < blocks.size(); ++n) {
        EXPECT_EQ(static_cast<unsigned char *>(blocks[n])[100000 + n - 1], n);
        // Freeing every third block first leaves holes that must later join with their neighbours,
        // or the whole arena couldn't be had in one piece below.
        if (n % 3 == 0) chip::arena_free(blocks[n]);
    }
    for (std::size_t n = 0; n < blocks.size(); ++n)
        if (n % 3 != 0) chip::arena_free(blocks[n]);
    void *const all = chip::arena_allocate(most);
    EXPECT_NE(all, nullptr);
    EXPECT_EQ(chip::arena_allocate(most), nullptr);
    chip::arena_free(all);
}

TEST(Chip, MemoryCostsNothingBeforeItIsTouched) {
    constexpr std::size_t size = 32 << 20;
    constexpr std::uint32_t place = chip::window_base + 0x10000;
    auto *const bytes = static_cast<unsigned char *>(chip::host_pointer(place));
    std::memset(bytes, 1, size);
    chip::clear_memory(place + 1, size - 2);
    // The pages at both ends may stay, being cleared only in part. They are counted before the
    // reads below, which can bring pages back.
    EXPECT_LE(resident_pages(bytes, size), 2u);
    EXPECT_EQ(bytes[0], 1);
    EXPECT_EQ(bytes[1], 0);
    EXPECT_EQ(bytes[size / 2], 0);
    EXPECT_EQ(bytes[size - 2], 0);
    EXPECT_EQ(bytes[size - 1], 1);
}

TEST(Chip, TheCounterFollowsTheClock) {
    const std::uint32_t before = chip::hw_ticks();
    kernel::advance(20);
    // 20 ms at 48 counts a microsecond make 960000; the margin leaves room for the counts that
    // looks add.
    EXPECT_NEAR(chip::hw_ticks() - before, 960000, 1000);
    constexpr std::int64_t ten_years = 10 * 365 * std::int64_t{86'400} * 1'000'000'000;
    // Ten years in nanoseconds times 48 would overflow 64 bits; the 2 ms between the two moments
    // must still give 96000.
    EXPECT_EQ(chip::hw_ticks_at(ten_years + 1'000'000) - chip::hw_ticks_at(ten_years - 1'000'000),
              96'000U);
    EXPECT_GT(chip::read32(0x00125e50) - before, 960000u);
}
