// Commands that do something at once.
#include "cmd/mci/commands.h"

#include "board/hwconfig/hwconfig.h"
#include "board/startup/startup.h"
#include "board/systemstate/systemstate.h"
#include "cmd/services/services.h"
#include "drives/alloc/alloc.h"
#include "fs/posix/descriptor.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/terminal/terminal.h"
#include "runtime/times/times.h"
#include "store/realms/realms.h"
#include "store/record/record.h"
#include "sysvars/clock/clock.h"
#include "sysvars/core/core.h"
#include "sysvars/forms/forms.h"

#include <array>
#include <ctime>

namespace mci {

// ---------------------------------------------------------------- storing

int save(const std::string &) {
    if (!pending_save()) return mci_refuse(0, "NOTHING TO SAVE, ALREADY SAVED");
    mci_reply("OK\\QUEUED");
    return 0;
}

int write_form(const std::string &) {
    return sv_save_now() == 0 ? mci_ok() : mci_refuse(0, "WRITE FAILED");
}

int save_calibration(const std::string &) {
    constexpr int patience = 3 * os_ticks_per_second();
    if (!pending_save()) return mci_refuse(0, "NOTHING TO SAVE");
    for (int waited = 0; pending_exists() && waited < patience; ++waited) OS_SLEEP(1);
    return pending_exists() ? mci_refuse(0, "FAILED TO SAVE CAL DATA") : mci_ok();
}

// There is no such chip any more; who asks for it goes on with the help screen.
int reset_eeprom(const std::string &) {
    mci_ok();
    return 1;
}

// A drive that is getting the settings would keep them.
void restore_settings() {
    drv_finish_choice();
    factory_restore_hooks_run();
}

int restore_factory(const std::string &) {
    restore_settings();
    return mci_ok();
}

// ---------------------------------------------------------------- time

int show_time(const std::string &) {
    const int offset = sys_utc_offset();
    tn_printf("Current time %s %s\r\n",
              time_text(local_time_now(offset), "%H:%M:%S %d-%m-%Y").c_str(),
              utc_offset_text(offset).c_str());
    return 0;
}

namespace {

void tell_event_database() {
    const posix::descriptor pipe("/tool/spipe/dbase", posix::WRONLY);
    if (!pipe) {
        log_printf(LOG_DEBUG, "CLOCK: failed to open database pipe\n");
        return;
    }
    const std::int32_t offset = sys_utc_offset();
    const std::int64_t local = local_time_now(offset);
    const std::string line =
        str_printf("%u,%d,0,\"RTC reset (MCI)\",\"%s\"\r\n", static_cast<unsigned>(local - offset),
                   offset, time_text(local, "(%H:%M:%S %d/%b/%Y)").c_str());
    posix::write(pipe.fd(), line.data(), line.size());
}

} // namespace

// SET_TIME\YY\MM\DD\HH\MM, as the clocks on the wall show it.
int set_time(const std::string &message) {
    struct {
        long least, most;
    } constexpr ranges[] = {{0, 2105}, {1, 12}, {1, 31}, {0, 23}, {0, 59}};
    std::array<long, std::size(ranges)> given{};
    for (std::size_t n = 0; n < given.size(); ++n) {
        const int status = mci_get_number(message, 2 + n, static_cast<int>(n) + 1, &given[n],
                                          ranges[n].least, ranges[n].most);
        if (status != 0) return status;
    }
    auto [year, month, day, hour, minute] = given;
    if (year < 100) year += 2000;
    if (year < 2000) return mci_invalid(1);
    std::tm parts{};
    parts.tm_year = static_cast<int>(year) - 1900;
    parts.tm_mon = static_cast<int>(month) - 1;
    parts.tm_mday = static_cast<int>(day);
    parts.tm_hour = static_cast<int>(hour);
    parts.tm_min = static_cast<int>(minute);
    const std::time_t local = timegm(&parts);
    if (parts.tm_mday != day) return mci_invalid(3); // the 31st of April
    // Daylight saving may be another one then: the second round knows.
    for (int round = 0; round < 2; ++round) {
        clock_set(static_cast<std::uint32_t>(local - sys_utc_offset()));
        clock_update_zone();
    }
    tell_event_database();
    return mci_ok();
}

// ---------------------------------------------------------------- cameras and relays

int set_termination(const std::string &message) {
    std::string text;
    if (!mci_get_field(message, 2, &text)) return mci_missing(1);
    if (!str_is_hex(text) || text.empty() || text.size() > 16) return mci_invalid(1);
    const mask64 mask = mask64_from_hex(text);
    sys_set_terminated(mask);
    log_printf(LOG_DEBUG, "MCI: temp = %s, term mask = %08X%08X\n", text.c_str(),
               static_cast<unsigned>(mask >> 32), static_cast<unsigned>(mask));
    return mci_ok();
}

int show_termination(const std::string &) {
    mci_reply("TERM\\%08X%08X", safe_config.term_on[1].load(), safe_config.term_on[0].load());
    return 0;
}

int control_recording(const std::string &message) {
    std::string what;
    if (!mci_get_field(message, 2, &what)) return mci_missing(1);
    const bool starts = stricmp(what, "START") == 0;
    if (!starts && stricmp(what, "STOP") != 0) return mci_invalid(1);
    record_set_paused(!starts);
    return mci_ok();
}

// For test rigs. The next alarm drives the relay again.
int drive_relay(const std::string &message) {
    long relay = 0;
    long state = 0;
    if (const int status = mci_get_number(message, 2, 1, &relay, 1, 2); status != 0) return status;
    if (const int status = mci_get_number(message, 3, 2, &state, 0, 1); status != 0) return status;
    return cmd_calls.switch_relay(static_cast<int>(relay), state != 0) == 0
               ? mci_ok()
               : mci_refuse(1, "NO SUCH RELAY");
}

int test_alarms(const std::string &) {
    const int silent = cmd_calls.find_silent_contact();
    if (silent == 0) return mci_ok();
    return mci_refuse(1, ("NO READING FROM ALARM " + std::to_string(silent)).c_str());
}

int refuse_format(const std::string &) {
    return mci_refuse(1, "Format not currently supported");
}

int not_implemented(const std::string &) {
    return mci_refuse(1, "NOT_IMPLEMENTED");
}

int select_input(const std::string &message) {
    long channel = 0;
    long option = 0;
    if (const int status = mci_get_number(message, 2, 1, &channel, 0, 255); status != 0)
        return status;
    std::string text;
    if (mci_get_field(message, 3, &text) && text.size() == 1 && text[0] >= '0' && text[0] <= '3')
        option = text[0] - '0';
    else if (!text.empty())
        log_printf(LOG_DEBUG, "MCI: invalid codec/presel option\n");
    mci_reply("FAIL\\%ld\\%ld\\%ld", channel, option & 1, option >> 1);
    return 0;
}

int show_calibration_error(const std::string &) {
    mci_reply("CAL_ERROR\\");
    return 0;
}

int show_pulses(const std::string &) {
    mci_reply("OK\\0");
    return 0;
}

// ---------------------------------------------------------------- the way down

namespace {

void go_down(unit_end end) {
    const char *const name = hw_config.display_name.c_str();
    if (end == unit_end::halt)
        log_printf(LOG_DEBUG, "It is safe to shut down your %s when the HDD light turns off\n",
                   name);
    else
        log_printf(LOG_DEBUG, "The %s will restart automatically\n", name);
    unit_go_down(end, "Shutting down video recording.....");
}

// Whoever recorded has closed what he wrote.
void stop_recording() {
    constexpr int patience = 10 * os_ticks_per_second();
    set_system_up_state(SYSTEM_STOPPING, "Shutting down video recording.....");
    record_set_event_flag(3, RECORD_CHANGED);
    for (int waited = 0; record_enabled_mask() != 0 && waited < patience; ++waited) OS_SLEEP(1);
}

} // namespace

int shut_down(const std::string &message) {
    std::string how;
    if (!mci_get_field(message, 2, &how)) return mci_missing(1);
    const bool halts = stricmp(how, "SYSTEM") == 0;
    const bool restores = stricmp(how, "RESTORE") == 0;
    if (!halts && !restores && stricmp(how, "RESET") != 0) return mci_invalid(1);
    if (restores) restore_settings();
    go_down(halts ? unit_end::halt : unit_end::restart);
    return mci_ok();
}

int clear_video(const std::string &message) {
    std::string then;
    if (!mci_get_field(message, 2, &then)) return mci_missing(1);
    const bool stays = stricmp(then, "ONLY") == 0;
    const bool halts = stricmp(then, "SYSTEM") == 0;
    if (!stays && !halts && stricmp(then, "RESET") != 0) return mci_invalid(1);
    stop_recording();
    const bool is_cleared = fs_reinitialise_realms();
    // Nothing records until the next start: it comes even if some video is still there.
    if (stays)
        log_printf(LOG_DEBUG, "The system must be re-started to record again\r\n");
    else
        go_down(halts ? unit_end::halt : unit_end::restart);
    return is_cleared ? mci_ok() : mci_refuse(2, "SOME VIDEO COULD NOT BE CLEARED");
}

} // namespace mci
