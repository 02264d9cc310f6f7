// A program that ended with an error comes back half a minute later, but not for ever: after six
// errors within half an hour it stays at the prompt.
#include "basic/commands/commands.h"
#include "basic/printing/printing.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/scheduler.h"
#include "board/eeprom/eeprom.h"
#include "board/rtc/rtc.h"
#include "board/watchdog/watchdog.h"
#include "fs/tree/tree.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"

#include <cstdio>
#include <optional>

namespace {

constexpr int most_errors = 5;
constexpr std::int64_t reload_after_ms = 30'000;
constexpr std::int64_t error_period_ms = 1'800'000;

int errors = 0;
std::optional<std::int64_t> period_began;
std::optional<std::int64_t> reload_at;
bool is_stored = true; // what is in memory

// The words in which the program finds what happened.
constexpr unsigned error_line_word = 1, error_number_word = 2, reloaded_word = 3;

void count_error() {
    const std::int64_t now = kernel::now_ms();
    if (!period_began || now - *period_began > error_period_ms) {
        period_began = now;
        errors = 1;
    }
    reload_at.reset();
    if (errors <= most_errors) reload_at = now + reload_after_ms;
    wdog_set_countdown_900000();
}

std::string stored_program() {
    return "/" + std::string(eeprom_boot.appdrive) + "/BASIC/" + bas_program_name() + ".BAS";
}

} // namespace

void program_report(const bas_fault &fault, bool is_typed) {
    if (fault.number >= 0) {
        bas_program.error_line = bas_program.line;
        bas_program.error_number = fault.number;
        if (bas_program.on_error != 0) {
            rtc_var_write(error_line_word, static_cast<std::uint32_t>(bas_program.line));
            rtc_var_write(error_number_word, static_cast<std::uint32_t>(fault.number));
        }
    }
    std::fprintf(bas_output(), "\nERROR in line %d: %s\n", bas_program.line, fault.text.c_str());
    std::fflush(bas_output());
    prn_console().column = 1;
    if (is_typed) return;
    // The console may have lost it by the time somebody looks.
    log_printf(LOG_ERROR, "BASIC: ERROR in line %d: %s\n", bas_program.line, fault.text.c_str());
    count_error();
}

void program_start_stored() {
    // Most units have none, and nothing to say about it.
    if (!program_is_chosen() && fs_is_missing(stored_program().c_str())) return;
    try {
        program_load(stored_program());
        program_begin(line_after(0));
    } catch (const bas_fault &fault) {
        program_report(fault, false);
    }
}

void program_look_for_reload() {
    if (!reload_at || kernel::now_ms() < *reload_at) return;
    // A card that is out is no fault of the program.
    if (is_stored && !fs_is_mount_point(("/" + std::string(eeprom_boot.appdrive)).c_str())) {
        reload_at = kernel::now_ms() + reload_after_ms;
        return;
    }
    reload_at.reset();
    if (!program_may_start()) return;
    ++errors;
    rtc_var_write(reloaded_word, 204);
    if (is_stored)
        std::fprintf(bas_output(), "\r\nReloading \"%s\"\r\n", stored_program().c_str());
    else
        std::fputs("\r\nStarting the typed program again\r\n", bas_output());
    std::fflush(bas_output());
    if (is_stored)
        program_start_stored();
    else
        program_begin(line_after(0));
}

void program_cancel_reload() {
    reload_at.reset();
}

void program_lines_typed() {
    program_cancel_reload();
    is_stored = false;
}

void program_is_stored() {
    is_stored = true;
}

void program_forget_errors() {
    errors = 1;
}
