#include "telemetry/drivers/errands.h"

#include "runtime/sync/guarded.h"
#include "runtime/threads/threads.h"

#include <array>
#include <deque>
#include <memory>
#include <utility>

namespace {

struct sender {
    os_guarded<std::deque<tlm_errand>> waiting{"TLM_IP"};
    kernel::semaphore work{0};
};
std::array<std::unique_ptr<sender>, tlm_cameras> senders; // they stay

void run_all(std::intptr_t, void *argument) {
    sender &own = *static_cast<sender *>(argument);
    for (;;) {
        own.work.wait(kernel::forever);
        tlm_errand next;
        {
            const auto waiting = own.waiting.lock();
            if (waiting->empty()) continue;
            next = std::move(waiting->front());
            waiting->pop_front();
        }
        next.run();
    }
}

sender *sender_of(int camera) {
    constexpr std::size_t stack_size = 65536;
    constexpr int priority = 10;
    std::unique_ptr<sender> &own = senders[camera];
    if (own) return own.get();
    own = std::make_unique<sender>();
    if (create_task("TLM_IP", run_all, 0, own.get(), stack_size, priority) == nullptr) own.reset();
    return own.get();
}

} // namespace

int tlm_run_errand(const tlm_camera &camera, tlm_errand errand) {
    constexpr std::size_t most_waiting = 64;
    sender *const own = sender_of(camera.index);
    if (own == nullptr) return TLM_INIT_FAIL;
    {
        const auto waiting = own->waiting.lock();
        if (!errand.state.empty())
            std::erase_if(*waiting, [&errand](const tlm_errand &older) {
                return older.state == errand.state;
            });
        else if (waiting->size() >= most_waiting)
            return TLM_OUT_QUEUE_FULL;
        waiting->push_back(std::move(errand));
    }
    own->work.post();
    return TLM_SUCCESS;
}
