#include "board/dma/dma.h"

#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <vector>

#include <gtest/gtest.h>

namespace {

constexpr unsigned device_channel = 5;

struct outcome {
    int calls = 0;
    dma_status status = DMA_DONE;
};

void note(dma_request *request, dma_status status) {
    auto &seen = *static_cast<outcome *>(request->context);
    ++seen.calls;
    seen.status = status;
}

class Dma : public testing::Test {
  protected:
    void SetUp() override {
        dma::attach();
        ASSERT_EQ(dma_exec_init(), 0);
        memory = static_cast<std::byte *>(chip::arena_allocate(1024));
        for (unsigned n = 0; n < 1024; ++n) memory[n] = static_cast<std::byte>(n);
    }
    void TearDown() override { chip::arena_free(memory); }

    std::byte *memory = nullptr;
    outcome seen;
};

TEST_F(Dma, ADeviceTakesOneRunAfterTheOther) {
    dma_request request = {.channel = device_channel,
                           .runs = {{{memory, 4, 3, 12}, {memory + 100, 8, 1, 0}}},
                           .done = note,
                           .context = &seen};
    std::vector<std::vector<int>> rows;
    const auto take = [&](unsigned, std::span<const std::byte> row) {
        rows.push_back({static_cast<int>(row.front()), static_cast<int>(row.size())});
    };
    EXPECT_FALSE(dma::drain(device_channel, take));
    ASSERT_EQ(dma_exec_request(&request), 0);
    EXPECT_TRUE(dma::drain(device_channel, take));
    EXPECT_EQ(rows, (std::vector<std::vector<int>>{{0, 4}, {16, 4}, {32, 4}}));
    EXPECT_EQ(seen.calls, 0);
    EXPECT_TRUE(dma::drain(device_channel, take));
    EXPECT_EQ(rows.back(), (std::vector<int>{100, 8}));
    EXPECT_EQ(seen.calls, 1);
    EXPECT_FALSE(dma::drain(device_channel, take));
}

TEST_F(Dma, CopiesPicturesWithinTheMemory) {
    std::fill_n(memory + 512, 64, std::byte{0xee});
    dma_request request = {.channel = dma_copy_channel,
                           .runs = {{{memory, 8, 2, 24}, {memory + 512, 8, 2, 8}}},
                           .copies = true,
                           .done = note,
                           .context = &seen};
    ASSERT_EQ(dma_exec_request(&request), 0);
    kernel::settle();
    EXPECT_EQ(seen.calls, 1);
    EXPECT_EQ(seen.status, DMA_DONE);
    EXPECT_TRUE(std::equal(memory, memory + 8, memory + 512));
    EXPECT_TRUE(std::equal(memory + 32, memory + 40, memory + 528));
    EXPECT_EQ(memory[520], std::byte{0xee}); // the gap between the rows

    request.runs[1].rows = 3;
    EXPECT_EQ(dma_exec_request(&request), -1) << "runs of unequal size";
}

} // namespace
