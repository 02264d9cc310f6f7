/*
 * Packs the results that built-in functions return and reads their arguments by position. A
 * position past the last argument reads as 0; address and text both go through integer, so they
 * treat a missing argument as address 0.
 */
#include "qnc/run/builtins.h"

qnc_result qnc_result::of_double(double value) {
    qnc_result result;
    result.type = QNC_DOUBLE;
    result.real = value;
    return result;
}

qnc_result qnc_result::of_long(std::int32_t value) {
    // The constructor leaves the type at int, so it is replaced afterwards.
    qnc_result result(value);
    result.type = QNC_LONG;
    return result;
}

qnc_result qnc_result::of_pointer(qnc_address address, qnc_type to) {
    qnc_result result(static_cast<std::int32_t>(address));
    result.type = to;
    result.pointer_level = 1;
    return result;
}

std::int32_t qnc_call::integer(std::size_t index) const {
    return index < arguments.size() ? arguments[index].integer : 0;
}

double qnc_call::real(std::size_t index) const {
    return index < arguments.size() ? arguments[index].real : 0;
}

qnc_address qnc_call::address(std::size_t index) const {
    return static_cast<qnc_address>(integer(index));
}

std::string_view qnc_call::text(std::size_t index) const {
    return memory.text(address(index));
}
