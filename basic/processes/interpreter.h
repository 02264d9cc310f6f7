// The interpreter as other modules see it: it runs one program, with several processes, in one
// task.
//
// One lock is held while a line runs, never across a wait. Whoever else looks at the program, its
// variables or processes takes it.
#pragma once

#include "basic/processes/process.h"
#include "runtime/turn/turn.h"

#include <cstdio>
#include <string>

class bas_guard {
  public:
    bas_guard();
    ~bas_guard();
    bas_guard(const bas_guard &) = delete;
    bas_guard &operator=(const bas_guard &) = delete;
};

// Lets go of the lock, and of the processor that all programs share, around whatever may wait or
// take long. Nothing of the program may be touched meanwhile that isn't held.
class bas_pause {
  public:
    bas_pause() = default;
    bas_pause(const bas_pause &) = delete;
    bas_pause &operator=(const bas_pause &) = delete;

  private:
    // Who takes them again waits for the processor first, and for the lock only then.
    struct unlocked {
        unlocked();
        ~unlocked();
        int depth;
    };
    unlocked lock_;
    turn_pause turn_;
};

bool bas_is_running(); // a program, not only a typed command
int bas_line_now();    // the number of the line that runs, for messages

void bas_settings_init(); // before the stored ones are read
// What runs from the start: the setting "basic_program", or "SYSTEM".
std::string bas_program_name();
// The task "ZUDADU" with its console pipes. After "telemetry" in the start sequence.
void bas_start();

// Somebody wrote into a pipe that the interpreter reads: it looks at once, and not up to 200 ms
// later.
void bas_wake();

// The prompt on somebody's console, until Ctrl-D or the end of its connection.
void bas_shell(int socket);

void bas_procs_dump(std::FILE *stream);
void bas_vars_dump(std::FILE *stream);

// The program's standard output, where its errors go, too. What nobody reads is dropped.
std::FILE *bas_output();
