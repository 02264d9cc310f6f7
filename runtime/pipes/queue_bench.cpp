// 64-byte messages through an os_queue, against a mutex with a condition variable and a deque.
#include "runtime/pipes/pipes.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <thread>

namespace {

constexpr int messages = 1'000'000;
// Takes 1024 * 64 = 65,536 bytes. A sender has to wait when these are full, whereas the deque of
// the plain queue grows as needed.
constexpr std::size_t queue_length = 1024;
using message = std::array<std::byte, 64>;

// Times the receiving side; the sender thread starts just before the clock does.
double plain_queue() {
    std::mutex lock;
    std::condition_variable arrived;
    std::deque<message> queue;
    std::thread sender([&] {
        const message next{};
        for (int i = 0; i < messages; ++i) {
            {
                std::lock_guard hold(lock);
                queue.push_back(next);
            }
            // Outside the lock, so that the woken receiver doesn't run straight into a mutex still
            // held.
            arrived.notify_one();
        }
    });
    const double time = bench::seconds([&] {
        for (int i = 0; i < messages; ++i) {
            std::unique_lock hold(lock);
            arrived.wait(hold, [&] { return !queue.empty(); });
            message got = queue.front();
            queue.pop_front();
            // Emits no instruction but makes the compiler assume that `got` is read, so the copy
            // can't be optimized away.
            asm volatile("" : : "g"(&got) : "memory");
        }
    });
    sender.join();
    return time;
}

void send_all(std::intptr_t, void *queue) {
    const message next{};
    for (int i = 0; i < messages; ++i)
        OS_QUEUE_SEND_WAIT(static_cast<os_queue *>(queue), &next, sizeof next);
}

double unit_queue() {
    // Static, so the runs share one buffer; each creates its queue on it anew.
    static std::array<message, queue_length> buffer;
    os_queue queue;
    OS_QUEUE_CREATE(&queue, "bench", buffer.data(), buffer.size(), sizeof(message));
    create_task("sender", send_all, 0, &queue, 0, 10);
    return bench::seconds([&] {
        message got;
        for (int i = 0; i < messages; ++i) OS_QUEUE_RECV_WAIT(&queue, &got, sizeof got);
    });
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    double plain = plain_queue();
    double unit = unit_queue();
    // With the first pair above, the best of five runs counts for either queue, which keeps out
    // disturbances by other load.
    for (int run = 0; run < 4; ++run) {
        plain = std::min(plain, plain_queue());
        unit = std::min(unit, unit_queue());
    }
    std::printf("messages a second: %.2f million, plain %.2f million\n", messages / unit / 1e6,
                messages / plain / 1e6);
    // The speed of the os_queue relative to the plain one: 0.5 means it takes twice as long.
    bench::at_least("queue_messages", plain / unit, 0.5);
    std::fflush(nullptr);
    // Ends the process without running static destructors; output still buffered could be lost,
    // hence the flush before it.
    std::_Exit(0);
}
