#include "telemetry/frontend/frontend.h"

#include "alarms/services/services.h"
#include "fs/posix/posix.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "telemetry/frontend/internal.h"
#include "telemetry/keys/keys.h"
#include "telemetry/lines/lines.h"

#include <algorithm>
#include <atomic>
#include <string>

using namespace telemetry_frontend;

void add_telem_frontend_sysvars() {
    static const sv_definition table[] = {
        {"telm_port", SV_SIGNED, &udp_port, 4, 1, nullptr,
         "UDP port that takes the keys of other units and keyboards"},
        {"telm_proxy_timeout", SV_SIGNED, &proxy_timeout, 4, 1, nullptr,
         "Seconds after which a silent way to a camera behind this unit is closed"},
    };
    sv_register(SV_TELEM, table);
}

void telem_frontend_start() {
    constexpr std::size_t stack_size = 16384;
    constexpr int priority = 10;
    add_commands();
    alarm_calls.telemetry_keys = [](const std::string &keys) {
        const bool only_selects = keys.starts_with("*2") && keys.find('*', 1) == keys.npos;
        return telem_keys_from(only_selects ? TELEM_LOCAL : TELEM_ALARMS, keys);
    };
    create_task("TLM_IO", run_keys, 0, nullptr, stack_size, priority);
    create_task("TELEM", run_network, 0, nullptr, stack_size, priority);
}

// One write, so that the keys of others don't come in between.
int telem_keys_from(int keyboard, std::string_view keys) {
    std::string lines;
    for (const char key : keys) {
        if (tlm_verbose())
            log_printf(LOG_DEBUG, "TELEM: local telm_char: %02X (%c)\n",
                       static_cast<unsigned char>(key), key);
        lines += str_printf("%d,0,0,%d\n", key, keyboard);
    }
    if (lines.empty()) return 0;
    const int pipe = posix::open(local_pipe, posix::WRONLY);
    if (pipe < 0) {
        log_printf(LOG_DEBUG, "TELEM: Cannot open the telemetry output pipe\n");
        return -1;
    }
    const int written = posix::write(pipe, lines.data(), lines.size());
    posix::close(pipe);
    if (written > 0) return 0;
    log_printf(LOG_DEBUG, "TELEM: failed to print to pipe, error %d\n", os_error());
    return -1;
}

int telem_local_chars_send(std::string_view keys) {
    return telem_keys_from(TELEM_LOCAL, keys);
}

int telem_local_keyboard_left() {
    return telem_keys_from(TELEM_LOCAL, {&end_of_keys, 1});
}

int telem_new_keyboard() {
    static std::atomic<int> next{TELEM_NEW_CONSOLE};
    return next--;
}

void telem_speed_set(int speed) {
    speed = std::clamp(speed, 0, 15);
    telem_local_chars_send(tlm_write_keys({tlm_key::pan_speed, speed}) +
                           tlm_write_keys({tlm_key::tilt_speed, speed}));
}

int telem_unsupported() {
    log_printf(LOG_DEBUG, "TELEM: this system does not support telemetry\n");
    return 1;
}
