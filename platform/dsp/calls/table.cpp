#include "platform/dsp/calls/calls.h"
#include "platform/dsp/internal.h"

namespace dsp {

namespace {

constexpr served_call served_calls[] = {
    {subsystem::system, 0, 56, system_test},
    {subsystem::system, 1, 32, system_version},
    {subsystem::system, 2, 52, system_heap},
};

} // namespace

call_result serve_from_table(std::span<std::byte> request) {
    const auto wanted_subsystem =
        static_cast<std::int16_t>(bytes::load_le16(&request[call_header::subsystem]));
    const auto wanted = static_cast<std::int16_t>(bytes::load_le16(&request[call_header::number]));
    call_result missing = call_result::no_such_subsystem;
    for (const served_call &row : served_calls) {
        if (row.subsystem != wanted_subsystem) continue;
        missing = call_result::no_such_message;
        if (row.number != wanted || request.size() < row.length) continue;
        row.serve(request);
        return call_result::done;
    }
    return missing;
}

} // namespace dsp
