// Functions that ask the unit.
#include "basic/errors/errors.h"
#include "basic/functions/builtins.h"
#include "basic/processes/interpreter.h"
#include "board/hwconfig/hwconfig.h"
#include "cmd/mci/mci.h"
#include "fs/api/api.h"
#include "fs/posix/posix.h"
#include "runtime/nuke/nuke.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"

#include <cstdlib>
#include <memory>

namespace {

// What the command prints on its thread's standard output.
std::string answer_of(const std::string &command) {
    // open_memstream() keeps these two up to date, and the buffer behind them is the caller's to
    // free.
    char *text = nullptr;
    std::size_t length = 0;
    std::FILE *const output = open_memstream(&text, &length);
    if (output == nullptr) bas_error(BAS_NO_MEMORY);
    {
        const bas_pause pause;
        // Only this thread's output is turned to the buffer. The former stream is put back before
        // the buffer's stream is closed, so the thread is not left with a closed one.
        std::FILE *const before = OS_THREAD_STDOUT_GET();
        OS_THREAD_STDOUT_SET(output);
        process_mci_msg(command.c_str());
        OS_THREAD_STDOUT_SET(before);
    }
    // Text and length are final only after the close, so this must come before they are read.
    std::fclose(output);
    // Frees the buffer once the returned string has been made from it, and also if making it
    // throws.
    const std::unique_ptr<char, decltype(&std::free)> owner(text, std::free);
    return {text, length};
}

} // namespace

// The last word of the answer.
bas_value fnc_mci(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "MCI$");
    const std::string answer = answer_of(str_upper_copy(bas_text(arguments[0])));
    // White space at the end goes first; otherwise the search for the last word would stop at the
    // very end and give an empty one.
    std::string_view word = str_trim_right(answer);
    // Without white space the search gives npos, and npos + 1 is 0, so the whole answer is the
    // word.
    word.remove_prefix(word.find_last_of(white_space) + 1);
    // An escape character in front of the word does not belong to the result.
    if (word.starts_with('\x1b')) word.remove_prefix(1);
    return bas_value::of_text(word);
}

bas_value fnc_driveinfo(bas_arguments arguments) {
    fnc_check_count(arguments, 2, 2, "DRIVEINFO", fnc_refusal::arguments);
    fs_volume_parameter parameter{static_cast<std::uint32_t>(bas_integer(arguments[1])), 0};
    // Both arguments are read before the pause begins, and the call below works with copies of its
    // own.
    const std::string path = bas_text(arguments[0]);
    const bas_pause pause;
    const bool is_known = posix::fsctl(path.c_str(), FS_VOL_PARAMETER, &parameter) == 0;
    // A failed call gives 0, which a program cannot tell from a true value of 0.
    return bas_value::of_integer(is_known ? static_cast<std::int32_t>(parameter.value) : 0);
}

bas_value fnc_baserr(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "BASERR$", fnc_refusal::arguments);
    const int number = bas_integer(arguments[0]);
    const char *const text = bas_error_text(number);
    // An empty text marks a number without words of its own: 13 gives Type mismatch, while 99 gets
    // the last of these texts.
    return bas_value::of_text(text[0] != '\0'           ? text
                              : number == BAS_FORMATTED ? "User error message"
                                                        : "Error number not initialised");
}

bas_value fnc_basver(bas_arguments) {
    return bas_value::of_text("ZUdadu 4.67\n");
}

bas_value fnc_sysver(bas_arguments) {
    return bas_value::of_text(hw_config.display_name + " " + hw_config.version + "\n");
}

// The unit has no environment, and never a system report.
bas_value fnc_environ(bas_arguments arguments) {
    fnc_check_count(arguments, 1, 1, "ENVIRON$");
    return bas_value::of_text("");
}

bas_value fnc_syserr(bas_arguments arguments) {
    fnc_check_count(arguments, 0, 1, "fnc_syserr");
    return bas_value::of_text("");
}

bas_value fnc_timer(bas_arguments) {
    // The remainder by the 86400 seconds of a day starts again at 0 each day: 90000 gives 3600.
    return bas_value::of_single(timer_wall_seconds() % 86400);
}

bas_value fnc_memory(bas_arguments) {
    return bas_value::of_integer(report_heap());
}
