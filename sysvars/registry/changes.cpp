// Who learns of a change: the variable's owner, the readers of changes and the form writer.
#include "sysvars/registry/internal.h"

#include "runtime/assertions/assertions.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "sysvars/xqueue/xqueue.h"

#include <mutex>

namespace sysvars {

// Initialised before any constructor runs, so a variable registered by another file's static
// object can't have its events wiped afterwards.
constinit os_event_flags save_events;
constinit os_event_flags change_events;
// One bit for each built-in group: group 3 sets 8.
std::uint32_t unsaved_peripherals = 0;
std::atomic<bool> master_form_read{false};

namespace {

// The changed variables form a list linked through the records themselves, from the oldest change
// to the newest. Each is in it at most once, and `changed_at` is 0 while it isn't in it.
record *oldest_change = nullptr;
record *newest_change = nullptr;
std::uint64_t changes = 0;

// The list's ends stand in for a missing neighbour. The record keeps its old links, so the caller
// has to set them anew.
void take_out(record &variable) {
    record *before = variable.changed_before;
    record *after = variable.changed_after;
    (before != nullptr ? before->changed_after : oldest_change) = after;
    (after != nullptr ? after->changed_before : newest_change) = before;
}

} // namespace

void tell_owner(record &variable, int index) {
    if (variable.callback == nullptr || has(variable, SV_INDEXED_WHOLE)) return;
    const bool array = is_array(variable);
    OS_ASSERT(array || variable.n_elements == 1, variable.n_elements);
    // The owner of an array gets the start of the array with the index; any other owner gets the
    // address of the element itself.
    variable.callback({&variable, array ? variable.value : element(variable, index),
                       number(variable, index), index});
}

// The counterpart of tell_owner for variables that are reported once as a whole. The number and
// the index are 0 and tell nothing.
void tell_owner_of_all(record &variable) {
    if (variable.callback == nullptr || !has(variable, SV_INDEXED_WHOLE)) return;
    variable.callback({&variable, variable.value, 0, 0});
}

// Moves the variable to the end of the list. After changes to A, B and A again the list holds B
// with 2 and A with 3, so a reader that has seen change 1 meets A once. Counting starts at 1,
// which leaves 0 for "never changed".
void mark_changed(record &variable) {
    variable.awaits_load = false;
    if (variable.changed_at != 0) take_out(variable);
    variable.changed_at = ++changes;
    variable.changed_before = newest_change;
    variable.changed_after = nullptr;
    (newest_change != nullptr ? newest_change->changed_after : oldest_change) = &variable;
    newest_change = &variable;
}

// Walks back from the newest change and stops at the first one already seen, so the cost depends
// on the news and not on the number of variables. Null when there is no news.
record *first_changed_after(std::uint64_t point) {
    record *found = nullptr;
    for (record *each = newest_change; each != nullptr && each->changed_at > point;
         each = each->changed_before)
        found = each;
    return found;
}

std::uint64_t last_change() {
    return changes;
}

void want_save(const record &variable) {
    if (!is_stored(variable)) return;
    if (!has(variable, SV_PERIPHERAL)) {
        os_event_flag_set(&save_events, save_master, OS_EVENT_OR);
    } else if (variable.group < SV_BUILT_IN_GROUPS) {
        // The bit is set before the event, so that the woken writer finds it. Peripheral variables
        // of other groups are passed over.
        unsaved_peripherals |= 1U << variable.group;
        os_event_flag_set(&save_events, save_peripherals, OS_EVENT_OR);
    }
}

} // namespace sysvars

// ---------------------------------------------------------------- marks

void sv_commit() {
    // Sets all 32 bits, so a reader waiting for any one of them wakes.
    os_event_flag_set(&sysvars::change_events, ~0U, OS_EVENT_OR);
}

// Asks for a save without recording a change, so readers of changes don't hear of it.
void sv_mark_dirty(const char *name) {
    sv_guard guard;
    auto *variable = find_sysvar(name);
    if (variable == nullptr) return;
    sysvars::record_of(*variable).awaits_load = false;
    sysvars::want_save(sysvars::record_of(*variable));
}

void sv_mark_changed(const char *name) {
    // Taking the guard may mean waiting, which an interrupt routine can't do; such callers have
    // sv_post_change.
    if (OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD) return;
    {
        sv_guard guard;
        auto *variable = find_sysvar(name);
        if (variable == nullptr) return;
        sysvars::mark_changed(sysvars::record_of(*variable));
        sysvars::want_save(sysvars::record_of(*variable));
    }
    sv_commit();
}

// Marks every variable that shares at least one byte with the storage. An array of four 4-byte
// elements at address 100 ends at 116: a change of 4 bytes at 112 marks it, one at 116 doesn't.
void sv_mark_storage_changed(const void *storage, std::size_t size) {
    const auto begin = reinterpret_cast<std::uintptr_t>(storage);
    {
        sv_guard guard;
        for (sysvars::record *each : sysvars::by_name()) {
            const auto value = reinterpret_cast<std::uintptr_t>(each->value);
            const auto length = static_cast<std::uintptr_t>(each->element_size) *
                                static_cast<unsigned>(each->n_elements);
            if (value >= begin + size || value + length <= begin) continue;
            sysvars::mark_changed(*each);
            sysvars::want_save(*each);
        }
    }
    sv_commit();
}

// ---------------------------------------------------------------- changes from interrupt routines

namespace {

using posted_name = std::array<char, sizeof(sysvar_entry::name)>;
constexpr std::size_t queue_words = 960;
constexpr std::uint32_t names_posted = 1;

struct {
    std::atomic<xqueue *> names{nullptr}; // null before sv_start
    os_interrupt routine;
    os_event_flags events;
} posts;

// Only passes the signal on, since marking needs a thread.
void wake_marker(os_interrupt *, std::uint32_t) {
    os_event_flag_set(&posts.events, names_posted, OS_EVENT_OR);
}

void mark_posted_names(std::intptr_t, void *) {
    for (;;) {
        // The event is consumed before the queue is emptied. A name posted meanwhile sets it
        // again, so none is left lying, and several posts may share one wake-up.
        OS_EVENT_FLAG_WAIT(&posts.events, names_posted, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr);
        posted_name name;
        while (xqueue_read(posts.names, name.data(), name.size()) == 0)
            sv_mark_changed(name.data());
    }
}

} // namespace

int sv_post_change(const char *name) {
    if (posts.names == nullptr) return -1;
    posted_name copy{};
    // Longer names are cut; the zeroed array supplies the terminator.
    std::string_view(name).copy(copy.data(), copy.size() - 1);
    const int result = xqueue_write(posts.names, copy.data(), copy.size());
    // Posted after the name is in the queue, so the woken task finds it. The result tells only
    // whether the name was queued.
    if (OS_INTERRUPT_POST_HISR(&posts.routine) != 0)
        log_printf(LOG_ERROR, "SYS_VARS: ERROR posting HISR\n");
    return result;
}

void sv_start() {
    static std::once_flag once;
    std::call_once(once, [] {
        OS_EVENT_FLAG_CREATE(&sysvars::change_events, "notify");
        OS_EVENT_FLAG_CREATE(&sysvars::save_events, "upd_mf");
        OS_EVENT_FLAG_CREATE(&posts.events, "upd_sv");
        if (OS_INTERRUPT_CREATE(&posts.routine, "sv_upd", os_no_vector, 0, nullptr, wake_marker,
                                nullptr) != 0)
            log_printf(LOG_ERROR, "SYS_VARS: failed to create sv_update_hisr\n");
        // Set after the events and the interrupt routine exist, because sv_post_change takes a
        // non-null queue as the sign that it may use them.
        posts.names = xqueue_create(queue_words, true);
        if (posts.names == nullptr) {
            log_printf(LOG_ERROR, "SYS_VARS: Couldn't create completion queue\n");
            // Without a queue there is neither the task nor the command, and later calls don't try
            // again.
            return;
        }
        if (create_task("UPD_SV", mark_posted_names, 0, nullptr, 8192, 10) == nullptr)
            log_printf(LOG_ERROR, "SYS_VARS: Couldn't create UPD_SV task\n");
        tn_cmd_add("SVARS", sysvars::list_command,
                   "<group> list the system variables, of one group or all\r\n");
    });
}
