// Finding and calling functions.
#include "basic/errors/errors.h"
#include "basic/functions/defined.h"
#include "basic/lines/scan.h"

#include <algorithm>
#include <unordered_map>

namespace {

// These need no argument.
constexpr std::string_view alone[] = {"CAMFAIL", "DAY",     "ERL",      "ERR", "JULIAN", "MEMORY",
                                      "POS",     "PROCESS", "RECINDEX", "RND", "TDIFF",  "TIMER"};

// DAY% is DAY, unless the program has a variable of that name.
std::string without_mark(std::string_view name) {
    const std::string plain = str_upper(name.substr(0, name.find_last_not_of("%!#") + 1));
    const bool is_alone = std::ranges::find(alone, plain) != std::end(alone);
    return is_alone && var_known(name) == nullptr ? plain : str_upper(name);
}

// By the whole name: STATE1 is a variable.
const bas_function *find_builtin(std::string_view name) {
    static const auto functions = [] {
        std::unordered_map<std::string_view, const bas_function *> by_name;
        for (const bas_function &each : bas_function_table()) by_name.emplace(each.name, &each);
        return by_name;
    }();
    const auto found = functions.find(without_mark(name));
    return found == functions.end() ? nullptr : found->second;
}

} // namespace

bool fnc_is_known(std::string_view name) {
    return find_defined(name) != nullptr || find_builtin(name) != nullptr;
}

bas_value fnc_call(std::string_view name, bas_arguments arguments, bool for_others) {
    if (const defined_function *const defined = find_defined(name))
        return call_defined(*defined, arguments);
    const bas_function *const builtin = find_builtin(name);
    if (builtin == nullptr) bas_error("Failed to find function <%s>.", std::string(name).c_str());
    if (builtin->acts && for_others) bas_error("%s() is for programs only.", builtin->name);
    return builtin->run(arguments);
}

void fnc_list(std::FILE *stream) {
    for (const bas_function &each : bas_function_table())
        std::fprintf(stream, "%s\t%c \n", each.name, each.listed_type);
    for (const defined_function &each : defined_functions())
        std::fprintf(stream, "%s\t%c \n", each.name.c_str(), each.type);
}

void fnc_check_count(bas_arguments arguments, std::size_t least, std::size_t most, const char *name,
                     fnc_refusal refusal) {
    const int count = static_cast<int>(arguments.size());
    if (arguments.size() < least) {
        if (refusal == fnc_refusal::parameters)
            bas_error("Not enough parameters (%d) to function %s().", count, name);
        bas_error("Not enough arguments to function %s()", name);
    }
    if (arguments.size() > most) {
        if (refusal == fnc_refusal::arguments)
            bas_error("Two many arguments to function %s()", name);
        bas_error("Too many parameters (%d) to function %s().", count, name);
    }
}
