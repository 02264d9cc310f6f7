#include "qnc/library/families.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

namespace {

constexpr int last_number = 260;

struct function_table {
    std::vector<const qnc_builtin *> by_name;
    std::array<const qnc_builtin *, last_number + 1> by_number{};

    function_table() {
        for (const qnc::functions &family :
             {qnc::console_functions, qnc::stream_functions, qnc::descriptor_functions,
              qnc::text_functions, qnc::trimming_functions, qnc::memory_functions,
              qnc::time_functions, qnc::maths_functions, qnc::system_functions,
              qnc::setting_functions, qnc::event_functions, qnc::alarm_functions,
              qnc::picture_functions, qnc::telemetry_functions, qnc::network_functions,
              qnc::ftp_functions, qnc::file_functions, qnc::xml_functions, qnc::modbus_functions})
            for (const qnc_builtin &each : family) {
                by_name.push_back(&each);
                by_number.at(static_cast<std::size_t>(each.number)) = &each;
            }
        std::ranges::sort(by_name, {}, name_of);
    }

    static std::string_view name_of(const qnc_builtin *function) { return function->name; }
};

const function_table &table() {
    static const function_table only;
    return only;
}

} // namespace

const qnc_builtin *qnc_builtin_find(std::string_view name) {
    const auto found = std::ranges::lower_bound(table().by_name, name, {}, function_table::name_of);
    return found != table().by_name.end() && (*found)->name == name ? *found : nullptr;
}

const qnc_builtin *qnc_builtin_at(int number) {
    return number > 0 && number <= last_number ? table().by_number[static_cast<std::size_t>(number)]
                                               : nullptr;
}
