// Inside qnc/library: the unit's functions for scripts, a file a family. Each file ends with its
// rows, and table.cpp puts all of them together.
#pragma once

#include "qnc/run/builtins.h"

#include <span>
#include <string>
#include <type_traits>
#include <utility>

namespace qnc {

using functions = std::span<const qnc_builtin>;

extern const functions console_functions;
extern const functions stream_functions;
extern const functions descriptor_functions;
extern const functions text_functions;
extern const functions trimming_functions;
extern const functions memory_functions;
extern const functions time_functions;
extern const functions maths_functions;
extern const functions system_functions;
extern const functions setting_functions;
extern const functions event_functions;
extern const functions alarm_functions;
extern const functions picture_functions;
extern const functions telemetry_functions;
extern const functions network_functions;
extern const functions ftp_functions;
extern const functions file_functions;
extern const functions xml_functions;
extern const functions modbus_functions;

// ---------------------------------------------------------------- plain functions as rows
//
// `pass<function>` is a row's function for one that takes numbers and texts and gives a number or
// nothing.

template <typename Value> Value argument(const qnc_call &call, std::size_t index) {
    using plain = std::remove_cvref_t<Value>;
    if constexpr (std::is_same_v<plain, std::string>)
        return std::string(call.text(index));
    else if constexpr (std::is_floating_point_v<plain>)
        return call.real(index);
    else
        return static_cast<plain>(call.integer(index));
}

template <typename Result, typename... Arguments, std::size_t... Indexes>
qnc_result call_plain(Result (*function)(Arguments...), const qnc_call &call,
                      std::index_sequence<Indexes...>) {
    if constexpr (std::is_void_v<Result>) {
        function(argument<std::remove_cvref_t<Arguments>>(call, Indexes)...);
        return 0;
    } else if constexpr (std::is_floating_point_v<Result>) {
        return qnc_result::of_double(
            function(argument<std::remove_cvref_t<Arguments>>(call, Indexes)...));
    } else {
        return static_cast<std::int32_t>(
            function(argument<std::remove_cvref_t<Arguments>>(call, Indexes)...));
    }
}

template <typename Result, typename... Arguments>
qnc_result call_plain(Result (*function)(Arguments...), const qnc_call &call) {
    return call_plain(function, call, std::index_sequence_for<Arguments...>());
}

template <auto function> qnc_result pass(const qnc_call &call) {
    return call_plain(function, call);
}

// What this board hasn't got.
template <int result> qnc_result missing(const qnc_call &) {
    return result;
}

} // namespace qnc
