// A remote call to the coprocessor and back, against a hand-over to a plain thread and back.
#include "board/rpc/rpc.h"
#include "platform/kernel/kernel.h"
#include "tests/support/bench.h"
#include "tests/support/coprocessor.h"

#include <algorithm>
#include <semaphore>
#include <thread>

namespace {

constexpr int rounds = 10000;

// Both begin at 0, so each side blocks until the other releases: one release and one acquire in
// main make a full round trip.
std::binary_semaphore asked{0}, answered{0};

[[noreturn]] void plain_thread() {
    for (;;) {
        asked.acquire();
        answered.release();
    }
}

} // namespace

int main() {
    if (!start_bench_coprocessor()) return 1;
    std::thread(plain_thread).detach();

    // In turns, so that both meet the same machine.
    double hand_over = 1;
    // In seconds. A slower turn leaves it as it is, so neither printed figure goes above 1 s /
    // 10000 = 100 us.
    double call = 1;
    for (int turn = 0; turn < 20; ++turn) {
        // The fastest of 20 turns counts, so other work on the machine weighs less.
        hand_over = std::min(hand_over, bench::seconds([] {
                                 for (int n = 0; n < rounds; ++n) {
                                     asked.release();
                                     answered.acquire();
                                 }
                             }));
        call = std::min(call, bench::seconds([] {
                            rpc_request<1> request(dsp::subsystem::system);
                            for (int n = 0; n < rounds; ++n)
                                if (cwrpc_call(1, request) != 0) std::puts("a call failed");
                        }));
    }
    std::printf("hand-over %.2f us, call %.2f us\n", hand_over / rounds * 1e6, call / rounds * 1e6);
    bench::at_most("dsp_call_against_hand_over", call / hand_over, 3);
    // _Exit need not write out stdio's buffers. It ends the process without destroying the
    // semaphores that plain_thread still uses.
    std::fflush(nullptr);
    std::_Exit(0);
}
