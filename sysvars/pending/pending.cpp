#include "sysvars/pending/pending.h"

#include "board/bootwords/bootwords.h"
#include "board/hwconfig/hwconfig.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/servant/servant.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "sysvars/pending/internal.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <cstring>

namespace {

enum save_events : std::uint32_t { SAVE_CHANGED = 1, SAVE_NOW = 2 };
os_event_flags events;

// Under sv_guard.
bool boot_changed = false;
bool cal_changed = false;
bool cal_is_dated = false; // what a failed store tries again isn't one more calibration

// ---------------------------------------------------------------- into the records in use

// Only the bytes that differ: whoever reads other fields meanwhile notices nothing.
template <typename Record> void put_into_use(Record &used, const Record &pending) {
    auto *const to = reinterpret_cast<std::uint8_t *>(&used);
    const auto *const from = reinterpret_cast<const std::uint8_t *>(&pending);
    std::size_t first = sizeof used;
    std::size_t last = 0;
    for (std::size_t at = 0; at < sizeof used; ++at) {
        if (to[at] == from[at]) continue;
        to[at] = from[at];
        first = std::min(first, at);
        last = at;
    }
    if (first <= last) sv_mark_storage_changed(to + first, last - first + 1);
}

void report(const char *record, const char *failed, int status) {
    if (status < 0)
        log_printf(LOG_ERROR, "MCI: ----FAILED TO SAVE %s DATA----\r\n", failed);
    else
        log_printf(LOG_ERROR, "MCI: %s data %s\r\n", record,
                   status == 0 ? "updated" : "not changed");
}

void take_unit_name() {
    if (std::strcmp(safe_config.unit_name, eeprom_boot.site_name) == 0) return;
    strncpy_term(safe_config.unit_name, eeprom_boot.site_name);
    sv_mark_changed("site_id");
}

void save_boot() {
    if (!boot_changed) return;
    log_printf(LOG_DEBUG, "MCI: boot update requested\n");
    eeprom_boot_data next = eeprom_boot_pending;
    // Another drive holds from the next start on, or once it has the settings.
    std::memcpy(next.appdrive, eeprom_boot.appdrive, sizeof next.appdrive);
    put_into_use(eeprom_boot, next);
    take_unit_name();
    const int status = eeprom_write_boot(eeprom_boot);
    boot_changed = status < 0;
    report("boot", "BOOT", status);
}

void save_cal() {
    if (!cal_changed) return;
    log_printf(LOG_DEBUG, "MCI: cal update requested\n");
    eeprom_cal_data &cal = eeprom_cal_pending;
    if (!cal_is_dated) {
        const std::string today = time_text(timer_wall_seconds(), "%d%m%Y");
        ++cal.calibrations;
        if (cal.first_calibration[0] == 0) strncpy_term(cal.first_calibration, today);
        strncpy_term(cal.last_calibration, today);
        cal_is_dated = true;
    }
    put_into_use(eeprom_cal, cal);
    const int status = eeprom_write_cal(eeprom_cal);
    cal_changed = status < 0;
    report("cal", "CAL", status);
}

// False when flash didn't take it.
bool save() {
    const sv_guard guard;
    save_boot();
    save_cal();
    return !boot_changed && !cal_changed;
}

void save_changes(std::intptr_t, void *) {
    constexpr int gather_seconds = 1;
    constexpr int retry_seconds = 60;
    const auto wait = [](std::uint32_t wanted, std::int64_t seconds) {
        std::uint32_t found = 0;
        OS_EVENT_FLAG_TIMEDWAIT(&events, wanted, OS_EVENT_ANY | OS_EVENT_CONSUME, &found,
                                seconds < 0 ? -1 : seconds * os_ticks_per_second());
        return found;
    };
    for (;;) {
        if ((wait(SAVE_CHANGED | SAVE_NOW, -1) & SAVE_NOW) == 0) wait(SAVE_NOW, gather_seconds);
        while (!save()) wait(SAVE_NOW, retry_seconds);
    }
}

// An orderly end isn't one of the quick restarts that lead to safe mode. One that was asked for
// stays so.
std::intptr_t save_the_rest(std::intptr_t) {
    constexpr std::uint32_t most_counted = 239;
    save();
    const std::uint32_t count = boot_word_read(BOOT_WORD_BOOT_COUNT);
    if (count > most_counted) return count;
    boot_clear_count();
    return 0;
}

void note_change(bool &changed) {
    changed = true;
    os_event_flag_set(&events, SAVE_CHANGED, OS_EVENT_OR);
}

} // namespace

void pending_init() {
    if (OS_EVENT_FLAG_CREATE(&events, "mci_save") != 0)
        log_printf(LOG_ERROR, "MCI: failed to create save event group\n");
    if (create_task("MCI_save", save_changes, 0, nullptr, 8192, 10) == nullptr)
        log_printf(LOG_ERROR, "MCI: failed to create MCI save task\n");
    shutdown_hook_add(save_the_rest);
    add_boot_options_command();
}

void pending_change_boot(const std::function<void(eeprom_boot_data &)> &change) {
    const sv_guard guard;
    change(eeprom_boot_pending);
    note_change(boot_changed);
}

void pending_change_cal(const std::function<void(eeprom_cal_data &)> &change) {
    const sv_guard guard;
    change(eeprom_cal_pending);
    cal_is_dated = false;
    note_change(cal_changed);
}

// What stood behind a shorter text goes, too.
void pending_set_text(std::span<char> field, std::string_view text) {
    std::ranges::fill(field, '\0');
    strncpy_term(field, utf8_cut(text, field.size() - 1));
}

void pending_set_unit_name(std::string_view name) {
    std::string shown(name);
    std::ranges::replace_if(
        shown, [](unsigned char each) { return each <= ' ' || each == '_'; }, '-');
    pending_set_text(&eeprom_boot_data::site_name, shown);
}

void pending_store_variable(const sv_change &change) {
    const auto *const used = static_cast<const std::uint8_t *>(change.variable->value);
    const std::ptrdiff_t place = used - reinterpret_cast<const std::uint8_t *>(&eeprom_boot);
    std::copy_n(used, change.variable->element_size,
                reinterpret_cast<std::uint8_t *>(&eeprom_boot_pending) + place);
    if (eeprom_write_boot(eeprom_boot) < 0) note_change(boot_changed);
}

bool pending_exists() {
    const sv_guard guard;
    return boot_changed || cal_changed;
}

bool pending_save() {
    if (!pending_exists()) return false;
    os_event_flag_set(&events, SAVE_NOW, OS_EVENT_OR);
    return true;
}
