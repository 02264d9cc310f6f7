#include "cmd/debugconsole/debugconsole.h"

#include "board/eeprom/eeprom.h"
#include "board/hwconfig/hwconfig.h"
#include "cmd/console/console.h"
#include "fs/posix/posix.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>

namespace {

// Plus signs that come quicker than this are text, not a request for the console.
constexpr std::uint32_t slow_plus_ms = 100;
constexpr int wanted_pluses = 3;
constexpr int longest_nap_ticks = 20;

std::string device; // "/tool/com1"

std::atomic<bool> log_is_wanted{false}; // once the operator there has gone

// False when nobody may have one.
bool run_session(bool may_ask) {
    const auto access = static_cast<debug_access>(eeprom_boot.console_access & 3);
    if (access == debug_access::off) {
        log_printf(LOG_DEBUG, "\nCOMPRS: serial command parser disabled\n");
        return false;
    }
    const auto session = std::make_unique<console_session>();
    session->state = may_ask && access == debug_access::password
                         ? console_session::login::wants_name
                         : console_session::login::done;
    process_telnet_requests(*session);
    log_printf(LOG_DEBUG, "\nCOMPRS: exit serial command parser\n");
    return true;
}

std::FILE *open_stream(const char *path, const char *mode) {
    std::FILE *stream = posix::fopen(path, mode);
    if (stream == nullptr) {
        log_printf(LOG_DEBUG, "COMPRS: Error opening %s\n", path);
        return nullptr;
    }
    std::setvbuf(stream, nullptr, *mode == 'r' ? _IONBF : _IOLBF, BUFSIZ);
    return stream;
}

// The log and the console share the line: the log is silent while an operator works.
void serve_operator() {
    std::FILE *output = open_stream(device.c_str(), "w");
    if (output == nullptr) return;
    std::FILE *before = OS_THREAD_STDOUT_GET();
    OS_THREAD_STDOUT_SET(output);
    log_is_wanted = log_output_is_enabled();
    log_enable_output(0);
    run_session(true);
    log_enable_output(log_is_wanted ? 1 : 0);
    OS_THREAD_STDOUT_SET(before);
    std::fclose(output);
}

// Commands of other services. Nobody can answer a question for a password here, so the pipe is open
// to whatever may write into it. A service's "quit" ends its session; others have commands to come.
void reader_task(std::intptr_t, void *) {
    std::FILE *input = open_stream("/tool/spipe/cmdinpipe", "r");
    std::FILE *output = open_stream("/tool/nil", "w");
    if (input == nullptr || output == nullptr) return;
    OS_THREAD_STDIN_SET(input);
    OS_THREAD_STDOUT_SET(output);
    while (run_session(false)) {
    }
}

void parser_task(std::intptr_t, void *) {
    log_printf(LOG_DEBUG, "COMPRS: Command Parser starting on %s %s\n", device.c_str(),
               device.c_str());
    std::FILE *input = open_stream(device.c_str(), "r");
    if (input == nullptr) return;
    OS_THREAD_STDIN_SET(input);

    int pluses = 0;
    std::uint32_t last_plus = 0;
    int nap = 1;
    for (;;) {
        const int key = tn_getc();
        if (key < 0) {
            OS_SLEEP(nap);
            nap = std::min(nap + 1, longest_nap_ticks);
            continue;
        }
        nap = 1;
        if (key != '+') {
            pluses = 0;
            continue;
        }
        if (pluses == 0 || timer_ticks_since(last_plus) > slow_plus_ms) ++pluses;
        last_plus = timer_get_ticks();
        if (pluses < wanted_pluses) continue;
        pluses = 0;
        serve_operator();
    }
}

} // namespace

void debug_console_choose_log(bool on) {
    log_is_wanted = on;
    log_enable_output(on ? 1 : 0);
}

void debug_console_start() {
    create_task("READER", reader_task, 0, nullptr, 8192, 10);
    if (hw_config.debug_port == 0) return;
    device = "/tool/com" + std::to_string(hw_config.debug_port);
    create_task("Command parser", parser_task, 3, nullptr, 32 * 1024, 9);
}
