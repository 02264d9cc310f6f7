// The program and its files: plain text, a line each.
#include "basic/commands/commands.h"
#include "basic/errors/errors.h"
#include "basic/lines/scan.h"
#include "basic/processes/interpreter.h"
#include "basic/processes/interpreter_state.h"
#include "basic/processes/scheduler.h"
#include "basic/values/values.h"
#include "board/eeprom/eeprom.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstdio>

namespace {

bool is_there(const std::string &path) {
    posix::stat_record found;
    return posix::stat(path.c_str(), &found) == 0;
}

// A name is a file of the folder BASIC on the system drive, and a path begins there, too, unless
// with a drive. The unit starts "SYSTEM.BAS": so a name alone means the file with this ending, but
// where one without it is there.
std::string path_of(const std::string &name) {
    const std::string drive = "/" + std::string(eeprom_boot.appdrive);
    if (name.find('/') == name.npos) {
        const std::string path = drive + "/BASIC/" + name;
        return name.find('.') == name.npos && !is_there(path) ? path + ".BAS" : path;
    }
    if (name.front() != '/') return drive + "/" + name;
    return is_there(name.substr(0, name.find('/', 1))) ? name : drive + name;
}

// Names are stored in capitals. Where small letters make another file, as on the flash, one of the
// name as it was typed comes first.
std::string stored_path(const std::string &name) {
    const std::string own = path_of(name);
    return is_there(own) ? own : path_of(str_upper(name));
}

std::string file_argument(bas_statement_run &run, const char *refusal) {
    if (!bas_has_more(run)) bas_error(BAS_NO_FILE_NAME);
    return bas_text_argument(run, refusal);
}

bas_range range_argument(const bas_statement_run &run) {
    return parse_line_range(run.text.substr(std::min(run.position, run.text.size())));
}

template <typename Print> void print_lines(bas_statement_run &run, Print print) {
    const bas_range range = range_argument(run);
    const int first = range.first;
    const int last = range.is_empty ? bas_last_line : std::max(range.last, first);
    if (first != 0) line_find_or_fail(first);
    for (const bas_line_ref &each : lines_all())
        if (each->number >= first && each->number <= last) print(*each);
    std::fflush(bas_output());
}

} // namespace

namespace {

void tell_too_long(std::string_view line, const std::string &file) {
    std::size_t position = 0;
    const std::string number = next_element(line, position).substr(0, 9);
    std::fprintf(bas_output(), "Line %s has more than %zu characters: left out\n", number.c_str(),
                 bas_longest_line);
    log_printf(LOG_ERROR, "BASIC: line %s of %s has more than %zu characters: left out\n",
               number.c_str(), file.c_str(), bas_longest_line);
}

} // namespace

void program_load(const std::string &name) {
    std::optional<std::string> text;
    {
        const bas_pause pause;
        text = fs_read_text(stored_path(name).c_str());
    }
    if (!text) bas_error(bas_error_text(BAS_FILE_NOT_OPENED), str_upper(name).c_str());
    lines_clear();
    program_is_stored();
    bas_program.on_error = 0;
    for (std::string_view rest = *text; !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        if (!line_add(rest.substr(0, end))) tell_too_long(rest.substr(0, end), name);
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
}

bas_flow bas_load(bas_statement_run &run) {
    program_load(
        file_argument(run, "in bas_xload(): number where string was expected for filename"));
    bas_clear(run);
    program_set_drives();
    return bas_flow::next;
}

bas_flow bas_save(bas_statement_run &run) {
    const std::string name =
        file_argument(run, "in bas_save(): number where string was expected for filename");
    std::string text;
    for (const bas_line_ref &each : lines_all()) text += each->text + "\n";
    int status = 0;
    {
        const bas_pause pause;
        // After a power cut the old program is there, or the new one.
        status = fs_store_text("/SAFE_UPD" + stored_path(name), text);
    }
    if (status != 0) bas_error(bas_error_text(BAS_FILE_NOT_OPENED), str_upper(name).c_str());
    program_is_stored();
    return bas_flow::next;
}

bas_flow bas_new(bas_statement_run &run) {
    lines_clear();
    bas_program.on_error = 0;
    return bas_clear(run);
}

bas_flow bas_list(bas_statement_run &run) {
    print_lines(
        run, [](const bas_line &line) { std::fprintf(bas_output(), "%s\n", line.text.c_str()); });
    return bas_flow::skip;
}

bas_flow bas_dlist(bas_statement_run &run) {
    print_lines(run, [](const bas_line &line) {
        std::fprintf(bas_output(), "<%p><%d>%s\n", static_cast<const void *>(line.text.data()),
                     line.number, line.text.c_str());
    });
    return bas_flow::skip;
}

// One line is deleted by its number alone.
bas_flow bas_delete(bas_statement_run &run) {
    const bas_range range = range_argument(run);
    line_find_or_fail(range.first);
    if (range.first < range.last) lines_delete(range.first, range.last);
    if (run.process.number < 0) program_lines_typed();
    return bas_flow::skip;
}
