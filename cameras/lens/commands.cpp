/*
 * Lets a console user drive the lens by hand. add_commands ties four command words to handlers,
 * which each get their number through number_of and answer on the calling thread's output. Without
 * a number they print the usage text and change nothing; either way they return 0.
 */
#include "cameras/lens/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstdio>

namespace lens {

namespace {

// The number behind the command, or the text that asks for one.
std::optional<int> number_of(const tn_session &session, const char *usage) {
    int number = 0;
    // The command word is read but not counted, so 1 means that a number followed it.
    if (std::sscanf(session.line, "%*s %d", &number) == 1) return number;
    std::fputs(usage, OS_THREAD_STDOUT_GET());
    return {};
}

int set_iris(tn_session *session) {
    const auto level = number_of(*session, "Usage lens_pwm val\r\n");
    if (!level) return 0;
    std::fprintf(OS_THREAD_STDOUT_GET(), "Val %d\r\n", *level);
    // The text above shows the number as typed, but 300 drives the iris with 255.
    drive_iris(std::clamp(*level, 0, 255), false);
    return 0;
}

int set_filter(tn_session *session) {
    const auto day = number_of(*session, "Usage daynight filter 0/1l\r\n");
    if (!day) return 0;
    go_to(*day != 0);
    std::fputs(*day != 0 ? "Day mode\r\n" : "Night mode\r\n", OS_THREAD_STDOUT_GET());
    return 0;
}

int switch_dump(tn_session *session) {
    const auto on = number_of(*session, "Usage lens_dump val\r\n");
    if (!on) return 0;
    set.dumps = *on != 0;
    std::fputs(*on != 0 ? "File dump on\r\n" : "File dump off\r\n", OS_THREAD_STDOUT_GET());
    return 0;
}

int renew_exposure(tn_session *session) {
    const auto what = number_of(*session, "Enter number\r\n");
    if (!what) return 0;
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    if (*what == 1) {
        const int speed = operations()->get_speed();
        std::fprintf(out, "get_cam_speed %d\r\n", speed);
        // Sets the speed just read, so the value stays and only the setting is repeated. Choice 2
        // does the same with the text of mega_exptime.
        operations()->set_speed(speed);
    } else if (*what == 2) {
        std::fputs("Day mode\r\n", out);
        set_sysvar("mega_exptime", ssi_var_text("mega_exptime").c_str());
    } else {
        std::fputs("None\r\n", out);
    }
    return 0;
}

} // namespace

void add_commands() {
    tn_cmd_add("LENS_DUMP", switch_dump, "val\r\n");
    // IRIS renews the exposure; the iris itself is moved by LENS_PWM.
    tn_cmd_add("IRIS", renew_exposure, "num\r\n");
    tn_cmd_add("LENS_PWM", set_iris, "val\r\n");
    tn_cmd_add("DAYNIGHT", set_filter, "val\r\n");
}

} // namespace lens
