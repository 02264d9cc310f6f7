// The console's commands. Any module adds its own while it starts; a typed line finds them by its
// beginning, whatever its case: "ping 10.0.0.1" runs PING.
//
// Commands run on the console's own thread and print to OS_THREAD_STDOUT_GET(). Any thread may add
// and run.
#pragma once

#include <cstddef>
#include <cstdio>
#include <span>
#include <string>

inline constexpr std::size_t tn_line_size = 1416;

// On whose behalf a command runs.
struct tn_session {
    int socket = -1;            // -1: a serial line, or nobody
    char peer[16] = "terminal"; // the address that it came from
    bool local_peer = false;    // this unit's own, such as a shell that its SSH server passes on
    char user[64] = {};
    char line[tn_line_size] = {}; // as typed, the command's name included
};

using tn_handler = int (*)(tn_session *session);

// Name and help must live as long as the program; the help ends in "\r\n", and a command without
// one isn't listed. 1, or 0 when the table is full.
int tn_cmd_add(const char *name, tn_handler handler, const char *help);

// The command's arguments may hold passwords: the activity log gets "********" in their place.
// 1, or 0 when the list is full.
int tn_cmd_takes_secrets(const char *name);

// Runs the command that the line names: 0, or 1 when there is none.
int tn_cmd_dispatch(const char *line, tn_session *session);

// Runs a line as if somebody had typed it: as tn_cmd_dispatch.
int tn_cmd_run_line(const char *line);

// The line as the activity log may keep it.
std::string tn_cmd_loggable(const char *line);

// Whoever keeps a log of what users do: called with each command before it runs, as that log may
// keep it.
using tn_activity_log = void (*)(const tn_session &session, const std::string &line);
void tn_set_activity_log(tn_activity_log log);

// Lists the commands whose name or help contains the filter (null: all), each with its help.
void tn_cmd_list(std::FILE *stream, const char *filter);

// ---------------------------------------------------------------- commands that are always there

// Run only when the whole line is their name, which may contain blanks.
struct tn_fixed_command {
    const char *name;
    void (*handler)(std::FILE *output);
    const char *help; // null: not listed
};
// The table must live as long as the program.
void tn_set_fixed_commands(std::span<const tn_fixed_command> commands);
