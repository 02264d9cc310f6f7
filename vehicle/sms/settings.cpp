#include "vehicle/sms/internal.h"

#include "board/hwconfig/hwconfig.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"
#include "sysvars/serialset/serialset.h"

#include <array>

namespace sms {

namespace {

using text_setting = std::array<char, 32>;

sv_word port{0};
sv_word enabled{0};
text_setting pin;
text_setting service_centre;
text_setting server;
text_setting destination;
text_setting password;
text_setting signal_strength{"Unknown"};
text_setting signal_errors{"Unknown"};
char **callback = nullptr; // the host, and the way to it

int modem_port() {
    const int chosen = static_cast<int>(port.load()) - 1;
    const bool is_free = ser_is_usable(chosen) && ser_usage(chosen) == SERIAL_GENERAL &&
                         chosen + 1 != hw_config.debug_port;
    return is_free ? chosen : -1;
}

void change(const char *name, text_setting &value, const std::string &text) {
    {
        const sv_guard held;
        if (text == value.data()) return;
        strncpy_term(value, text);
    }
    sv_mark_changed(name);
}

} // namespace

settings current() {
    settings now;
    now.port = modem_port();
    now.enabled = enabled;
    const sv_guard held;
    now.pin = str_trim(pin.data());
    now.service_centre = str_trim(service_centre.data());
    now.server = str_trim(server.data());
    now.destination = str_trim(destination.data());
    now.password = password.data();
    now.callback_host = callback[0];
    now.callback_profile = callback[1];
    return now;
}

void forget_pin() {
    change("sms_pin_no", pin, "");
}

void note_callback(const std::string &host, const std::string &profile) {
    set_sysvar_changed("sms_callback[0]", host.c_str());
    set_sysvar_changed("sms_callback[1]", profile.c_str());
}

void show_signal(const std::string &strength, const std::string &errors) {
    change("sms_signal", signal_strength, strength);
    change("sms_berr", signal_errors, errors);
}

} // namespace sms

void sms_settings_init() {
    using namespace sms;
    constexpr int shown = SV_STRING | SV_READ_ONLY | SV_NO_STORE;
    constexpr int secret = SV_STRING | SV_NO_ECHO;
    constexpr int size = sizeof(text_setting);
    static const sv_definition rows[] = {
        {"sms_port", SV_UNSIGNED, &port, 4, 1, nullptr,
         "Serial port of the modem for text messages, whose usage is \"General Purpose\"; 0: none"},
        {"sms_pin_no", secret, pin.data(), size, 1, nullptr,
         "PIN of the SIM card. A wrong one is tried once and then forgotten"},
        {"sms_service_centre", SV_STRING, service_centre.data(), size, 1, nullptr,
         "Number of the service centre; empty: the SIM card's"},
        {"sms_dest_url", SV_STRING, server.data(), size, 1, nullptr,
         "Name or address of a server that takes text messages on port 87, before the modem does"},
        {"sms_destination", SV_STRING, destination.data(), size, 1, nullptr,
         "Number that gets the unit's own messages: alarms, starts and regular reports"},
        {"sms_password", secret, password.data(), size, 1, nullptr,
         "Password of the commands that come by message; empty: everybody may send them"},
        {"sms_enable", SV_UNSIGNED, &enabled, 4, 1, nullptr,
         "Other than 0: alarms are also sent by message. Bit 0 passes the messages of other units "
         "on to scripts, bit 8 sends reports in words"},
        {"sms_signal", shown, signal_strength.data(), size, 1, nullptr, "Signal strength"},
        {"sms_berr", shown, signal_errors.data(), size, 1, nullptr,
         "Bit error rate of the mobile network"},
    };
    sv_register(SV_SYSTEM, rows);
    callback = sv_create_string_array(SV_SYSTEM, "sms_callback", 2, size, SV_STRING | SV_INDEXED,
                                      nullptr, nullptr,
                                      "Host that the last CALLBACK named, and the profile of "
                                      "etc/profiles that dials it; ETHER: the network");
}
