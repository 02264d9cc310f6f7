// The script itself, and the unit as a whole.
#include "qnc/library/connection.h"
#include "qnc/library/families.h"

#include "board/rtc/rtc.h"
#include "board/startup/startup.h"
#include "qnc/loader/loader.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/threads/errors.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/turn/turn.h"
#include "sysvars/sysevents/sysevents.h"

#include <algorithm>
#include <string>
#include <vector>

namespace qnc {

namespace {

struct own_name {
    qnc_address place = 0;
};

qnc_result file_name(const qnc_call &call) {
    constexpr std::size_t longest = 255;
    qnc_address &place = call.belongings.get<own_name>().place;
    if (place == 0) place = call.memory.allocate(longest + 1);
    if (place != 0) call.memory.set_text(place, call.file.substr(0, longest));
    return qnc_result::of_pointer(place, QNC_CHAR);
}

// An operator may stop the script in the middle of it.
void sleep_watched(const qnc_call &call) {
    constexpr int longest_nap = 20; // ticks
    const std::uint64_t end =
        timer_get_ticks64() + static_cast<std::uint64_t>(call.integer(0)) * kernel::ms_per_tick;
    for (std::uint64_t now = 0; (now = timer_get_ticks64()) < end;) {
        const std::uint64_t left = (end - now + kernel::ms_per_tick - 1) / kernel::ms_per_tick;
        OS_SLEEP(static_cast<int>(std::min<std::uint64_t>(left, longest_nap)));
        if (qnc_operator::has_stopped()) throw qnc_fault{QNC_INTERRUPTED, call.place};
    }
}

qnc_result sleep(const qnc_call &call) {
    if (call.integer(0) <= 0) return 0;
    turn_act_for_person(false);
    if (std::FILE *const output = OS_THREAD_STDOUT_GET()) std::fflush(output);
    if (qnc_operator::is_there())
        sleep_watched(call);
    else
        OS_SLEEP(call.integer(0));
    return 0;
}

// The other script gets copies: this one may end first.
qnc_result execute(const qnc_call &call) {
    constexpr int most_arguments = 100;
    constexpr int least_stack = 0x8000, most_stack = 1 << 20;
    const int count = call.integer(1);
    if (count < 0 || count > most_arguments) return -1;
    std::vector<std::string> arguments;
    for (int i = 0; i < count; ++i) {
        const qnc_address text =
            call.memory.word(call.address(2) + static_cast<qnc_address>(i) * sizeof(qnc_address));
        arguments.emplace_back(call.memory.text(text));
    }
    return qnc_exec_file(
        std::string(call.text(0)), arguments,
        static_cast<std::size_t>(std::clamp(call.integer(3), least_stack, most_stack)));
}

qnc_result next_event(const qnc_call &call) {
    const int room = call.integer(1);
    if (room < 1) return -1;
    std::string text(std::min(room, 128), '\0');
    const int length = sysevent_read(text.data(), text.size(), 0);
    if (length >= 0) call.memory.set_text(call.address(0), text.c_str());
    return length;
}

std::int32_t read_clock_word(std::uint32_t number) {
    std::uint32_t value = 0;
    rtc_var_read(number, &value);
    return static_cast<std::int32_t>(value);
}

void restart() {
    unit_go_down(unit_end::restart, "Script restart");
}

constexpr qnc_builtin rows[] = {
    {"exit", 8, "i", nullptr}, // these three are the interpreter's
    {"setjmp", 10, "p", nullptr},
    {"longjmp", 11, "pi", nullptr},

    {"_lineno", 14, "", [](const qnc_call &call) -> qnc_result { return call.place.line; }},
    {"_filename", 15, "", file_name},
    {"_Errno", 16, "", [](const qnc_call &) -> qnc_result { return os_error(); }},

    {"system", 9, "p", missing<0>}, // there is no other shell to run anything
    {"sleep", 17, "i", sleep, true},
    {"msticks", 18, "", pass<timer_get_ticks>},
    {"exec", 19, "pipi", execute, true},
    {"restart", 260, "", pass<restart>, true},
    {"sysevent_read", 33, "pi", next_event},
    {"nvread", 50, "i", pass<read_clock_word>},
    {"nvwrite", 51, "ii", pass<rtc_var_write>},

    // This board has neither a panel nor a second controller.
    {"atmel_read_reg", 257, "*", missing<-1>},
    {"lcd_add_line", 248, "*", missing<-1>},
    {"lcd_remove_line", 249, "*", missing<-1>},
    {"lcd_update_disable", 250, "*", missing<-1>},
    {"lcd_update_line", 251, "*", missing<-1>},
    {"lcd_update_override", 252, "*", missing<-1>},
};

} // namespace

constinit const functions system_functions = rows;

} // namespace qnc
