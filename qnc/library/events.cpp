// Semaphores and event groups. All scripts may share them, and hand their numbers on as text. They
// stay until a script deletes them.
#include "qnc/library/console.h"
#include "qnc/library/families.h"
#include "qnc/library/handles.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"

#include <atomic>

namespace qnc {

namespace {

constexpr std::size_t most_objects = 500; // of each kind

struct script_semaphore {
    os_sem object;
    std::atomic<bool> is_deleted{false};
};
struct script_events {
    os_event_flags object;
    std::atomic<bool> is_deleted{false};
};

handle_table<script_semaphore> &semaphores() {
    static handle_table<script_semaphore> all("qnc_sems", handle_kind::semaphore, most_objects);
    return all;
}
handle_table<script_events> &event_groups() {
    static handle_table<script_events> all("qnc_events", handle_kind::events, most_objects);
    return all;
}

enum wait_result : int { FAILED = -1, TIME_IS_UP = 0, CAME = 1 };

std::weak_ptr<void> owner_of(const qnc_call &call) {
    return call.belongings.get<run_owner>().alive;
}

// `wait` gets a number of ticks, or less than 0 for no end. Whether it came.
template <typename Wait> bool await(const qnc_call &call, int ticks, const Wait &wait) {
    if (ticks >= 0 || !console_is_served()) return wait(ticks);
    while (!wait(os_ticks_per_second())) console_watch(call);
    return true;
}

// ---------------------------------------------------------------- semaphores

qnc_result create_semaphore(const qnc_call &call) {
    const auto made = std::make_shared<script_semaphore>();
    const int count = call.integer(1);
    const bool is_made =
        count >= 0 && OS_SEM_CREATE(&made->object, std::string(call.text(0)).c_str(),
                                    static_cast<unsigned>(count)) == 0;
    const std::int32_t handle = is_made ? semaphores().add(made, owner_of(call)) : 0;
    if (handle == 0) log_printf(LOG_DEBUG, "QNCSTUB: failed to create semaphore\n");
    return qnc_result::of_pointer(static_cast<qnc_address>(handle));
}

// Each waiter that wakes up finds out, and wakes the next one.
qnc_result delete_semaphore(const qnc_call &call) {
    const auto deleted = semaphores().remove(call.integer(0));
    if (deleted == nullptr) {
        log_printf(LOG_DEBUG, "QNCSTUB: failed to delete semaphore\n");
        return FAILED;
    }
    deleted->is_deleted = true;
    os_sem_post(&deleted->object);
    return 0;
}

qnc_result obtain_semaphore(const qnc_call &call) {
    const auto wanted = semaphores().find(call.integer(0));
    if (wanted == nullptr) return FAILED;
    const bool came = await(call, call.integer(1), [&](int ticks) {
        return os_sem_timedwait(&wanted->object, ticks) == 0;
    });
    if (!wanted->is_deleted) return came ? CAME : TIME_IS_UP;
    os_sem_post(&wanted->object);
    return FAILED;
}

qnc_result release_semaphore(const qnc_call &call) {
    const auto released = semaphores().find(call.integer(0));
    const int status = released != nullptr ? os_sem_post(&released->object) : FAILED;
    if (status == 0) return 0;
    log_printf(LOG_DEBUG, "QNCSTUB: failed to release semaphore, status = %d\n", status);
    return FAILED;
}

// ---------------------------------------------------------------- events

qnc_result create_events(const qnc_call &call) {
    const auto made = std::make_shared<script_events>();
    const bool is_made =
        OS_EVENT_FLAG_CREATE(&made->object, std::string(call.text(0)).c_str()) == 0;
    const std::int32_t handle = is_made ? event_groups().add(made, owner_of(call)) : 0;
    if (handle == 0) log_printf(LOG_DEBUG, "QNCSTUB: failed to create event group\n");
    return qnc_result::of_pointer(static_cast<qnc_address>(handle));
}

qnc_result delete_events(const qnc_call &call) {
    const auto deleted = event_groups().remove(call.integer(0));
    if (deleted == nullptr) {
        log_printf(LOG_DEBUG, "QNCSTUB: failed to delete event group\n");
        return FAILED;
    }
    deleted->is_deleted = true;
    os_event_flag_set(&deleted->object, UINT32_MAX, OS_EVENT_OR);
    return 0;
}

qnc_result set_events(const qnc_call &call) {
    const auto group = event_groups().find(call.integer(0));
    const int status =
        group != nullptr
            ? os_event_flag_set(&group->object, static_cast<std::uint32_t>(call.integer(1)),
                                OS_EVENT_OR)
            : FAILED;
    if (status == 0) return 0;
    log_printf(LOG_DEBUG, "QNCSTUB: failed to set event bits, status = %d\n", status);
    return FAILED;
}

qnc_result retrieve_events(const qnc_call &call) {
    const auto group = event_groups().find(call.integer(0));
    const auto bits = static_cast<std::uint32_t>(call.integer(1));
    if (group == nullptr || bits == 0) return FAILED;
    std::uint32_t value = 0;
    const bool came = await(call, call.integer(3), [&](int ticks) {
        return OS_EVENT_FLAG_TIMEDWAIT(&group->object, bits, OS_EVENT_ANY | OS_EVENT_CONSUME,
                                       &value, ticks) == 0;
    });
    if (group->is_deleted) {
        os_event_flag_set(&group->object, UINT32_MAX, OS_EVENT_OR);
        return FAILED;
    }
    if (call.address(2) != 0) call.memory.set_word(call.address(2), came ? value & bits : 0);
    return came ? CAME : TIME_IS_UP;
}

constexpr qnc_builtin rows[] = {
    {"create_semaphore", 26, "pi", create_semaphore},
    {"delete_semaphore", 27, "i", delete_semaphore},
    {"obtain_semaphore", 28, "ii", obtain_semaphore, true},
    {"release_semaphore", 29, "i", release_semaphore},
    {"create_events", 22, "p", create_events},
    {"delete_events", 23, "i", delete_events},
    {"set_events", 24, "ii", set_events},
    {"retrieve_events", 25, "iipi", retrieve_events, true},
};

} // namespace

constinit const functions event_functions = rows;

} // namespace qnc
