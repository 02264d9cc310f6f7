// The unit's settings, and the words that its battery keeps.
#include "basic/statements/statements.h"

#include "basic/errors/errors.h"
#include "basic/printing/printing.h"
#include "basic/processes/interpreter.h"
#include "board/bootwords/bootwords.h"
#include "board/rtc/rtc.h"
#include "runtime/times/times.h"
#include "sysvars/clock/clock.h"
#include "sysvars/errlog/errlog.h"
#include "sysvars/registry/sysvars.h"

#include <array>
#include <memory>

bas_flow bas_sset(bas_statement_run &run) {
    const int place = bas_integer_argument(run);
    bas_comma_or_fail(run);
    const int value = bas_integer_argument(run);
    rtc_var_write(static_cast<unsigned>(place), static_cast<std::uint32_t>(value));
    return bas_flow::next;
}

bas_value fnc_sget(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "fnc_safe_get");
    std::uint32_t value = 0;
    const auto place = static_cast<unsigned>(bas_integer(arguments[0]));
    if (rtc_var_read(place, &value) != 0) value = 0;
    return bas_value::of_integer(static_cast<std::int32_t>(value));
}

bas_flow bas_svars(bas_statement_run &) {
    char *text = nullptr;
    std::size_t length = 0;
    std::FILE *const list = open_memstream(&text, &length);
    if (list == nullptr) bas_error(BAS_NO_MEMORY);
    sv_list(list);
    std::fclose(list);
    const std::unique_ptr<char, decltype(&std::free)> owner(text, std::free);
    prn_puts({text, length});
    return bas_flow::next;
}

// Owners of settings may do whatever they like with a change.
bas_flow bas_varset(bas_statement_run &run) {
    const std::string name = bas_text(bas_exp(run.text, run.position));
    bas_comma_or_fail(run);
    const std::string value = bas_text(bas_exp(run.text, run.position));
    const bas_pause pause;
    set_sysvar_changed(name.c_str(), value.c_str());
    return bas_flow::next;
}

bas_value fnc_varget(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "fnc_sys_get");
    const std::string name = bas_text(arguments[0]);
    std::array<char, 1025> text{};
    const bas_pause pause;
    find_sysvar_value(name.c_str(), text.data(), text.size(), true);
    return bas_value::of_text(text.data());
}

namespace {

std::string moment(std::uint32_t time) {
    return time_text(time, "%d/%m/%Y %H:%M:%S");
}

} // namespace

// With bit 0 the error log gets a report: when the unit went down and came up, and what the program
// last stumbled over, which is told once.
bas_flow bas_logging(bas_statement_run &run) {
    constexpr unsigned error_line = 1, error_number = 2; // of the battery's words
    constexpr std::uint32_t none = UINT32_MAX;
    if ((bas_integer_argument(run) & 1) == 0) return bas_flow::next;
    errlog_printf("System-Halt : %s UTC", moment(clock_last_on()).c_str());
    errlog_printf("System-Start : %s UTC",
                  moment(boot_word_read(BOOT_WORD_LAST_BOOT_TIME)).c_str());
    const std::uint32_t number = boot_word_read(error_number);
    if (number == none) return bas_flow::next;
    const char *text = bas_error_text(static_cast<int>(number));
    if (number == BAS_FORMATTED) text = "User error message";
    if (text[0] == '\0') text = "Error number not initialised";
    errlog_printf("Basic-Error : Error %u <%s> in line %u", number, text,
                  boot_word_read(error_line));
    boot_word_write(error_number, none);
    return bas_flow::next;
}
