#include "platform/kernel/process.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"

#include <atomic>

#include <poll.h>

namespace {

std::atomic<void (*)()> arm_hardware_watchdog{nullptr};
std::atomic<void (*)()> restart_board{kernel::process_restart};

} // namespace

void os_set_board_restart(void (*arm_watchdog)(), void (*restart)()) {
    arm_hardware_watchdog = arm_watchdog;
    restart_board = restart != nullptr ? restart : kernel::process_restart;
}

// What the logger still holds is lost with the memory, so these two lines go straight out.
void os_restart() {
    log_direct("OS: enable hardware watchdog & disable breakpoints\n");
    if (auto *arm = arm_hardware_watchdog.load()) arm();
    log_direct("OS: call driver specific restart()\n");
    restart_board.load()();
    kernel::process_restart();
}

int OS_SOCK_IS_CONNECTED(int socket) {
    pollfd state{socket, 0, 0};
    return poll(&state, 1, 0) == 0 ? 1 : 0;
}
