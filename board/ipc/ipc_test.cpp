#include "board/ipc/ipc.h"

#include "platform/chip/chip.h"
#include "runtime/bytes/bytes.h"
#include "tests/support/coprocessor.h"

#include <vector>

#include <gtest/gtest.h>

namespace {

std::vector<std::uint32_t> completed;

} // namespace

TEST(ipc, a_ring_has_a_power_of_two_of_slots) {
    const std::uint32_t base = chip::bus_address(chip::arena_allocate(4096));
    for (const std::uint32_t slots : {0, 96, 127}) EXPECT_EQ(ipc_register_ring(0, slots, base), -1);
    EXPECT_EQ(ipc_register_ring(4, 128, base), -1);
    EXPECT_EQ(ipc_register_ring(0, 128, base), 0);
    EXPECT_EQ(ipc_init(), -1); // no ring to the second core
    EXPECT_EQ(ipc_send(dsp::message_kind::ping, dsp::core_sap, {}), -1);
    EXPECT_EQ(ipc_send(dsp::message_kind::ping, 3, {}), -1);
}

TEST(ipc, more_messages_than_slots_pass_and_wait_for_room) {
    ASSERT_EQ(start_coprocessor(), 0);
    for (int n = 0; n < 5000; ++n) ASSERT_EQ(ipc_send(dsp::message_kind::ping, n % 2, {}), 0);
    ASSERT_TRUE(kernel::settle());
    for (const unsigned core : {dsp::core_dsp, dsp::core_sap})
        EXPECT_EQ(ipc_status(core).state, IPC_ANSWERED);
}

// The coprocessor's side is played by hand: it writes three slots before the unit can look.
TEST(ipc, one_interrupt_brings_every_waiting_message) {
    ASSERT_EQ(start_coprocessor(), 0);
    ipc_set_completion_handler([](std::uint32_t request) { completed.push_back(request); });
    const auto *const page = static_cast<const std::byte *>(chip::host_pointer(dsp::shared_page));
    auto *const slots = static_cast<std::byte *>(
        chip::host_pointer(bytes::load_le32(page + dsp::ring_descriptor(dsp::ring_from_dsp) + 4)));
    const std::uint32_t block = dsp::mailbox::base + dsp::mailbox::block(dsp::ring_from_dsp);
    {
        kernel::interrupt_mask masked;
        for (const std::uint32_t request : {11, 22, 33}) {
            const std::uint32_t count = chip::read32(block + dsp::mailbox::write_count);
            dsp::write_slot(slots + count % 128 * dsp::slot_size,
                            {.kind = dsp::message_kind::completion, .completed = request});
            chip::write32(block + dsp::mailbox::post, 1);
        }
    }
    kernel::settle();
    EXPECT_EQ(completed, (std::vector<std::uint32_t>{11, 22, 33}));
}
