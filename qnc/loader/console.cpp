// "QNC" runs a script in the console, "QNCEXEC" in the background.
#include "qnc/library/connection.h"
#include "qnc/loader/internal.h"
#include "qnc/loader/loader.h"

#include "runtime/commands/commands.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"

namespace qnc {

namespace {

constexpr std::size_t stack_size = 0x8000;

std::vector<std::string> words_of(std::string_view line) {
    // Further words are dropped: "QNC a b c d e" keeps the script a and the arguments b, c and d.
    constexpr std::size_t most = 5; // the command, the script and its arguments
    std::vector<std::string> words;
    for (line = str_trim_left(line); !line.empty() && words.size() < most;
         line = str_trim_left(line)) {
        // Without another blank, find_first_of gives npos, and the minimum makes that the rest of
        // the line.
        const std::size_t length = std::min(line.find_first_of(white_space), line.size());
        words.emplace_back(line.substr(0, length));
        line.remove_prefix(length);
    }
    return words;
}

// Serves both commands, told apart by the first word, whatever its case. The result is 0 even on
// failure, so the printed message is the only sign of it.
int run_command(tn_session *session) {
    const std::vector<std::string> words = words_of(session->line);
    if (words.size() < 2) {
        tn_printf("Insufficient parameters\r\n");
        return 0;
    }
    const std::string &path = words[1];
    const std::vector<std::string> arguments(words.begin() + 2, words.end());
    const bool in_background = stricmp(words[0], "QNCEXEC") == 0;
    if (in_background && qnc_exec_file(path, arguments, stack_size) != 0)
        tn_printf("Failed to run %s as a background task\r\n", path.c_str());
    if (in_background) return 0;
    // Made only for a run in the foreground, and it lasts until qnc_run has returned.
    const qnc_operator watches;
    if (qnc_run(path, arguments) != 0) tn_printf("Failed to run %s \r\n", path.c_str());
    return 0;
}

} // namespace

void add_commands() {
    tn_cmd_add("QNC", run_command,
               "<filename> <args 0..2> Run a C program through the interpreter\r\n");
    tn_cmd_add("QNCEXEC", run_command,
               "<filename> Run a C program through the interpreter as a background task\r\n");
}

} // namespace qnc
