// RESET, SHUTDOWN and ENGMODE.
#include "cmd/builtin/commands.h"

#include "board/startup/startup.h"
#include "board/watchdog/watchdog.h"
#include "cmd/filecmd/filecmd.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Shared by both immediate restarts; the text goes to the console first, then the reason goes on
// to unit_go_down.
void restart_now(const char *reason) {
    tn_printf("Syncing drives and shutting down peripherals\r\n");
    unit_go_down(unit_end::restart, reason);
}

} // namespace

int restart_unit(tn_session *) {
    restart_now("Command line reset");
    return 0;
}

int restart_in_safe_mode(tn_session *) {
    // Only a result of 0 leads to the restart. After any other result the unit keeps running,
    // since a restart without the forced mode would miss the point of the command.
    if (wdog_force_engmode() == 0)
        restart_now("Command line engmode");
    else
        tn_printf("Unable to reset reboot counter\r\n");
    return 0;
}

int restart_later(tn_session *session) {
    constexpr int least = 5;
    constexpr int most = 300;
    const auto words = split_words(session->line);
    // Without a number the delay is 5 seconds. "2" and "abc" (atoi gives 0) are raised to 5, and
    // "1000" is cut to 300.
    const int seconds =
        words.size() > 1 ? std::clamp(std::atoi(words[1].c_str()), least, most) : least;
    const std::string reason = str_printf("sys_shutdown, timeout = %d", seconds);
    if (unit_go_down(unit_end::restart, reason.c_str(), seconds))
        tn_printf("\r\nSystem shutdown!\r\n"
                  "Recording halted, system will reboot in %d seconds...\r\n",
                  seconds);
    return 0;
}
