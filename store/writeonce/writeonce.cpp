/*
 * Keeps the recordings of a run from being overwritten and judges when the store is full. Changed
 * settings and newly begun partitions only leave events; one task collects them, begins or ends
 * runs, and compares the space that is left with the warning level. The state is copied to boot
 * words at each change, so that a restart can take up a full or paused run before anything is
 * recorded. The settings must exist and be loaded before the task is started, since the first
 * decisions depend on the mode.
 */
#include "store/writeonce/writeonce.h"

#include "board/bootwords/bootwords.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/timers/timers.h"
#include "store/protect/protect.h"
#include "store/record/record.h"
#include "store/services/services.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <utility>

namespace {

// ---------------------------------------------------------------- what users set and see

enum mode_bits : int { MODE_ON = 1, MODE_PAUSES = 2 };
// The bits add up: 1 protects, 3 also pauses. 2 alone counts as off for the task, which asks for
// MODE_ON first.
sv_int mode{0};
sv_int warning_percent{10};
sv_int reset_request{0};
sv_word start_time{0};
sv_word end_time{0};

enum event_bits : std::uint32_t {
    EVENT_PARTITION = 1, // the recording has moved to another one
    EVENT_RESET = 4,
    EVENT_WARNING_LEVEL = 8,
    EVENT_MODE = 0x10,
    EVENT_ALL = 0x1f,
};
os_event_flags events;
// Set by the task once it has its listener and the older run is counted. Until then changes leave
// no event, and the first round of the task makes up for them.
std::atomic<bool> is_ready{false};

void tell(std::uint32_t event, const char *what) {
    if (is_ready)
        os_event_flag_set(&events, event, OS_EVENT_OR);
    else if (event == EVENT_RESET) // the others are read when the task starts
        log_printf(LOG_DEBUG, "WO: ERROR - setting %s chg event before wonce init\n", what);
}

// The exchange gives the old value back, so that writing the same value again doesn't mark the
// setting as changed.
void set_time(sv_word &time, const char *name, std::uint32_t value) {
    if (time.exchange(value) != value) sv_mark_changed(name);
}

// Without a run or without partitions all space counts as left, which also avoids a division by 0.
// With 2 of 5 partitions to go the result is 40; the clamp keeps it from 0 to 100.
std::int32_t remaining_percent() {
    const auto all = static_cast<int>(fs_domain_partitions(REC_DOMAIN_PRIMARY));
    if ((mode & MODE_ON) == 0 || all == 0) return 100;
    return std::clamp(fs_write_once_files_to_go(-1), 0, all) * 100 / all;
}

// ---------------------------------------------------------------- what survives a restart

enum record_flags : std::uint32_t { FLAG_FULL = 1, FLAG_RECORDING = 2, FLAG_WARNED = 4 };
// Once the task runs, nothing else changes these.
std::uint32_t flags = FLAG_RECORDING;
bool has_run = false;

// Both copies change together, so that a power failure finds the latest state.
void set_flags(std::uint32_t changed) {
    flags = changed;
    boot_word_write(BOOT_WORD_RECORD_FLAGS, flags);
}

// Three flags make at most 7, so larger values can't come from here. 0 would mean a pause without
// a full store, and is taken as nothing stored. A plain 1 is valid: full and paused.
std::uint32_t stored_flags() {
    const std::uint32_t stored = boot_word_read(BOOT_WORD_RECORD_FLAGS);
    return stored == 0 || stored >= 8 ? FLAG_RECORDING : stored;
}

// From the present partition on, which is stored as one number above 0.
void set_run() {
    const fs_partition_id start = fs_write_once_start();
    has_run = true;
    fs_set_write_once(start_time, start ? 1 : 0);
    // The realm lies above the lower 24 bits and the file in them, and 1 is added since 0 means
    // that there is no run. Realm 1, file 5 gives 0x01000006. Without a present partition the word
    // is 1, just as for realm 0, file 0.
    boot_word_write(BOOT_WORD_RUN_START,
                    start ? static_cast<std::uint32_t>(start.realm << 24 | start.file) + 1 : 1);
}

// Both words are cleared together with the store's own limits, or the next start would take the
// old run up again.
void forget_run() {
    has_run = false;
    fs_set_write_once(0, -1);
    boot_word_write(BOOT_WORD_RUN_START, 0);
    boot_word_write(BOOT_WORD_RUN_COUNT, 0);
}

// One bit of the word tells whether its other bits hold a valid count; whoever reads the count
// must mask it out.
bool run_counts() {
    return (boot_word_read(BOOT_WORD_RUN_COUNT) & BOOT_RUN_COUNTS) != 0;
}

// In another unit, or after years without power, only the settings tell of the run.
void take_up_stored_run() {
    log_printf(LOG_ERROR, "Write Once: Recordings are kept as before, wo_reset starts anew\n");
    // The start is unknown, but the word must not be 0, or there would be no run. The count is
    // written without its mark, so that the task counts by time later.
    boot_word_write(BOOT_WORD_RUN_START, 1);
    boot_word_write(BOOT_WORD_RUN_COUNT, 0);
    if (end_time != 0) set_flags(flags | FLAG_FULL);
}

void take_up_run() {
    if (boot_word_read(BOOT_WORD_RUN_START) == 0 && start_time != 0) take_up_stored_run();
    has_run = boot_word_read(BOOT_WORD_RUN_START) != 0;
    if (!has_run) return;
    const std::uint32_t count = boot_word_read(BOOT_WORD_RUN_COUNT) & ~BOOT_RUN_COUNTS;
    // Partitions can't be looked through yet. Without a valid count all of them pass for begun,
    // until count_older_run puts a number in place of that.
    fs_set_write_once(start_time, run_counts() ? static_cast<int>(count) : fs_all_begun);
}

// Older units didn't count what the run has begun: whatever lies in its time.
void count_older_run() {
    if (!has_run || run_counts()) return;
    const auto own = fs_find_partitions(REC_DOMAIN_PRIMARY, start_time, ~std::uint32_t{0});
    // With three partitions since the start, the run counts as having begun four.
    fs_set_write_once(start_time, static_cast<int>(own.size()) + 1); // one may begin just now
}

// ---------------------------------------------------------------- the run

enum zone_inputs : int { INPUT_LOW = 0, INPUT_FULL = 1 };

void start_recording() {
    log_printf(LOG_DEBUG, "WO: start_recording - curr=%d\n", (flags & FLAG_RECORDING) != 0);
    // The flag stands for what the record task was told last, so that it hears of changes only.
    if ((flags & FLAG_RECORDING) != 0) return;
    log_printf(LOG_ERROR, "Write Once: Recording restarted\n");
    set_flags(flags | FLAG_RECORDING);
    record_set_paused(false);
}

void stop_recording() {
    log_printf(LOG_DEBUG, "WO: stop_recording - curr=%d\n", (flags & FLAG_RECORDING) != 0);
    if ((flags & FLAG_RECORDING) == 0) return;
    log_printf(LOG_ERROR, "Write Once: Recording paused\n");
    // The flag is stored before the pause takes effect: if the power fails in between, the unit
    // still comes back paused.
    set_flags(flags & ~FLAG_RECORDING);
    record_set_paused(true);
}

int warning_partitions() {
    const auto all = static_cast<int>(fs_domain_partitions(REC_DOMAIN_PRIMARY));
    // Rounded to the nearest whole partition: 40 percent of five is 250 / 100, so 2. 10 percent of
    // four is 90 / 100, so 0, and then no warning comes.
    return (all * std::clamp(warning_percent.load(), 0, 100) + 50) / 100;
}

// The flags tell which inputs are on, so they are read before they are cleared.
void forget_conditions() {
    if ((flags & FLAG_FULL) != 0) store_calls.set_zone_input(INPUT_FULL, false);
    if ((flags & FLAG_WARNED) != 0) store_calls.set_zone_input(INPUT_LOW, false);
    set_flags(flags & ~(FLAG_FULL | FLAG_WARNED));
}

// The start time comes before set_run, which hands it to the store. Recording starts again last,
// when the limits of the new run are known.
void begin_run() {
    forget_conditions();
    set_time(start_time, "wo_start_time", timer_wall_seconds());
    set_time(end_time, "wo_end_time", 0);
    set_run();
    start_recording();
}

void end_run() {
    forget_conditions();
    set_time(start_time, "wo_start_time", 0);
    set_time(end_time, "wo_end_time", 0);
    forget_run();
    start_recording();
}

void follow_full_store() {
    // With mode 1 the run loses its protection here, so that recording can go on over it.
    fs_keep_write_once((mode & MODE_PAUSES) != 0);
    if ((mode & MODE_PAUSES) != 0)
        stop_recording();
    else
        start_recording();
}

// What the run has recorded until now is kept, and it goes on.
void go_on_with_run() {
    store_calls.set_zone_input(INPUT_FULL, false);
    set_flags(flags & ~FLAG_FULL);
    set_time(end_time, "wo_end_time", 0);
    // In mode 1 the full store had given up its protection. It must be back before recording goes
    // on, or the new space would not be used first.
    fs_keep_write_once(true);
    start_recording();
}

// Nobody tells when space runs out: it is judged whenever a partition was begun. Of a full run only
// after a drive has come: back into the unit, or in another one's place.
void judge() {
    static std::uint32_t known_partitions = 0;
    const std::uint32_t partitions = fs_domain_partitions(REC_DOMAIN_PRIMARY);
    // The count is renewed in each call, also when there is nothing else to do. A drive that goes
    // takes it from 5 to 0, and its return from 0 to 5 counts as a drive that has come.
    const bool has_drive_come = std::exchange(known_partitions, partitions) < partitions;
    if ((flags & FLAG_FULL) != 0 && !has_drive_come) return;
    const int left = fs_write_once_files_to_go(-1);
    if ((flags & FLAG_FULL) != 0) {
        // The full drive itself has come back, so nothing changes.
        if (left <= 0) return;
        go_on_with_run();
    }
    // With no partitions at all nothing is left either, but that is a missing drive and not a full
    // store.
    if (left == 0 && partitions != 0) {
        // Full takes the place of low, so only one of the two inputs stays on.
        if ((flags & FLAG_WARNED) != 0) store_calls.set_zone_input(INPUT_LOW, false);
        set_flags((flags | FLAG_FULL) & ~FLAG_WARNED);
        set_time(end_time, "wo_end_time", timer_wall_seconds());
        follow_full_store();
        store_calls.set_zone_input(INPUT_FULL, true);
    } else if (left > 0 && left <= warning_partitions() && (flags & FLAG_WARNED) == 0) {
        // The flag makes the warning come once, until the run or the warning level changes or the
        // store is full.
        log_printf(LOG_DEBUG, "WO: LOW WARNING\n");
        store_calls.set_zone_input(INPUT_LOW, true);
        set_flags(flags | FLAG_WARNED);
    }
}

void serve(std::uint32_t happened) {
    log_printf(LOG_DEBUG, "WO ev flags=%04X, flags %04X (mode=%04X)\n", happened, flags,
               mode.load());
    // A reset comes first, whatever the mode is, so that the steps below already see the new run.
    if ((happened & EVENT_RESET) != 0) begin_run();
    if ((mode & MODE_ON) == 0) {
        if ((happened & EVENT_MODE) != 0)
            end_run();
        else if (has_run)
            forget_run(); // a reset has begun one, which would keep the store from going round
        return;
    }
    if (!has_run) begin_run();
    // A change between 1 and 3 takes effect at once, even if the store has long been full.
    if ((happened & EVENT_MODE) != 0 && (flags & FLAG_FULL) != 0) follow_full_store();
    if ((happened & EVENT_WARNING_LEVEL) != 0 && (flags & FLAG_WARNED) != 0) {
        // The old warning is withdrawn, and judge gives it again if the space is low by the new
        // level too.
        store_calls.set_zone_input(INPUT_LOW, false);
        set_flags(flags & ~FLAG_WARNED);
    }
    judge();
}

// ---------------------------------------------------------------- the task

void run(std::intptr_t, void *) {
    while (fs_domain_partitions(REC_DOMAIN_PRIMARY) == 0) OS_SLEEP(2 * os_ticks_per_second());
    fs_domain_listener_add(
        [](const fs_partition_change &) {
            // Only leaves an event, so that the judging happens in the task.
            if ((mode & MODE_ON) != 0) os_event_flag_set(&events, EVENT_PARTITION, OS_EVENT_OR);
        },
        REC_DOMAIN_PRIMARY);
    // Needs the partitions, and so has to come after the wait for them.
    count_older_run();
    // The flags outlast a restart; the inputs are set again from them.
    if ((flags & FLAG_FULL) != 0) store_calls.set_zone_input(INPUT_FULL, true);
    if ((flags & FLAG_WARNED) != 0) store_calls.set_zone_input(INPUT_LOW, true);
    is_ready = true;
    for (std::uint32_t happened = EVENT_PARTITION | EVENT_MODE;;) { // it may have changed since
        serve(happened);
        // A paused unit begins no partition, and nobody tells that a drive has come.
        while (OS_EVENT_FLAG_TIMEDWAIT(&events, EVENT_ALL, OS_EVENT_ANY | OS_EVENT_CONSUME,
                                       &happened, 2 * os_ticks_per_second()) != 0)
            if ((mode & MODE_ON) != 0 && (flags & FLAG_FULL) != 0) judge();
        // The partition counts as used from its first record on.
        if ((happened & EVENT_PARTITION) != 0) OS_SLEEP(os_ticks_per_second());
    }
}

} // namespace

// The value of wo_reset is never read: setting it is what counts. Both times are stored, and tell
// of the run where the boot words are lost.
void wonce_vars_create() {
    const sv_definition table[] = {
        {"wo_mode", SV_SIGNED, &mode, 4, 1, [](const sv_change &) { tell(EVENT_MODE, "mode"); },
         "1: recordings aren't overwritten; 3: recording pauses when the store is full. A drive of "
         "another unit counts as this unit's own: archive first, then swap"},
        {"wo_warning_percent", SV_SIGNED, &warning_percent, 4, 1,
         [](const sv_change &) { tell(EVENT_WARNING_LEVEL, "warning"); },
         "Space that is left when the warning comes, in percent of the partitions"},
        {"wo_reset", SV_SIGNED | SV_NO_STORE, &reset_request, 4, 1,
         [](const sv_change &) { tell(EVENT_RESET, "reset"); },
         "Any value: the store may be filled once more, from here on"},
        {"wo_start_time", SV_UNSIGNED, &start_time, 4, 1, nullptr,
         "When filling it began, in seconds since 1970; 0: it hasn't"},
        {"wo_end_time", SV_UNSIGNED, &end_time, 4, 1, nullptr, "When it was full; 0: it isn't"},
        {"wo_remaining_percent", SV_F_SINT | SV_READ_ONLY | SV_NO_STORE,
         sv_function(remaining_percent), 4, 1, nullptr, "Space that is left, in percent"},
    };
    sv_register(SV_SYSTEM, table);
}

void wonce_init() {
    OS_EVENT_FLAG_CREATE(&events, "wonce_ev");
    flags = stored_flags();
    // With the mode off, a pause from before the restart no longer holds.
    if ((mode & MODE_ON) == 0)
        flags |= FLAG_RECORDING;
    else if ((flags & FLAG_RECORDING) == 0)
        record_set_paused(true);
    if ((mode & MODE_ON) != 0) take_up_run();
    // Protection is lifted only for a full store that goes on recording, which is mode 1.
    fs_keep_write_once((flags & FLAG_FULL) == 0 || (mode & MODE_PAUSES) != 0);
    // Started last, since from here on the task works with the flags and the run.
    create_task("WONCE", run, 0, nullptr, 16 * 1024, 10);
}
