// One picture handed to a hundred users, against a hundred pushes onto locked queues.
#include "board/hwconfig/hwconfig.h"
#include "capture/requests/imgrequest.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <deque>
#include <mutex>

namespace {

constexpr int users = 100;
constexpr int pictures = 2000;

// The baseline: each user has a mutex of his own, so a push pays for one lock that no other thread
// competes for.
struct plain_queue {
    std::mutex lock;
    std::deque<const void *> pictures;
};

// Returns the seconds for all 2000 rounds of 100 pushes. The queues are static, so what their
// first use costs falls into one run and not into each.
double plain_pushes() {
    static std::array<plain_queue, users> queues;
    double time = 0;
    for (int i = 0; i < pictures; ++i) {
        time += bench::seconds([&] {
            for (plain_queue &each : queues) {
                std::lock_guard hold(each.lock);
                each.pictures.push_back(&each);
            }
        });
        // Popping stays outside the timed part and leaves each queue empty for the next round.
        for (plain_queue &each : queues) each.pictures.pop_front();
    }
    return time;
}

// Takes 2000 pictures the whole way from request to queue, but times only the handing out. The
// requester must have exactly these queues attached, and they must be empty.
double handed_out(int requester, const std::array<int, users> &queues) {
    double time = 0;
    for (int i = 0; i < pictures; ++i) {
        imgrequest_async_request(requester, 1, 0, "");
        imgrequest_schedule schedule;
        imgrequest_get_next_schedule(0, &schedule, timer_get_ticks());
        img_make_room(schedule.streams[0].pictures[0].img, "", 20'000);
        time += bench::seconds([&] { imgrequest_distribute_images(0, schedule.number); });
        img_ref img;
        // A queue without its picture ends the program, so a lost picture can't pass for speed.
        // Reading also makes room again in queues created with 4 places.
        for (const int queue : queues)
            if (buffqueue_read(queue, &img, nullptr) < 0) std::abort();
        imgrequest_async_done();
    }
    return time;
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    hw_config.cameras = 1;
    timer_init();
    imgrequest_init();
    // Having nothing to collect leaves the single pictures of handed_out() as the only work.
    const auto nothing_else = [](collection_request *, int command, void *, int) {
        return command == IMGREQUEST_GET_NEXT_COLLECTION ? -1 : 0;
    };
    const int requester = imgrequest_create_requester(nothing_else, nullptr, 0, 1);
    std::array<int, users> queues{};
    for (int &queue : queues) {
        queue = buffqueue_create(4);
        imgrequest_attach_to_requester(requester, {.queue = queue});
    }
    double plain = plain_pushes();
    double unit = handed_out(requester, queues);
    // With the first measurement this makes the best of five, which drops runs that something else
    // disturbed.
    for (int run = 0; run < 4; ++run) {
        plain = std::min(plain, plain_pushes());
        unit = std::min(unit, handed_out(requester, queues));
    }
    std::printf("a picture for %d users: %.2f us, plain pushes %.2f us\n", users,
                unit / pictures * 1e6, plain / pictures * 1e6);
    // A ratio of two times from the same machine depends less on its speed than microseconds
    // would.
    bench::at_most("picture_to_100_users", unit / plain, 3);
    std::fflush(nullptr);
    // Leaves without running destructors or exit handlers while other threads may still be at
    // work, hence the flush before it.
    std::_Exit(0);
}
