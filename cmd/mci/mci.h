// The machine command language: "M\TIME", "M\ENQUIRE\SYS_VAR\name". Fields are separated by
// backslashes; the first one is "M", the second the command, and each reply is a line of its own.
//
// Replies go to the calling thread's standard output. Any thread may call.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

// Runs one message without its line end. 0, or nonzero when it failed; the reply says why.
int process_mci_msg(const char *message);

// The message as a log may keep it: passwords masked.
std::string mci_loggable(const char *message);
// Where the passwords of the message begin; its length when there are none.
std::size_t mci_secrets_begin(const std::string &message);

// Before the stored settings are read: the variable "mci_response" and the page function "mci.cgi".
void mci_start();

// ---------------------------------------------------------------- for commands

// 0 done, 1 argument missing, 2 argument invalid, 3 out of range; anything but 0 shows the help.
using mci_handler = int (*)(const std::string &message);

// The help screen that lists a command.
enum class mci_topic { main, calibration, network, ppp, configuration, video };

struct mci_command {
    const char *name; // upper case
    mci_handler handler;
    const char *help = nullptr; // without one it isn't listed
    const char *arguments = ""; // "\\<port>\\<mode>"
    mci_topic topic = mci_topic::main;
};

// Field `index` of the message, cut to `longest` characters; false when there is none.
bool mci_get_field(const std::string &message, std::size_t index, std::string *field,
                   std::size_t longest = 20);

// The handler's result, or -1 when no command has the name.
int mci_table_search(std::span<const mci_command> table, const std::string &name,
                     const std::string &message);

// The same for a number: decimal, after blanks and with a sign; what follows the digits is passed
// over. Refuses, for the argument `argument` of the reply, with the handler's result: 0 when there
// is a number from `least` to `most`.
int mci_get_number(const std::string &message, std::size_t index, int argument, long *number,
                   long least, long most);
int mci_missing(int argument);                               // 1
int mci_invalid(int argument, const char *reason = nullptr); // 2

int mci_ok();                                   // ESC "P\OK"
int mci_refuse(int result, const char *reason); // ESC "P\NOK\" and the reason; returns `result`
void mci_reply(const char *format, ...) __attribute__((format(printf, 1, 2))); // ESC "P\" ...

// Services add theirs while they start. Name and help must live as long as the program.
void mci_cmd_add(const mci_command &command);

void mci_help_screen();

// The commands, in the order in which they are searched.
std::vector<mci_command> mci_command_table();
std::span<const mci_command> mci_set_table();
std::span<const mci_command> mci_enquire_table();
std::span<const mci_command> mci_help_table();
