#include "cmd/mci/mci.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>

namespace {

std::FILE *output() {
    std::FILE *stream = OS_THREAD_STDOUT_GET();
    return stream != nullptr ? stream : stderr;
}

bool is_local(const std::string &message) {
    return !message.empty() && (message[0] == 'M' || message[0] == 'm');
}

// Their arguments are secrets.
constexpr std::array secret_commands{"PASSWORD"};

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
    *field = message.substr(begin, std::min(end - begin, longest));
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

std::string mci_loggable(const char *text) {
    const std::string message(text);
    std::string name;
    if (!mci_get_field(message, 1, &name)) return message;
    for (const char *secret : secret_commands)
        if (stricmp(name, secret) == 0)
            return message.substr(0, message.find('\\') + 1) + name + "\\********";
    return message;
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
