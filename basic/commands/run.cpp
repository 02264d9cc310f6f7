#include "basic/commands/commands.h"
#include "basic/devices/devices.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/outside/outside.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/scheduler.h"
#include "basic/values/values.h"
#include "board/eeprom/eeprom.h"
#include "board/startup/startup.h"
#include "board/watchdog/watchdog.h"
#include "runtime/logger/logger.h"

void program_begin(const bas_line_ref &first) {
    program_stop();
    program_cancel_reload();
    bas_devices_close();
    var_free_globals();
    outside_begin();
    program_set_drives();
    if (first != nullptr) proc_start(first);
    bas_program.is_running = true;
}

void program_set_drives() {
    var_set_str("DATADRIVE$", eeprom_boot.datadrive);
    var_set_str("SYSTEMDRIVE$", eeprom_boot.appdrive);
    var_set_str("TEMPDRIVE$", eeprom_boot.tempdrive);
}

// RUN, RUN 100 or RUN "file".
bas_flow bas_run(bas_statement_run &run) {
    if (bas_is_running()) {
        log_printf(LOG_DEBUG, "Program already running\n");
        return bas_flow::next;
    }
    bas_line_ref first;
    if (bas_has_more(run)) {
        const bas_value from = bas_exp(run.text, run.position);
        if (from.is_text())
            program_load(from.text);
        else
            first = line_find_or_fail(bas_integer(from));
    }
    program_begin(first != nullptr ? first : line_after(0));
    return bas_flow::ended;
}

bas_flow bas_end(bas_statement_run &) {
    wdog_set_countdown_900000();
    throw bas_program_end();
}

// Another process, or the one that says so.
bas_flow bas_stop(bas_statement_run &run) {
    if (!bas_has_more(run)) return bas_flow::ended;
    const int number = bas_integer_argument(run);
    if (number == -1 || number == run.process.number) return bas_flow::ended;
    proc_free(number);
    bas_program.is_locked = false;
    return bas_flow::next;
}

// The program's other processes go on until the unit has been up for a while.
bas_flow bas_sysboot(bas_statement_run &run) {
    const int reason = bas_has_more(run) ? bas_integer_argument(run) : 1;
    const auto restart = [reason] {
        if (unit_has_just_started()) return false;
        wdog_restart(static_cast<std::uint32_t>(reason));
        throw bas_program_end();
    };
    if (!restart())
        bas_process_wait(run.process, {.state = BAS_WAITS_SLEEP, .is_over = restart}, true);
    return bas_flow::next;
}
