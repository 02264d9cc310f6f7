// The process as the unit's processor: restarting it, and its last words when it crashes.
#pragma once

#include <cstdint>

namespace kernel {

// Keeps the program's arguments for a restart. Called first thing in main.
void process_remember(int argc, char **argv);

// Replaces the process by a fresh one with the same arguments. Nothing is flushed or freed:
// whatever must survive has been stored before. Signal-safe.
[[noreturn]] void process_restart();

// From now on a fatal signal writes one line to standard error, calls `last_words` and restarts.
// `last_words` may use signal-safe calls only.
void process_guard(void (*last_words)(int signal, std::uintptr_t address));

} // namespace kernel
