/*
 * Checks remote calls in both directions. For calls to the coprocessor, many threads call at once
 * while a fate rule delays, loses or refuses their requests, and each must end with its own sum or
 * a clean failure. For calls to the cores, requests are built by hand in the arena, sent through
 * ipc, and read back after the server has completed them. Time is moved by kernel::advance, so
 * timeouts come due under the tests' control.
 */
#include "board/rpc/rpc.h"

#include "board/ipc/ipc.h"
#include "platform/chip/chip.h"
#include "tests/support/coprocessor.h"

#include <vector>

#include <gtest/gtest.h>

namespace {

// The coprocessor answers with the sum of six arguments.
struct caller {
    std::uint32_t number;
    // 1 means no result yet, and run waits for it to change; a finished call leaves 0 or -1.
    int status = 1;
    std::uint32_t answer = 0;

    void call() {
        rpc_request<7> request(dsp::subsystem::system);
        request.set(0, number);
        request.set(5, 1000);
        // Slot 6 is where the sum comes back. The mark stays there when a call fails, which shows
        // that a failure leaves the caller's request untouched.
        request.set(6, 0xdead);
        status = cwrpc_call(0, request);
        answer = request.get(6);
    }
};

// Picks the fate from the first argument, which is the caller's number: 13 % 8 = 5 gives a delay
// of 4000 ms. Remainders 0 and 7 are answered normally.
dsp::fate by_number(std::span<const std::byte> request) {
    switch (bytes::load_le32(&request[dsp::call_header::size]) % 8) {
    case 1: return {.delay_ms = 20};
    case 2: return {.lost = true};
    case 3: return {.delay_ms = 1000}; // at the moment when the caller gives up
    case 4: return {.delay_ms = 1500};
    case 5: return {.delay_ms = 4000};
    case 6: return {.refused = true};
    default: return {};
    }
}

// Until every one of them has its result.
void run(std::span<caller> callers) {
    std::vector<kernel::thread *> threads;
    for (caller &each : callers)
        threads.push_back(kernel::thread_create(
            "caller", [](void *self) { static_cast<caller *>(self)->call(); }, &each, 0, 21));
    // Moves the clock on in steps until the callers have their results, so that delays and
    // timeouts come due before the threads are joined.
    for (const caller &each : callers)
        while (each.status == 1) kernel::advance(10);
    for (kernel::thread *each : threads) kernel::thread_join(each);
}

class Rpc : public testing::Test {
  protected:
    static void SetUpTestSuite() { ASSERT_EQ(start_coprocessor(), 0); }
    // The rule outlives a test, so it is taken out before the next one begins.
    void TearDown() override { dsp::set_fate_rule(nullptr); }
};

} // namespace

TEST_F(Rpc, EveryCallerGetsItsOwnResultOrAFailure) {
    dsp::set_fate_rule(by_number);
    std::vector<caller> callers;
    for (std::uint32_t n = 0; n < 200; ++n) callers.push_back({n});
    run(callers);
    for (const caller &each : callers) {
        const std::uint32_t fate = each.number % 8;
        // With fate 3 the answer and the timeout meet, and either may win. Caller 11 may end with
        // 0 and 1011, or with -1 and 0xdead, but not with a mixture.
        const bool answered = fate < 2 || fate == 7 || (fate == 3 && each.status == 0);
        EXPECT_EQ(each.status, answered ? 0 : -1) << each.number;
        EXPECT_EQ(each.answer, answered ? each.number + 1000 : 0xdead) << each.number;
    }
}

// The coprocessor writes its answer whenever it comes; nobody else may have the memory by then.
TEST_F(Rpc, TheCopyOfACallStaysUntilItsLateAnswer) {
    // Static, so that the lambda can reach it without a capture.
    static std::uint32_t copy;
    dsp::set_fate_rule([](std::span<const std::byte> request) {
        copy = chip::bus_address(request.data());
        return dsp::fate{.delay_ms = 3000};
    });
    caller late{5};
    run({&late, 1});
    EXPECT_EQ(late.status, -1);

    // Takes blocks until one lies at or beyond the copy's address. Meeting that very address means
    // the copy's block was free; passing it means it is still held. All blocks go back, so the
    // check can be repeated.
    const auto is_free = [] {
        std::vector<void *> blocks;
        do blocks.push_back(chip::arena_allocate(64));
        while (chip::bus_address(blocks.back()) < copy);
        const bool found = chip::bus_address(blocks.back()) == copy;
        for (void *block : blocks) chip::arena_free(block);
        return found;
    };
    EXPECT_FALSE(is_free());
    // The caller gave up after about 1000 ms; 2000 more reach the answer's delay of 3000, after
    // which the block may go.
    kernel::advance(2000);
    EXPECT_TRUE(is_free());
}

TEST_F(Rpc, ServesTheCoresCalls) {
    static constexpr rpc_handler handlers[] = {
        nullptr, [](std::span<std::byte> request) { bytes::store_le32(&request[28], 77); }};
    rpc_serve(9, handlers);
    static std::uint32_t completed;
    // Number 0 meets the null entry and number 2 the end of the table; subsystem 300 lies beyond
    // the server's 256 places. State 2 marks a posted request, so the row with 4 is refused before
    // its handler runs.
    struct {
        std::uint16_t subsystem, number;
        std::uint32_t state;
        dsp::call_result result;
    } const cases[] = {
        {9, 1, 2, dsp::call_result::done},
        {9, 0, 2, dsp::call_result::no_such_message},
        {9, 2, 2, dsp::call_result::no_such_message},
        {8, 1, 2, dsp::call_result::no_such_subsystem},
        {300, 1, 2, dsp::call_result::no_such_subsystem},
        {9, 1, 4, dsp::call_result::not_posted},
    };
    for (const auto &each : cases) {
        auto *const request = static_cast<std::byte *>(chip::arena_allocate(32));
        std::fill_n(request, 32, std::byte{});
        bytes::store_le16(request + dsp::call_header::subsystem, each.subsystem);
        bytes::store_le16(request + dsp::call_header::number, each.number);
        bytes::store_le32(request + dsp::call_header::length, 32);
        bytes::store_le16(request + dsp::call_header::caller, dsp::core_unit);
        bytes::store_le32(request + dsp::call_header::state, each.state);
        // The unit handles what it sends to itself as if a core had sent it.
        ipc_set_completion_handler([](std::uint32_t address) { completed = address; });
        ipc_send(dsp::message_kind::call, dsp::core_unit, {.request = chip::bus_address(request)});
        // The server answers from its own thread; the request may be read and freed only after it
        // has finished.
        kernel::settle();
        EXPECT_EQ(completed, chip::bus_address(request));
        EXPECT_EQ(bytes::load_le16(request + dsp::call_header::result),
                  static_cast<std::uint16_t>(each.result));
        EXPECT_EQ(bytes::load_le32(request + dsp::call_header::state), 4u);
        // The request was zeroed, so 77 in its last word proves that the handler ran, and 0 that
        // it didn't.
        EXPECT_EQ(bytes::load_le32(request + 28), each.result == dsp::call_result::done ? 77u : 0u);
        chip::arena_free(request);
    }
    rpc_init(); // the calls' own completions again
}
