// Programs of random words: lines are typed, changed and deleted while twenty processes run. Errors
// end a program, and nothing else does.
#include "basic/console/internal.h"
#include "basic/functions/functions.h"
#include "basic/lines/program.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/processes.h"
#include "basic/processes/scheduler.h"
#include "basic/processes/statements.h"
#include "board/eeprom/eeprom.h"
#include "fs/testing/memfs.h"
#include "platform/kernel/kernel.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"

#include <array>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

// Types a generated program into the running interpreter. Each input byte picks a fragment, and
// fragments gather into a line until one that begins with a line break sends it off. Numbered
// lines are stored and others run as commands, each followed by a limited number of scheduler
// rounds. The interpreter is started once and keeps its state between inputs, so every input first
// types a fixed program anew.
constexpr std::array written = {
    "\n",         "\n10 ",       "\n20 ",       "\n30 ",  "\n40 ", "\n50 ", ":",   ":",
    ",",          ",",           "(",           "(",      ")",     ")",     "=",   "=",
    "+",          "-",           "*",           "/",      "\\",    "$",     "%",   "#",
    " THEN ",     " ELSE ",      " TO ",        " STEP ", " AS ",  " FOR ", "FNA", "A",
    "B$",         "I",           "X(",          "N@%",    "DBASE", " 0 ",   " 1 ", " 10 ",
    "2147483647", "\"GOTO 10\"", "\"EXEC B$\"", "\"A\"",
};

// And all names that the interpreter knows.
std::vector<std::string> all_words() {
    std::vector<std::string> words(written.begin(), written.end());
    // Blanks on both sides keep a statement's name from growing together with its neighbours.
    // Function names get none, so a bracket can follow directly.
    for (const bas_statement &each : bas_statement_table())
        words.push_back(" " + std::string(each.name) + " ");
    for (const bas_function &each : bas_function_table())
        // These reach beyond the program.
        if (std::string_view(each.name) != "MCI$" && std::string_view(each.name) != "PING")
            words.emplace_back(each.name);
    return words;
}

bool start() {
    kernel::start(true);
    kernel::thread_adopt("fuzz", 21);
    log_set_direct_output([](const char *, std::size_t) {});
    timer_init();
    std::strcpy(eeprom_boot.appdrive, "hdd0");
    console_open();
    return memfs::mount("/HDD0") == 0;
}

// Ends early once a round finds nobody with anything to do. The limit is needed because a loop
// such as 10 GOTO 3 would otherwise never return.
void run(int rounds) {
    while (rounds-- > 0 && program_round()) {
    }
}

void type(const std::string &line) {
    const bas_guard hold;
    // A blank line is dropped by program_type, but the rounds below still run.
    if (line_is_numbered(line))
        line_add(line);
    else
        program_type(line);
    run(50);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size) {
    static const bool started = start();
    if (!started) std::abort();
    for (const char *line : {"END", "NEW", "1 START 3", "2 I=I+1: IF I<20 THEN 1", "3 SLEEP 0",
                             "4 X=X+1: GOTO 10", "10 GOTO 3", "RUN"})
        type(line);
    static const std::vector<std::string> words = all_words();
    std::string line;
    for (const std::uint8_t each : std::span(data, size)) {
        const std::string &word = words[each % words.size()];
        // With "\n10 " the gathered line is typed and the next one begins as "10 ".
        if (word[0] == '\n') {
            type(line);
            line = word.substr(1);
        } else {
            line += word;
        }
    }
    // The last line has no line break behind it and would be lost without this.
    type(line);
    // Moves the clock on before the last rounds, so that what waits for time gets its chance too.
    kernel::advance(20);
    run(200);
    return 0;
}
