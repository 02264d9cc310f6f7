#include "runtime/interrupts/interrupts.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/names.h"

namespace {

void run_service(unsigned, void *argument) {
    auto *interrupt = static_cast<os_interrupt *>(argument);
    if (interrupt->service != nullptr) interrupt->service(interrupt);
}

void run_deferred(std::uint32_t posts, void *argument) {
    auto *interrupt = static_cast<os_interrupt *>(argument);
    interrupt->deferred(interrupt, posts);
}

} // namespace

int OS_INTERRUPT_CREATE(os_interrupt *interrupt, const char *name, unsigned vector, int,
                        void (*service)(os_interrupt *),
                        void (*deferred)(os_interrupt *, std::uint32_t), void *data) {
    os_set_name(interrupt->name, name,
                "OS_INTERRUPT_CREATE: Interrupt name (%s) longer than %d characters.. "
                "truncating\n");
    interrupt->vector = vector;
    interrupt->service = service;
    interrupt->deferred = deferred;
    interrupt->data = data;
    interrupt->kernel_routine = {.run = run_deferred, .argument = interrupt};
    return 0;
}

int os_interrupt_attach(os_interrupt *interrupt) {
    if (interrupt->vector != os_no_vector)
        kernel::interrupt_attach(interrupt->vector, run_service, interrupt);
    return 0;
}

int os_interrupt_detach(os_interrupt *interrupt) {
    if (interrupt->vector != os_no_vector) kernel::interrupt_detach(interrupt->vector);
    return 0;
}

int os_interrupt_delete(os_interrupt *interrupt) {
    os_interrupt_detach(interrupt);
    kernel::deferred_forget(interrupt->kernel_routine);
    return 0;
}

void os_interrupt_mask(unsigned vector) {
    kernel::vector_mask(vector);
}
void os_interrupt_unmask(unsigned vector) {
    kernel::vector_unmask(vector);
}

// The interrupt controller takes a request as acknowledged when its service routine runs, and
// needs no telling how a line signals.
void os_interrupt_acknowledge(unsigned) {}
void os_interrupt_configure(unsigned, bool, bool) {}

int OS_INTERRUPT_POST_HISR(os_interrupt *interrupt) {
    if (interrupt->deferred == nullptr) {
        log_printf(LOG_ERROR, "OS_INTERRUPT_POST_HISR(%s) - NULL DSR!\n", interrupt->name);
        return -1;
    }
    kernel::deferred_post(interrupt->kernel_routine);
    return 0;
}
