// The SIM card: its PIN, the format of texts and the service centre.
#include "vehicle/sms/internal.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/errlog/errlog.h"

#include <utility>

namespace sms {

bool sim_card::complain(const char *why) {
    if (std::exchange(complaint_, why) != why) log_printf(LOG_DEBUG, "SMS_DRV: %s\n", why);
    return false;
}

// After the third wrong one the card is locked.
bool sim_card::refuse_pin() {
    tried_pin_.clear();
    forget_pin();
    errlog_printf("The SIM card refuses its PIN. sms_pin_no is empty now, until it's set anew");
    return complain("failed to enter PIN number");
}

bool sim_card::enter_pin(int line, const std::string &pin) {
    constexpr int looks = 5;
    std::string state = ask(line, "AT+CPIN?").value("+CPIN:");
    if (state == "SIM PIN") {
        if (pin.empty()) return complain("PIN code not set");
        if (!str_is_digits(pin)) return complain("sms_pin_no isn't a PIN: only digits are");
        if (pin == tried_pin_) return refuse_pin();
        tried_pin_ = pin;
        ask(line, "AT+CPIN=" + pin);
        // The card takes a moment.
        for (int look = 0; look < looks && state != "READY"; ++look) {
            OS_SLEEP(os_ticks_per_second());
            state = ask(line, "AT+CPIN?").value("+CPIN:");
        }
        if (state.starts_with("SIM P")) return refuse_pin();
    }
    if (state != "READY") return complain("the SIM card isn't ready: it's missing or locked");
    tried_pin_.clear();
    return true;
}

bool sim_card::set_text_format(int line) {
    if (ask(line, "AT+CMGF?").value("+CMGF:") == "1") return true;
    return ask(line, "AT+CMGF=1").end == ending::ok || complain("failed to set text format");
}

bool sim_card::set_service_centre(int line, const std::string &wanted) {
    const std::string number = phone_number(wanted);
    const std::string now = ask(line, "AT+CSCA?").value("+CSCA:");
    const std::string present = phone_number(now.substr(0, now.find(',')));
    if (number.empty()) {
        if (!wanted.empty()) return complain("sms_service_centre isn't a telephone number");
        return !present.empty() || complain("service centre number not set");
    }
    if (number == present) return true;
    return ask(line, "AT+CSCA=\"" + number + "\"").end == ending::ok ||
           complain("failed to set service number");
}

bool sim_card::initialise(int line, const settings &now) {
    if (!enter_pin(line, now.pin)) return false;
    OS_SLEEP(os_ticks_per_second());
    if (!set_text_format(line) || !set_service_centre(line, now.service_centre)) return false;
    complaint_ = "";
    log_printf(LOG_DEBUG, "SMS_DRV: GSM module initialised\n");
    return true;
}

} // namespace sms
