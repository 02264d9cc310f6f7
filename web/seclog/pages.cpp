#include "web/seclog/pages.h"

#include "board/eeprom/eeprom.h"
#include "fs/posix/posix.h"
#include "runtime/commands/commands.h"
#include "runtime/encodings/encodings.h"
#include "runtime/logger/logger.h"
#include "runtime/terminal/terminal.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "web/http/http.h"
#include "web/seclog/seclog.h"

#include <cstdlib>
#include <memory>
#include <optional>
#include <string>

namespace {

constexpr int usual_records = 10;

std::string line_of(const sec_log_record &record) {
    const std::int64_t local = std::int64_t{record.time} + sys_utc_offset();
    return time_text(local, "%a %d %b %Y %H:%M:%S") + " : " + record.text;
}

// ---------------------------------------------------------------- the console's command

struct display_options {
    std::uint32_t start = 0;
    std::uint32_t end = 0;
    int records = usual_records;
    std::string file;
};

std::optional<std::int64_t> number_within(const std::string &text, const char *name,
                                          std::int64_t most) {
    char *end = nullptr;
    const long long value = std::strtoll(text.c_str(), &end, 0);
    if (text.empty() || *end != '\0')
        tn_printf("\"%s\" bad value for %s\r\n", text.c_str(), name);
    else if (value < 0)
        tn_printf("%s must be >= %d\r\n", name, 0);
    else if (value > most)
        tn_printf("%s must be <= %lld\r\n", name, static_cast<long long>(most));
    else
        return value;
    return std::nullopt;
}

void print_usage() {
    tn_printf("Usage: print_seclog [-f output file] [-s start time] [-e end time] "
              "[-n number of records]\r\n"
              "The output file goes to the logs folder of the data drive; without one the records "
              "are shown here.\r\n"
              "Times are seconds since 1970.\r\n");
}

bool take_option(char letter, const std::string &value, display_options &options) {
    const std::int64_t now = timer_wall_seconds();
    std::optional<std::int64_t> number;
    switch (letter) {
    case 'f': options.file = value; return !value.empty();
    case 's':
        number = number_within(value, "start time", now);
        if (number) options.start = static_cast<std::uint32_t>(*number);
        return number.has_value();
    case 'e':
        number = number_within(value, "end time", now);
        if (number) options.end = static_cast<std::uint32_t>(*number);
        return number.has_value();
    case 'n':
        number = number_within(value, "number of records", sec_log_size());
        if (number) options.records = static_cast<int>(*number);
        return number.has_value();
    default: print_usage(); return false;
    }
}

// "-n 5" or "-n5"
std::optional<display_options> parse_options(std::string_view line) {
    display_options options;
    const auto next_word = [&line] {
        line.remove_prefix(std::min(line.find_first_not_of(" \t\r\n"), line.size()));
        std::string word(line.substr(0, line.find_first_of(" \t\r\n")));
        line.remove_prefix(word.size());
        return word;
    };
    next_word(); // the command
    for (std::string word = next_word(); !word.empty(); word = next_word()) {
        const bool is_option = word.size() >= 2 && word[0] == '-';
        const char letter = is_option ? word[1] : '?';
        const bool has_value = std::string_view("fsen").find(letter) != std::string_view::npos;
        std::string value = word.size() > 2 || !has_value
                                ? word.substr(std::min<std::size_t>(2, word.size()))
                                : next_word();
        if (!take_option(letter, value, options)) return std::nullopt;
    }
    return options;
}

int print_seclog(tn_session *session) {
    const auto options = parse_options(session->line);
    if (!options) return 0;
    std::unique_ptr<std::FILE, int (*)(std::FILE *)> file(nullptr, std::fclose);
    if (!options->file.empty()) {
        const std::string path =
            "/" + std::string(eeprom_boot.datadrive) + "/logs/" + options->file;
        file.reset(posix::fopen(path.c_str(), "w"));
        if (file != nullptr)
            tn_printf("Logging variables to %s\r\n", path.c_str());
        else
            log_printf(LOG_DEBUG, "SECLOG: error opening %s\n", path.c_str());
    }
    std::FILE *const output = file != nullptr ? file.get() : OS_THREAD_STDOUT_GET();
    for (const sec_log_record &each : sec_log_read(options->start, options->end, options->records))
        std::fprintf(output, "%s\r\n", line_of(each).c_str());
    return 0;
}

// ---------------------------------------------------------------- the page

constexpr cgi_argument arguments[] = {
    {"format", "text"}, {"start", "0"}, {"end", "0"}, {"n_records", "10"}};

constexpr const char *script_begin = "seclog_data = new seclog_array()\n"
                                     "function seclog_data_entry(time, text)\n{\n"
                                     " this.time = time;\n this.text = text;\n return this;\n}\n"
                                     "function seclog_array()\n{\n";

std::uint32_t seconds(const std::string &text) {
    return static_cast<std::uint32_t>(std::strtoul(text.c_str(), nullptr, 0));
}

void seclog_page(const http_request &request) {
    const auto records = sec_log_read(seconds(request.value("start")),
                                      seconds(request.value("end")), request.number("n_records"));
    std::string text;
    if (request.value("format") != "js") {
        for (const sec_log_record &each : records) text += line_of(each) + "\r\n";
    } else {
        text = script_begin;
        int number = 0;
        for (const sec_log_record &each : records)
            text += "\tthis[" + std::to_string(number++) + "] = new seclog_data_entry(" +
                    std::to_string(each.time) + "," + script_text(each.text) + ");\n";
        text += "\tthis.length = " + std::to_string(number) + ";\n\treturn this;\n}\n";
    }
    static_cast<void>(http_respond(request.socket, http_text_type("text/plain"), text));
}

} // namespace

void seclog_add_pages() {
    tn_cmd_add("print_seclog", print_seclog, "Display some or all of the security logfile \r\n");
    cgi_add("seclog.cgi", camera_kind::neither, seclog_page, arguments);
}
