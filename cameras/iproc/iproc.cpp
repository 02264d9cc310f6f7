/*
 * Keeps posted calls in a ring of 100 places until a deferred routine runs them. iproc_post
 * appends a call and raises the interrupt, whose dispatch takes calls out until none is left. Both
 * ends change first and waiting with interrupts masked. iproc_init has to create the interrupt
 * before anything is posted.
 */
#include "cameras/iproc/iproc.h"

#include "platform/kernel/kernel.h"
#include "runtime/interrupts/interrupts.h"

#include <array>

namespace {

struct deferred_call {
    void (*function)(void *argument) = nullptr;
    void *argument = nullptr;
};

// Changed with interrupts masked.
std::array<deferred_call, 100> ring;
std::size_t first = 0;
std::size_t waiting = 0;

os_interrupt interrupt;

deferred_call take() {
    kernel::interrupt_mask masked;
    // The empty call ends the loop in dispatch. It can't be mistaken for a posted one, since
    // iproc_post refuses null functions.
    if (waiting == 0) return {};
    const deferred_call next = ring[first];
    first = (first + 1) % ring.size();
    --waiting;
    return next;
}

void dispatch(os_interrupt *, std::uint32_t) {
    for (deferred_call next = take(); next.function != nullptr; next = take())
        next.function(next.argument);
}

} // namespace

void iproc_init() {
    if (interrupt.deferred != nullptr) return;
    OS_INTERRUPT_CREATE(&interrupt, "IPROC", os_no_vector, 10, nullptr, dispatch, nullptr);
}

int iproc_post(void (*function)(void *argument), void *argument) {
    if (function == nullptr) return 2;
    {
        kernel::interrupt_mask masked;
        if (waiting == ring.size()) return 1;
        // The ring wraps: with first at 98 and 3 waiting, the new call goes to place 1.
        ring[(first + waiting) % ring.size()] = {function, argument};
        ++waiting;
    }
    OS_INTERRUPT_POST_HISR(&interrupt);
    return 0;
}

const char *fsto_strerror(int status) {
    switch (status) {
    case 0: return "no error";
    case -1: return "invalid parameter";
    case -2: return "framestore has not been initialised";
    case -3: return "operation not yet implemented";
    case -4: return "invalid option within framestore request";
    case -5: return "overlap with uncompleted operation";
    default: return "unknown error";
    }
}
