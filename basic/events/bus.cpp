#include "basic/events/bus.h"

#include "basic/processes/interpreter.h"
#include "telemetry/cbus/cbus.h"

#include <array>

namespace {

template <std::size_t count> std::array<int, count> read_arguments(bas_statement_run &run) {
    std::array<int, count> values{};
    for (std::size_t n = 0; n < count; ++n) {
        if (n > 0) bas_comma_or_fail(run);
        values[n] = bas_integer_argument(run);
    }
    return values;
}

} // namespace

std::optional<int> bus_input(int device, int input) {
    const int state = cbus_sense_input(device, input - 1);
    return state < 0 ? std::nullopt : std::optional(state != 0 ? 1 : 0);
}

bas_flow bas_connect(bas_statement_run &run) {
    const auto [output, output_bit, source, source_bit] = read_arguments<4>(run);
    const int inverted = bas_comma(run) ? bas_integer_argument(run) : 0;
    const bas_pause pause;
    cbus_connect(source, source_bit - 1, output, output_bit - 1, inverted != 0);
    return bas_flow::next;
}

bas_flow bas_disconnect(bas_statement_run &run) {
    const auto [output, output_bit] = read_arguments<2>(run);
    const bas_pause pause;
    cbus_disconnect(output, output_bit - 1);
    return bas_flow::next;
}

bas_flow bas_drive(bas_statement_run &run) {
    const auto [device, output, state] = read_arguments<3>(run);
    const bas_pause pause;
    cbus_drive_output(device, output - 1, state);
    return bas_flow::next;
}

bas_flow bas_txrate(bas_statement_run &run) {
    read_arguments<2>(run);
    return bas_flow::next; // the bus has one speed
}

bas_value fnc_sense(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "SENSE");
    return bas_value::of_integer(
        bus_input(bas_integer(arguments[0]), bas_integer(arguments[1])).value_or(0));
}

bas_value fnc_state(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "state");
    return bas_value::of_integer(
        cbus_relay_state_get(bas_integer(arguments[0]), bas_integer(arguments[1]) - 1));
}

bas_value fnc_changed(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "CHANGED");
    return bas_value::of_integer(
        cbus_input_latch_clear(bas_integer(arguments[0]), bas_integer(arguments[1]) - 1) != 0);
}

bas_value fnc_integrity(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "INTEGRITY");
    return bas_value::of_integer(0);
}
