// The processes of a running program: each has its own place, its own loops, its own local
// variables and at most one thing that it waits for. They take turns, a line each.
//
// The interpreter's lock guards them (basic/processes/interpreter.h).
#pragma once

#include "basic/lines/program.h"
#include "basic/values/values.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// What PROCS shows of a wait.
enum bas_wait_state : int {
    BAS_RUNS = 0,
    BAS_WAITS_INPUT = 1,
    BAS_WAITS_OPEN = 2,
    BAS_WAITS_VARIABLE = 3,
    BAS_WAITS_RESPOND = 4,
    BAS_WAITS_MOTION = 5,
    BAS_WAITS_TIME_OF_DAY = 6,
    BAS_WAITS_SEMAPHORE = 7,
    BAS_WAITS_IOCTL = 8,
    BAS_WAITS_HOOK = 9,
    BAS_WAITS_SLEEP = 10,
    BAS_WAITS_CONSOLE = 11, // INPUT
    BAS_WAITS_OUTPUT = 12,  // PRINT to somebody who doesn't read
};

struct bas_wait {
    int state = BAS_RUNS;
    int channel = 0; // what PROCS shows
    // Asked once a round, until it is true. It holds whatever it looks at, and doesn't wait itself.
    std::function<bool()> is_over;
    // Milliseconds of the kernel's clock, which no change of the unit's clock moves; 0 for none.
    std::int64_t gives_up_at = 0;
    bas_line_ref on_timeout = nullptr; // null: the process ends
    bool at_once = false;              // within its line
};

struct bas_loop {
    bas_place start;
    bas_element variable; // of a FOR
    std::int32_t limit = 0, step = 1;
};

struct bas_process {
    int number = 0; // -1 for typed commands, 0 for the program's first
    bool in_use = false;
    bas_place place;
    bool is_within_line = false; // until its end the others wait
    bas_wait wait;
    // The unit was looked at since the wait was asked: what it waits for may have come.
    bool may_look_outside = false;
    std::vector<bas_place> execs;  // what follows the EXECs whose texts run; 64 at most
    std::vector<bas_place> gosubs; // 35 at most
    std::vector<bas_loop> fors;    // 35
    std::vector<bas_loop> whiles;  // 36
    bas_locals locals;
    bas_memory memory;
    std::int64_t wakes = 0; // seconds since 1970, for PROCS
};

// The process waits from the end of its line on, unless `at_once`: then the rest of the line waits,
// too.
void bas_process_wait(bas_process &process, bas_wait wait, bool at_once = false);

// A new process at a line. `value` becomes its local N@ with the value's type character.
bas_process &proc_start(const bas_line_ref &line, const bas_value *value = nullptr);
bas_process *proc_find(int number); // null for none
void proc_free(int number);         // ends it; its events may start again

// Names that SEMAPHORE and RELEASE know beside variables. `take` returns 0 once the caller holds
// it, and neither waits. 0, or -1 when sixteen are there. Any thread, also before the interpreter
// runs.
int bas_hook_register(const char *name, int (*take)(int argument), void (*release)(int argument),
                      int argument);
