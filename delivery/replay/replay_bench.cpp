// How long a viewer waits for the first picture, in small and large stores.
#include "board/systemstate/systemstate.h"
#include "delivery/replay/replay.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/testing/filled_store.h"
#include "tests/support/bench.h"
#include "tests/support/tcp_pair.h"
#include "web/http/internal.h"

namespace {

double first_picture(const testing_store::filled_store &store) {
    const cgi_entry *const entry = cgi_find("replay_pic.cgi");
    http_request request;
    request.peer = {127, 0, 0, 1};
    request.arguments = entry->arguments;
    for (const cgi_argument &each : entry->arguments) {
        const std::string name = each.name;
        request.values.emplace_back(name == "time" ? std::to_string(store.some_time())
                                    : name == "seq" || name == "id" ? "1"
                                                                    : each.value);
    }
    return bench::best_seconds(200, [&] {
        const tcp_pair viewer;
        request.socket = viewer.server;
        entry->function(request);
        if (viewer.heard().find("image/jpeg") == std::string::npos) std::abort();
    });
}

} // namespace

int main() {
    log_set_direct_output([](const char *, std::size_t) {});
    kernel::start();
    kernel::thread_adopt("bench", 21);
    timer_init();
    testing_fat::register_fat();
    img_heap_create(20);
    set_system_up_state(SYSTEM_UP);
    rep_serv_init();
    constexpr std::size_t picture = 20'000;
    double small = 0;
    {
        const testing_store::filled_store store(1, 40, picture);
        small = first_picture(store);
    }
    const testing_store::filled_store store(2554, 40, picture);
    const double large = first_picture(store);
    std::printf("the first picture takes %.0f us in one partition, %.0f us in a full store\n",
                small * 1e6, large * 1e6);
    bench::at_most("replay_from_full_store", large / small, 2);
    std::fflush(nullptr);
    std::_Exit(0);
}
