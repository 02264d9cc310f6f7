// The modem, which may be plugged in and pulled out at any time.
#include "vehicle/sms/internal.h"

#include "net/modem/modem.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/serialset/serialset.h"

#include <array>
#include <cstdio>

namespace sms {

namespace {

std::string error_rate(int level) {
    constexpr std::array names = {"<0.2%",      "0.2% - 0.4%", "0.4% - 0.8%",  "0.8% - 1.6%",
                                  "1.6 - 3.2%", "3.2% - 6.4%", "6.4% - 12.8%", ">12.8%"};
    return level >= 0 && level < static_cast<int>(names.size())
               ? names[static_cast<std::size_t>(level)]
               : "Unknown";
}

} // namespace

void modem::open() {
    constexpr std::uint64_t pause_ms = 60'000;
    next_try_ms_ = timer_get_ticks64() + pause_ms;
    const std::string path = str_printf("/TOOL/COM%d", port_ + 1);
    if (ser_claim(port_, serial_owner::messages) != serial_owner::nobody) {
        log_printf(LOG_DEBUG, "SMS_DRV: %s is used by somebody else\n", path.c_str());
        return;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: Opening serial port %s\n", path.c_str());
    line_ = posix::descriptor(path, posix::RDWR);
    if (!line_) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to open %s\n", path.c_str());
        ser_release(port_);
        return;
    }
    ser_set_port(port_);
    next_try_ms_ = 0;
}

void modem::lose() {
    if (is_present_) log_printf(LOG_DEBUG, "SMS_DRV: the modem has gone\n");
    is_present_ = is_ready_ = false;
    next_try_ms_ = 0;
    show_signal("Unknown", "Unknown");
}

void modem::leave_port() {
    lose();
    if (line_) ser_release(port_);
    line_ = {};
}

void modem::look(const settings &now) {
    constexpr std::uint64_t pause_ms = 5000;
    if (now.port != port_) {
        leave_port();
        port_ = now.port;
    }
    if (port_ < 0) return;
    const bool is_due = timer_get_ticks64() >= next_try_ms_;
    if (!line_ && is_due) open();
    if (!line_) return;
    if (!is_plugged_in(line())) {
        if (is_present_) lose();
        return;
    }
    if (is_ready_ || !is_due) return;
    if (!is_present_ && wakes_up(line())) {
        log_printf(LOG_DEBUG, "SMS_DRV: Found a modem\n");
        is_present_ = modem_initialise(line(), "HAYES") == 0;
    }
    if (is_present_) is_ready_ = card_.initialise(line(), now);
    next_try_ms_ = timer_get_ticks64() + pause_ms;
}

void modem::read_signal() {
    constexpr int unknown = 99;
    constexpr int most_silent = 3;
    int strength = unknown;
    int errors = unknown;
    const std::string told = ask(line(), "AT+CSQ").value("+CSQ:");
    if (std::sscanf(told.c_str(), "%d,%d", &strength, &errors) != 2) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to read signal strength\n");
        if (++silent_signals_ >= most_silent) lose();
        return;
    }
    silent_signals_ = 0;
    show_signal(strength == unknown ? "Unknown" : str_printf("%d dBm", 2 * strength - 113),
                error_rate(errors));
}

} // namespace sms
