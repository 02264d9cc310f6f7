// Files and folders. What names accounts, hosts and their kin is kept from programs.
#include "basic/statements/statements.h"

#include "basic/devices/words.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "board/eeprom/eeprom.h"
#include "cmd/services/services.h"
#include "fs/posix/posix.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/nuke/nuke.h"
#include "runtime/pathnames/pathnames.h"
#include "runtime/text/text.h"
#include "sysvars/errlog/errlog.h"
#include "telemetry/cbus/cbus.h"

#include <algorithm>
#include <array>
#include <cctype>

namespace {

std::string path_argument(bas_statement_run &run) {
    const bas_value path = bas_exp(run.text, run.position);
    if (!path.is_text()) bas_error(BAS_STRING_EXPECTED);
    return path_fix_slashes(path.text);
}

// [, line]: where to go on when something fails. 0 without one, also for one that isn't there.
int line_on_failure(bas_statement_run &run) {
    if (!bas_comma(run)) return 0;
    const int line = bas_integer_argument(run);
    return line_find(line) != nullptr ? line : 0;
}

bas_flow refuse(bas_statement_run &run, int line, const std::string &path) {
    if (line != 0) return bas_jump(run.process, line);
    bas_error("illegal access to device <%s>", str_upper(path).c_str());
}

template <typename Operation>
bas_flow attempt(bas_statement_run &run, int line, Operation &&operation) {
    bool is_done = false;
    {
        const bas_pause pause;
        is_done = operation() >= 0;
    }
    if (is_done) return bas_flow::next;
    if (line != 0) return bas_jump(run.process, line);
    bas_error(BAS_SYSTEM_COMMAND);
}

bool is_protected(const std::string &path) {
    return str_upper(path).find("ETC") != std::string::npos;
}

bool is_protected_name(const std::string &path) {
    constexpr std::array kept = {"USERS", "HOSTS", "PROFILES", "WEBUSER", "SMBCONF"};
    const std::string upper = str_upper(path);
    return upper.find("ETC/") != std::string::npos &&
           std::ranges::any_of(
               kept, [&](const char *each) { return upper.find(each) != std::string::npos; });
}

// SAVE stores names in capitals, and where small letters make another file, as on the flash, one as
// it was typed comes first.
bool is_as_typed(const std::string &path) {
    posix::stat_record found;
    return posix::stat(path.c_str(), &found) == 0;
}

std::string stored_path(const std::string &path) {
    return is_as_typed(path) ? path : str_upper(path);
}

} // namespace

bas_flow bas_files(bas_statement_run &run) {
    std::string path;
    if (bas_has_more(run)) {
        const bas_value given = bas_exp(run.text, run.position);
        if (given.is_text()) path = path_fix_slashes(given.text);
    }
    const bas_pause pause;
    list_dir(path.c_str(), bas_output());
    return bas_flow::next;
}

bas_flow bas_chdir(bas_statement_run &run) {
    const std::string path = path_argument(run);
    const int line = line_on_failure(run);
    if (is_protected(path)) return refuse(run, line, path);
    return attempt(run, line, [&] { return posix::chdir(stored_path(path).c_str()); });
}

bas_flow bas_mkdir(bas_statement_run &run) {
    const std::string path = path_argument(run);
    const int line = line_on_failure(run);
    return attempt(run, line, [&] { return build_tree(path.c_str()); });
}

bas_flow bas_rmdir(bas_statement_run &run) {
    const std::string path = path_argument(run);
    const int line = line_on_failure(run);
    if (is_protected(path)) return refuse(run, line, path);
    return attempt(run, line, [&] { return fs_deltree(stored_path(path).c_str()); });
}

bas_flow bas_kill(bas_statement_run &run) {
    const std::string path = path_argument(run);
    const int line = line_on_failure(run);
    return attempt(run, line, [&] { return posix::unlink(path.c_str()); });
}

bas_flow bas_name(bas_statement_run &run) {
    const bas_value old = value_before_word(run, {"AS"});
    if (!old.is_text()) bas_error(BAS_STRING_EXPECTED);
    if (take_word(run) != "AS") bas_error(BAS_SYNTAX);
    const std::string from = path_fix_slashes(old.text);
    const std::string to = path_argument(run);
    const int line = line_on_failure(run);
    for (const std::string &each : {from, to})
        if (is_protected_name(each)) return refuse(run, line, each);
    return attempt(run, line, [&] {
        const int result = is_as_typed(from)
                               ? posix::rename(from.c_str(), to.c_str())
                               : posix::rename(str_upper(from).c_str(), str_upper(to).c_str());
        if (result == 0) cmd_calls.file_copied(to);
        return result;
    });
}

bas_flow bas_cbusfile(bas_statement_run &run) {
    const std::string path = path_argument(run);
    const bas_pause pause;
    cbus_log_to_file(path.c_str());
    return bas_flow::next;
}

bas_flow bas_engfile(bas_statement_run &run) {
    const std::string name = path_argument(run);
    const bas_pause pause;
    errlog_debug_to_file(path_join(eeprom_boot.logdrive, ("/logs/" + name).c_str()));
    return bas_flow::next;
}

// ---------------------------------------------------------------- DFILE

namespace {

void assign(const std::string &name, std::string value) {
    std::size_t position = 0;
    const bas_element variable = var_scan_element(name, position);
    switch (variable.variable->type) {
    case '$':
        std::ranges::replace(value, '+', ' ');
        variable.set(bas_value::of_text(value));
        break;
    case '!': variable.set(bas_value::of_single(bas_number_in(value))); break;
    default: variable.set(bas_value::of_integer(bas_integer_in(value)));
    }
}

// "name=value", as browsers leave it, who may write anything: a subscript is a number and nothing
// that would have to be evaluated, and what can't be stored doesn't end the program.
void take_line(std::string_view line) {
    if (line.empty() || std::isalnum(static_cast<unsigned char>(line[0])) == 0) return;
    const std::size_t sign = line.find('=');
    if (sign == std::string_view::npos) return;
    const std::string name(line.substr(0, sign));
    const std::size_t bracket = std::min(name.find('('), name.size() - 1);
    if (name.find_first_not_of("0123456789, )", bracket + 1) != std::string::npos) return;
    try {
        assign(name, std::string(line.substr(sign + 1)));
    } catch (const bas_fault &fault) {
        log_printf(LOG_DEBUG, "BAS_CMD: a form's %s\n", fault.text.c_str());
    }
}

std::string form_name(bas_statement_run &run) {
    skip_blanks(run.text, run.position);
    if (bas_at(run.text, run.position) != '"') return next_element(run.text, run.position);
    return bas_text(bas_exp(run.text, run.position));
}

} // namespace

bas_flow bas_dfile(bas_statement_run &run) {
    const std::string name = form_name(run);
    const int line = bas_comma(run) ? bas_integer_argument(run) : 0;
    const std::string path = str_printf("/%s/frm_data/%s.frm", eeprom_boot.appdrive, name.c_str());
    std::optional<std::string> text;
    {
        const bas_pause pause;
        text = fs_read_text(path.c_str());
    }
    if (!text) return line != 0 ? bas_jump(run.process, line) : bas_flow::next;
    for (std::string_view rest = *text; !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        take_line(str_trim_right_set(rest.substr(0, end), "\r"));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return bas_flow::next;
}
