/*
 * Exercises the message rings between the unit and its coprocessor: which registrations are
 * refused, whether 2000 calls are answered in order, and whether one interrupt delivers a whole
 * batch. The handlers append each request to the shared list completed, which a test clears before
 * it sends and then compares with the order of sending. The last two tests need
 * start_coprocessor() to succeed before anything is sent.
 */
#include "board/ipc/ipc.h"

#include "board/rpc/rpc.h"
#include "platform/chip/chip.h"
#include "runtime/bytes/bytes.h"
#include "tests/support/coprocessor.h"

#include <algorithm>
#include <vector>

#include <gtest/gtest.h>

namespace {

std::vector<std::uint32_t> completed;

} // namespace

TEST(Ipc, ARingHasAPowerOfTwoOfSlots) {
    const std::uint32_t base = chip::bus_address(chip::arena_allocate(4096));
    // 96 and 127 aren't powers of two, and 0 needs its own refusal because it passes the usual
    // test n & (n - 1).
    for (const std::uint32_t slots : {0, 96, 127}) EXPECT_EQ(ipc_register_ring(0, slots, base), -1);
    // The slot count is a good one here, so it's the ring number 4 that is refused.
    EXPECT_EQ(ipc_register_ring(4, 128, base), -1);
    EXPECT_EQ(ipc_register_ring(0, 128, base), 0);
    EXPECT_EQ(ipc_init(), -1); // no ring to the second core
    EXPECT_EQ(ipc_send(dsp::message_kind::ping, dsp::core_sap, {}), -1);
    EXPECT_EQ(ipc_send(dsp::message_kind::ping, 3, {}), -1);
}

TEST(Ipc, ManyMoreMessagesThanSlotsPassAndAreAnswered) {
    ASSERT_EQ(start_coprocessor(), 0);
    completed.clear();
    ipc_set_completion_handler([](std::uint32_t request) { completed.push_back(request); });
    std::vector<std::uint32_t> sent;
    for (int n = 0; n < 2000; ++n) {
        rpc_request<1> request(dsp::subsystem::system);
        // The test keeps all the copies, so each call has its own address and the comparison at
        // the end also checks the order.
        void *const copy = chip::arena_allocate(request.raw().size());
        std::ranges::copy(request.raw(), static_cast<std::byte *>(copy));
        sent.push_back(chip::bus_address(copy));
        ASSERT_EQ(ipc_send(dsp::message_kind::call, dsp::core_dsp, {.request = sent.back()}), 0);
    }
    kernel::advance(10);
    EXPECT_EQ(completed, sent);
}

// The coprocessor's side is played by hand: it writes all slots before the unit can look.
// Completions are served by the interrupt itself, calls by its deferred routine.
TEST(Ipc, OneInterruptBringsEveryWaitingMessage) {
    ASSERT_EQ(start_coprocessor(), 0);
    completed.clear();
    const ipc_handler note = [](std::uint32_t request) { completed.push_back(request); };
    ipc_set_completion_handler(note);
    ipc_set_call_handler(note);
    const auto *const page = static_cast<const std::byte *>(chip::host_pointer(dsp::shared_page));
    auto *const slots = static_cast<std::byte *>(
        chip::host_pointer(bytes::load_le32(page + dsp::ring_descriptor(dsp::ring_from_dsp) + 4)));
    const std::uint32_t block = dsp::mailbox::base + dsp::mailbox::block(dsp::ring_from_dsp);
    {
        kernel::interrupt_mask masked;
        for (const std::uint32_t request : {11, 22, 33, 44, 55, 66}) {
            // The count runs on past the end of the ring, and its remainder picks the slot: 130
            // would mean slot 2.
            const std::uint32_t count = chip::read32(block + dsp::mailbox::write_count);
            // 33, 44 and 55 are calls, the others completions. So 66 must not overtake the calls
            // that still wait for the deferred routine.
            const bool is_call = request > 22 && request < 66;
            dsp::write_slot(
                slots + count % 128 * dsp::slot_size,
                {.kind = is_call ? dsp::message_kind::call : dsp::message_kind::completion,
                 .completed = request,
                 .request = request});
            chip::write32(block + dsp::mailbox::post, 1);
        }
    }
    kernel::settle();
    EXPECT_EQ(completed, (std::vector<std::uint32_t>{11, 22, 33, 44, 55, 66}));
}
