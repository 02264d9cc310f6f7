#include "runtime/sync/sync.h"

#include "runtime/assertions/assertions.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/names.h"

namespace {

std::uint32_t wait_for(os_event_flags &flags, std::uint32_t bits, int options,
                       std::int64_t timeout_ms, const char *bad_options) {
    os_check_may_wait();
    if ((options & (OS_EVENT_ANY | OS_EVENT_ALL)) == 0) log_printf(LOG_ERROR, bad_options, options);
    const auto how =
        (options & OS_EVENT_ANY) != 0 ? kernel::flag_word::mode::any : kernel::flag_word::mode::all;
    return flags.kernel_object.wait(bits, how, (options & OS_EVENT_CONSUME) != 0, timeout_ms);
}

bool may_create() {
    const os_context context = OS_CURRENT_CONTEXT();
    return context == OS_CONTEXT_SYSTEM_INIT || context == OS_CONTEXT_THREAD;
}

} // namespace

int OS_EVENT_FLAG_CREATE(os_event_flags *flags, const char *name) {
    OS_ASSERT(may_create(), OS_CURRENT_CONTEXT());
    os_set_name(
        flags->name, name,
        "OS_EVENT_FLAG_CREATE: Event flag name (%s) longer than %d characters.. truncating\n");
    flags->kernel_object.reset();
    return 0;
}

int os_event_flag_set(os_event_flags *flags, std::uint32_t bits, int operation) {
    if (operation == OS_EVENT_OR) flags->kernel_object.set(bits);
    if (operation == OS_EVENT_AND) flags->kernel_object.keep(bits);
    return 0;
}

int OS_EVENT_FLAG_WAIT(os_event_flags *flags, std::uint32_t bits, int options,
                       std::uint32_t *value) {
    const std::uint32_t found = wait_for(*flags, bits, options, kernel::forever,
                                         "OS_EVENT_FLAG_WAIT: Invalid options %x\n");
    if (value != nullptr) *value = found;
    return 0;
}

int OS_EVENT_FLAG_TIMEDWAIT(os_event_flags *flags, std::uint32_t bits, int options,
                            std::uint32_t *value, std::int64_t ticks) {
    const std::uint32_t found = wait_for(*flags, bits, options, os_ticks_to_ms(ticks),
                                         "OS_EVENT_FLAG_TIMEDWAIT: Invalid options %x\n");
    if (value != nullptr) *value = found;
    return found != 0 ? 0 : -2;
}

std::uint32_t OS_EVENT_FLAG_TRYWAIT(os_event_flags *flags, std::uint32_t bits, int options,
                                    std::uint32_t *value) {
    const std::uint32_t found =
        wait_for(*flags, bits, options, 0, "OS_EVENT_FLAG_TRYWAIT: Invalid options %x\n");
    if (value != nullptr) *value = found;
    return found;
}

int os_event_flag_delete(os_event_flags *) {
    OS_ASSERT(may_create(), OS_CURRENT_CONTEXT());
    return 0;
}
