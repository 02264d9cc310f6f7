// DEBUG, LOGGER and LOGFILE.
#include "cmd/builtin/commands.h"

#include "board/eeprom/eeprom.h"
#include "cmd/debugconsole/debugconsole.h"
#include "cmd/filecmd/filecmd.h"
#include "runtime/logger/logger.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/terminal/terminal.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "sysvars/errlog/errlog.h"

#include <string>

int switch_log(tn_session *session) {
    const auto words = split_words(session->line);
    if (words.size() > 1) debug_console_choose_log(stricmp(words[1], "ON") == 0);
    tn_printf("Debug output is %s\r\n", log_output_is_enabled() ? "on" : "off");
    return 0;
}

int add_to_log(tn_session *session) {
    const std::string_view line = session->line;
    const std::string text(str_trim(line.substr(std::min(line.find(' '), line.size()))));
    log_printf(LOG_DEBUG, "%s\n", text.c_str());
    return 0;
}

int save_log(tn_session *session) {
    const auto words = split_words(session->line);
    const std::string name = words.size() > 1 ? words[1] : "tn_log.txt";
    const std::string drive = words.size() > 2 ? words[2] : eeprom_boot.logdrive;
    tn_printf("Please wait while debug buffer is saved ...\r\n");
    const std::string path = path_join(drive.c_str(), ("/logs/" + name).c_str());
    const bool is_saved = errlog_debug_to_file(path) == 0;
    tn_printf(is_saved ? "Debug buffer saved to %s\r\n" : "Failed to save debug buffer to %s\r\n",
              path.c_str());
    return 0;
}
