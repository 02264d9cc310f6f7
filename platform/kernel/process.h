// The process as the unit's processor: restarting it, and its last words when it crashes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace kernel {

// Keeps the program's arguments for a restart. Called first thing in main. From here on a peer that
// went away makes a write fail, and doesn't end the process.
void process_remember(int argc, char **argv);

// `put_back` runs when the process restarts, exits or is ended from outside, and undoes what this
// process did to things that outlive it, such as the terminal. One function; signal-safe calls
// only.
void process_on_leave(void (*put_back)());

// Ctrl-C, SIGTERM and a closed terminal no longer end the process at once, but wait for whoever
// calls `process_wait_for_end`. Before any other thread starts.
void process_hold_ending();
// Returns with the signal that wants the process to end. The next one ends it at once.
int process_wait_for_end();
// As a SIGTERM from outside.
void process_ask_to_end();
// Ends the process as the signal would have.
[[noreturn]] void process_end(int signal);

// While the unit starts, each of its threads is needed: one that can't be had is told, and the
// process restarts after a moment.
void process_need_threads(bool every_one);

// Gives memory that was freed back to Linux. In years of changes the C library would keep ever more
// of it, in pieces too small for what is asked for next.
void process_trim_memory();

// How much of a thread's stack was ever used, to within a few pages; 0 when it has gone.
std::size_t process_stack_used(std::uintptr_t stack_base, std::size_t stack_size);

// Replaces the process by a fresh one with the same arguments. Nothing is flushed or freed:
// whatever must survive has been stored before. Signal-safe.
[[noreturn]] void process_restart();

// From now on a fatal signal writes the processor's state to standard error, calls `last_words` and
// restarts.
// `last_words` may use signal-safe calls only.
void process_guard(void (*last_words)(int signal, std::uintptr_t address));

} // namespace kernel
