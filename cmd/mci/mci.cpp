#include "cmd/mci/mci.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace {

std::FILE *output() {
    std::FILE *stream = OS_THREAD_STDOUT_GET();
    return stream != nullptr ? stream : stderr;
}

bool is_local(const std::string &message) {
    return !message.empty() && (message[0] == 'M' || message[0] == 'm');
}

} // namespace

bool mci_get_field(const std::string &message, std::size_t index, std::string *field,
                   std::size_t longest) {
    std::size_t begin = 0;
    for (; index > 0; --index) {
        begin = message.find('\\', begin);
        if (begin == std::string::npos) return false;
        ++begin;
    }
    const std::size_t end = std::min(message.find('\\', begin), message.size());
    *field = utf8_cut(std::string_view(message).substr(begin, end - begin), longest);
    return true;
}

int mci_table_search(std::span<const mci_command> table, const std::string &name,
                     const std::string &message) {
    for (const mci_command &each : table)
        if (stricmp(name, each.name) == 0) return each.handler(message);
    log_printf(LOG_DEBUG, "MCI: command parser returned <%s>\n", "Unknown command");
    return -1;
}

int process_mci_msg(const char *text) {
    const std::string message(text);
    if (!is_local(message)) return mci_refuse(2, "NOT LOCAL COMMAND");
    std::string name;
    if (!mci_get_field(message, 1, &name)) return mci_refuse(2, "UNKNOWN COMMAND");
    const int result = mci_table_search(mci_command_table(), name, message);
    if (result != 0) mci_help_screen();
    return result;
}

// Whatever stands behind the word: the command may be misspelt, or encoded as forms do.
std::size_t mci_secrets_begin(const std::string &message) {
    const char *const word = stristr(message, "PASSW");
    if (word == nullptr) return message.size();
    const auto at = static_cast<std::size_t>(word - message.data());
    return std::min(message.find_first_of("\\% ,", at), message.size());
}

std::string mci_loggable(const char *text) {
    const std::string message(text);
    const std::size_t secrets = mci_secrets_begin(message);
    return secrets == message.size() ? message : message.substr(0, secrets) + "\\********";
}

int mci_get_number(const std::string &message, std::size_t index, int argument, long *number,
                   long least, long most) {
    std::string field;
    if (!mci_get_field(message, index, &field)) return mci_missing(argument);
    char *end = nullptr;
    errno = 0;
    *number = std::strtol(field.c_str(), &end, 10);
    if (end == field.c_str()) return mci_invalid(argument, "NOT A NUMBER");
    return errno == 0 && *number >= least && *number <= most ? 0 : mci_invalid(argument);
}

int mci_missing(int argument) {
    return mci_refuse(1, ("MISSING ARGUMENT\\" + std::to_string(argument)).c_str());
}

int mci_invalid(int argument, const char *reason) {
    std::string text = "INVALID ARGUMENT\\" + std::to_string(argument);
    if (reason != nullptr) text.append("\\").append(reason);
    return mci_refuse(2, text.c_str());
}

int mci_ok() {
    std::fputs("\x1bP\\OK\r\n", output());
    return 0;
}

int mci_refuse(int result, const char *reason) {
    std::fprintf(output(), "\x1bP\\NOK\\%s\r\n", reason);
    return result;
}

void mci_reply(const char *format, ...) {
    std::fputs("\x1bP\\", output());
    std::va_list arguments;
    va_start(arguments, format);
    std::vfprintf(output(), format, arguments);
    va_end(arguments);
    std::fputs("\r\n", output());
}
