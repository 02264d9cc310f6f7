// Other machines, the unit's interfaces and its modems.
#include "basic/statements/statements.h"

#include "basic/errors/errors.h"
#include "basic/processes/interpreter.h"
#include "net/interfaces/interfaces.h"
#include "net/ipv4/ipv4.h"
#include "net/modem/modem.h"
#include "net/ping/ping.h"

#include <array>

bas_value fnc_ping(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "ping");
    const std::string host = bas_text(arguments[0]);
    const bas_pause pause;
    return bas_value::of_integer(ping_host(host.c_str(), {.interval_ms = 5000}));
}

bas_value fnc_portip(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "portip");
    const std::string name = bas_text(arguments[0]);
    ip_address address{};
    if (net_if_addr_get(name.c_str(), &address) != 0)
        bas_error("Could not get IP address for interface (%s)", name.c_str());
    return bas_value::of_text(ip_text(address));
}

bas_value fnc_pstat(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "pstat");
    std::array<char, 256> device{};
    net_if_device_name_get(bas_text(arguments[0]).c_str(), device.data(), device.size());
    return bas_value::of_text(device.data());
}

bas_flow bas_modem(bas_statement_run &run) {
    const std::string port =
        bas_text_argument(run, "in bas_modem(): number where string was expected for port name");
    bas_comma_or_fail(run);
    const std::string command = bas_text_argument(
        run, "in bas_modem(): number where string was expected for modem command");
    const bool hangs_up = bas_comma(run) && bas_integer_argument(run) != 0;
    const bas_pause pause;
    net_mdm_control(port, command, hangs_up);
    return bas_flow::next;
}

bas_flow bas_hangup(bas_statement_run &run) {
    const std::string port =
        bas_text_argument(run, "in bas_hangup(): number where string was expected for port name");
    const bas_pause pause;
    net_ppp_hangup(port);
    return bas_flow::next;
}
