#include "board/startup/startup.h"

#include "board/bootwords/bootwords.h"
#include "board/systemstate/systemstate.h"
#include "platform/kernel/kernel.h"
#include "runtime/servant/servant.h"
#include "runtime/threads/threads.h"

void unit_shut_down() {
    constexpr std::int64_t patience_ms = 10'000;
    static kernel::semaphore done;
    const auto store = [](std::intptr_t, void *) {
        set_system_up_state(SYSTEM_STOPPING, "The program was ended");
        boot_clear_count(); // no failure
        shutdown_hooks_run(0);
        done.post();
    };
    if (create_task("shutdown", store, 0, nullptr, 32 * 1024, 9) != nullptr) done.wait(patience_ms);
}
