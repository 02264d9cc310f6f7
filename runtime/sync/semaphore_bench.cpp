// A semaphore hand-over between two threads, against the same over the C++ library's semaphore.
#include "runtime/sync/sync.h"
#include "tests/support/bench.h"

#include <algorithm>
#include <cstdlib>
#include <semaphore>
#include <thread>

namespace {

constexpr int rounds = 200'000;

double bare_semaphores() {
    std::counting_semaphore<> there(0);
    std::counting_semaphore<> back(0);
    std::thread partner([&] {
        for (int i = 0; i < rounds; ++i) {
            there.acquire();
            back.release();
        }
    });
    const double time = bench::seconds([&] {
        for (int i = 0; i < rounds; ++i) {
            there.release();
            back.acquire();
        }
    });
    partner.join();
    return time;
}

struct unit_pair {
    os_sem there;
    os_sem back;
};

void answer(std::intptr_t, void *argument) {
    auto &pair = *static_cast<unit_pair *>(argument);
    for (int i = 0; i < rounds; ++i) {
        OS_SEM_WAIT(&pair.there);
        os_sem_post(&pair.back);
    }
}

double unit_semaphores() {
    unit_pair pair;
    OS_SEM_CREATE(&pair.there, "there", 0);
    OS_SEM_CREATE(&pair.back, "back", 0);
    create_task("partner", answer, 0, &pair, 0, 10);
    return bench::seconds([&] {
        for (int i = 0; i < rounds; ++i) {
            os_sem_post(&pair.there);
            OS_SEM_WAIT(&pair.back);
        }
    });
}

} // namespace

int main() {
    kernel::start();
    kernel::thread_adopt("bench", 21);
    double bare = bare_semaphores();
    double unit = unit_semaphores();
    for (int run = 0; run < 4; ++run) {
        bare = std::min(bare, bare_semaphores());
        unit = std::min(unit, unit_semaphores());
    }
    std::printf("one hand-over there and back: %.0f ns, bare %.0f ns\n", unit / rounds * 1e9,
                bare / rounds * 1e9);
    bench::at_most("semaphore_hand_over", unit / bare, 2);
    std::fflush(nullptr);
    std::_Exit(0);
}
