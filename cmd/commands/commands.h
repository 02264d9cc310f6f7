// The console's commands. Any module adds its own while it starts, and they are found by the
// beginning of the typed line, whatever its case.
#pragma once

#include <cstddef>

inline constexpr std::size_t tn_line_size = 1024;

// The console session on whose behalf a command runs. Output goes to the calling thread's streams.
struct tn_session {
    int socket = -1; // -1: a serial line or none
    char user[32] = {};
    char line[tn_line_size] = {}; // as typed
};

using tn_handler = int (*)(tn_session *session);

// Name and help must live as long as the program; the help ends in "\r\n", and without one the
// command isn't listed. 1, or 0 when the table is full.
int tn_cmd_add(const char *name, tn_handler handler, const char *help);

// Runs the command that the line names: 0, or 1 when there is none.
int tn_cmd_dispatch(const char *line, tn_session *session);

// Runs a line as if somebody had typed it: as tn_cmd_dispatch, or -1 without memory.
int tn_cmd_run_line(const char *line);
