#include "board/systemstate/systemstate.h"

#include "runtime/logger/logger.h"
#include "sysvars/registry/sysvars.h"

#include <filesystem>

namespace {

sv_int state{SYSTEM_STARTING};
sv_int level{0};

} // namespace

int system_up_state() {
    return state;
}

void set_system_up_state(int next, const char *reason, const char *file, int line) {
    const int old = state.exchange(next);
    log_printf(LOG_DEBUG, "Switching system state from %d to %d (%s:%d)\n", old, next,
               std::filesystem::path(file).filename().c_str(), line);
    if (reason != nullptr) log_printf(LOG_DEBUG, "%s\n", reason);
    sv_post_change("system_up_state");
}

int system_up_level() {
    return level;
}
void set_system_up_level(int next) {
    level = next;
}

void system_state_vars_create() {
    static const sv_definition table[] = {
        {"system_up_state", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &state, 4, 1, nullptr,
         "10 when the unit is up, 0 when it is going down"},
        {"system_up_level", SV_SIGNED | SV_NO_STORE | SV_READ_ONLY, &level, 4, 1, nullptr,
         "How far start-up came"},
    };
    sv_register(SV_SYSTEM, table);
}
