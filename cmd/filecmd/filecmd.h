// The console's commands for files, directories and drives: DIR, COPY, FDISK and the like. They
// print to the calling thread's standard output.
#pragma once

#include <string>
#include <vector>

// Runs the line when it begins with a file command: 0, else -1.
int file_cmd_dispatch(const char *line);

// ---------------------------------------------------------------- shared with other commands

// Formats the drive or device ("/mdd0", "DM0") without asking, and mounts it again; recording on it
// pauses meanwhile. 1, or -1 when that failed; the console was told.
int drive_format_by_name(const char *name);

// Up to 20 words; one in double quotes may hold blanks.
std::vector<std::string> split_words(const char *line);

// The classic option parser, with the caller's own state, so that consoles don't disturb each
// other. Returns the option, -1 at the end of the options, '?' for a bad one.
struct tn_getopt_state {
    const char *argument = nullptr; // of the option just returned
    bool prints_errors = true;
    std::size_t next = 0;
    int option = 0;
    std::size_t position = 0; // in a word of several options
};
int tn_getopt(const std::vector<std::string> &words, const char *options, tn_getopt_state &state);
