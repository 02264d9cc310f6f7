#include "sysvars/sysevents/sysevents.h"

#include "runtime/assertions/assertions.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/timers/timers.h"
#include "sysvars/xqueue/xqueue.h"

#include <algorithm>
#include <cstdio>

namespace {

constexpr std::size_t words_per_slot = 60;
constexpr std::uint32_t event_waiting = 1;

struct event_record {
    std::uint32_t seconds;
    sysevent_kind kind;
    int index;
    int value;
    int state;
};

struct {
    os_event_flags flags;
    std::atomic<xqueue *> records{nullptr};
    os_interrupt interrupt;
    std::atomic<int> level{0};
} events;

void tell_reader(os_interrupt *, std::uint32_t) {
    os_event_flag_set(&events.flags, event_waiting, OS_EVENT_OR);
}

} // namespace

int sysevent_init(std::size_t slots) {
    if (OS_EVENT_FLAG_CREATE(&events.flags, "sysevent") != 0) {
        log_printf(LOG_ERROR, "SYSEVENT: Couldn't create event group\n");
        return -1;
    }
    if (OS_INTERRUPT_CREATE(&events.interrupt, "sysevent", os_no_vector, 0, nullptr, tell_reader,
                            nullptr) != 0) {
        log_printf(LOG_ERROR, "SYSEVENT: Couldn't create HISR\n");
        system_error(103);
        return -1;
    }
    events.records = xqueue_create(slots * words_per_slot, true);
    if (events.records == nullptr) {
        log_printf(LOG_ERROR, "SYSEVENT: Couldn't create queue\n");
        return -1;
    }
    return 0;
}

int sysevent_post(sysevent_kind kind, int index, int value, int state) {
    xqueue *records = events.records;
    const event_record record{timer_wall_seconds(), kind, index, value, state};
    if (records == nullptr) return -1;
    // For months nobody may have read any: the oldest goes.
    while (xqueue_write(records, &record, sizeof record) != 0)
        if (xqueue_skip(records, sizeof record) != 0) return -1;
    return OS_INTERRUPT_POST_HISR(&events.interrupt);
}

int sysevent_read(char *text, std::size_t size, std::int64_t ticks) {
    xqueue *records = events.records;
    if (records == nullptr || size == 0) return -1;
    event_record record{};
    while (xqueue_read(records, &record, sizeof record) != 0)
        if (OS_EVENT_FLAG_TIMEDWAIT(&events.flags, event_waiting, OS_EVENT_ANY | OS_EVENT_CONSUME,
                                    nullptr, ticks) != 0)
            return -1;
    const int length =
        std::snprintf(text, size, "%u,%d,%d,%d,%d", record.seconds, static_cast<int>(record.kind),
                      record.index, record.value, record.state);
    return std::min(length, static_cast<int>(size) - 1);
}

void sysevent_set_level(int level) {
    events.level = std::clamp(level, 0, 15);
}
int sysevent_level() {
    return events.level;
}
