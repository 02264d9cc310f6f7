/*
 * Exercises the memory that a script run gets from qnc_memory_make(): checked access, a heap with
 * an end, and storage shared between runs. The tests work on addresses as a script would and
 * expect a fault number or an empty view where an address leads nowhere. Limits that several runs
 * share are tested by keeping several memories alive at once, so the order in which they are made
 * and dropped matters.
 */
#include "qnc/run/memory.h"

#include "qnc/errors/errors.h"

#include <array>
#include <vector>

#include <gtest/gtest.h>

namespace {

// Gives 0 when `access` raises no fault, so a comparison with an error number also fails if the
// access went through.
int fault_of(auto access) {
    try {
        access();
    } catch (const qnc_fault &fault) {
        return fault.number;
    }
    return 0;
}

TEST(Memory, IsCheckedWhereItIsTouched) {
    const auto memory = qnc_memory_make();
    EXPECT_EQ(memory->text(0), ""); // NULL reads as an empty text
    EXPECT_EQ(memory->word(16), 0U);
    EXPECT_EQ(fault_of([&] { memory->set_word(0, 1); }), QNC_NOT_AN_ADDRESS);

    const qnc_address text = memory->allocate(4);
    memory->set_text(text, "gate");
    EXPECT_EQ(memory->text(text), "gate");
    EXPECT_EQ(memory->text(text, 2), "ga");
    // 16 MiB from a block of 4 bytes: the view is cut short instead of faulting.
    EXPECT_LT(memory->touch(text, 1 << 24).size(), std::size_t{1} << 24);
    for (const qnc_address wild : {0x7000'0000U, 0x8000'0000U, 0xffff'ffffU}) {
        EXPECT_EQ(fault_of([&] { memory->text(wild); }), QNC_NOT_AN_ADDRESS);
        EXPECT_EQ(fault_of([&] { memory->set_word(wild, 1); }), QNC_NOT_AN_ADDRESS);
        EXPECT_TRUE(memory->view(wild, 1).empty());
    }
}

TEST(Memory, HeapEndsAndComesBack) {
    const auto memory = qnc_memory_make();
    const auto fill = [&](std::size_t size) {
        std::vector<qnc_address> blocks;
        // The number written into a block is read back once the heap is full, which would show
        // overlapping blocks.
        while (const qnc_address block = memory->allocate(size)) {
            memory->set_word(block, static_cast<std::uint32_t>(blocks.size()));
            blocks.push_back(block);
        }
        for (std::size_t i = 0; i < blocks.size(); ++i) EXPECT_EQ(memory->word(blocks[i]), i);
        // Even blocks go first, so the odd ones come back between neighbours that are free
        // already.
        for (std::size_t i = 0; i < blocks.size(); i += 2) memory->release(blocks[i]);
        for (std::size_t i = 1; i < blocks.size(); i += 2) memory->release(blocks[i]);
        memory->release(blocks.front()); // twice, and what is no block: ignored
        memory->release(blocks.front() + 1);
        return blocks.size();
    };
    EXPECT_EQ(fill(1 << 20), 15U);
    EXPECT_GT(fill(8), 50'000U);
    // The same 15 blocks fit again only if the thousands of small ones have joined up.
    EXPECT_EQ(fill(1 << 20), 15U);

    // With `memory` four runs have what all may have together.
    std::vector<std::unique_ptr<qnc_memory>> others;
    for (int i = 0; i < 4; ++i) {
        others.push_back(qnc_memory_make());
        EXPECT_EQ(others.back()->allocate(15 << 20) != 0, i < 3);
    }
    for (std::size_t size = 4 << 20; size >= 16; size /= 2)
        while (others.back()->allocate(size) != 0) continue;
    const auto of_an_alarm = qnc_memory_make();
    EXPECT_NE(of_an_alarm->allocate(20), 0U) << "it has no room for its arguments";
    EXPECT_EQ(of_an_alarm->allocate(1 << 20), 0U);
    others.clear();
    EXPECT_NE(qnc_memory_make()->allocate(15 << 20), 0U);
}

TEST(Memory, SettingsLieAtOneAddressInEveryRun) {
    static std::array<std::uint8_t, 8> storage{'o', 'l', 'd'};
    const qnc_address address = qnc_memory_share(storage);
    EXPECT_EQ(qnc_memory_share(storage), address);
    const auto one = qnc_memory_make(), other = qnc_memory_make();
    EXPECT_EQ(one->text(address), "old");
    one->set_text(address, "new");
    // Byte 5 lies behind "new" and its end in bytes 0 to 3, so settling must leave it alone.
    storage[5] = 'x'; // set by somebody else meanwhile
    one->settle();
    EXPECT_EQ(other->text(address), "new");
    EXPECT_EQ(storage[5], 'x');
    EXPECT_EQ(fault_of([&] { one->set_text(address, "too long for it"); }), QNC_NOT_AN_ADDRESS);
}

} // namespace
