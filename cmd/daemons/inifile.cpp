#include "cmd/daemons/daemons.h"

#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>

namespace {

std::string first_word(const std::string &text, std::size_t longest) {
    const std::size_t begin = text.find_first_not_of(" \t");
    if (begin == std::string::npos) return {};
    const std::size_t end = std::min(text.find_first_of(" \t", begin), text.size());
    return text.substr(begin, std::min(end - begin, longest));
}

// "name size type"
daemon_field parse_field(const std::string &text) {
    daemon_field field;
    char name[32] = {};
    char type[8] = {};
    std::sscanf(text.c_str(), "%31s %d %7s", name, &field.size, type);
    field.name = name;
    field.type = type;
    return field;
}

struct key {
    const char *name;
    void (*take)(daemon_entry &entry, const std::string &value);
};

constexpr int most_fields = 1000;

int number(const std::string &value) {
    return std::atoi(value.c_str());
}

// A line sets the first key that occurs before its "=", so a longer key stands before one that it
// contains.
constexpr key keys[] = {
    {"reply_path", [](daemon_entry &e, const std::string &v) { e.reply_path = first_word(v, 63); }},
    {"path1", [](daemon_entry &e, const std::string &v) { e.path1 = first_word(v, 63); }},
    {"path2", [](daemon_entry &e, const std::string &v) { e.path2 = first_word(v, 63); }},
    {"path", [](daemon_entry &e, const std::string &v) { e.path1 = first_word(v, 63); }},
    {"filter_text",
     [](daemon_entry &e, const std::string &v) { e.filter_text = v.substr(0, 127); }},
    {"port", [](daemon_entry &e, const std::string &v) { e.port = number(v); }},
    {"n_fields", [](daemon_entry &e,
                    const std::string &v) { e.n_fields = std::clamp(number(v), 0, most_fields); }},
    {"total_field_size",
     [](daemon_entry &e, const std::string &v) { e.total_field_size = number(v); }},
    {"little_endian",
     [](daemon_entry &e, const std::string &v) { e.little_endian = number(v) != 0; }},
    {"timestamp", [](daemon_entry &e, const std::string &v) { e.timestamp = number(v) != 0; }},
    {"channel", [](daemon_entry &e, const std::string &v) { e.channel = number(v); }},
    {"persistent", [](daemon_entry &e, const std::string &v) { e.persistent = number(v) != 0; }},
    {"timeout", [](daemon_entry &e, const std::string &v) { e.timeout = number(v); }},
    {"delim", [](daemon_entry &e, const std::string &v) { e.delim = number(v); }},
    {"blocking", [](daemon_entry &e, const std::string &v) { e.blocking = number(v) != 0; }},
    {"picevent", [](daemon_entry &e, const std::string &v) { e.picevent = number(v) != 0; }},
    {"output_format",
     [](daemon_entry &e, const std::string &v) { e.output_format = first_word(v, 31); }},
    {"input_format",
     [](daemon_entry &e, const std::string &v) { e.input_format = first_word(v, 31); }},
    {"cscript", [](daemon_entry &e, const std::string &v) { e.cscript = first_word(v, 63); }},
    {"field", [](daemon_entry &e, const std::string &v) { e.fields.push_back(parse_field(v)); }},
};

bool has_too_many_fields(const daemon_entry &entry) {
    return entry.fields.size() > static_cast<std::size_t>(entry.n_fields);
}

void take_line(daemon_entry &entry, const std::string &line) {
    const std::size_t equals = line.find('=');
    if (equals == std::string::npos) return;
    const auto found = std::find_if(std::begin(keys), std::end(keys),
                                    [&](const key &each) { return line.find(each.name) < equals; });
    if (found != std::end(keys)) found->take(entry, line.substr(equals + 1));
}

} // namespace

std::vector<daemon_entry> daemon_parse_ini(const std::string &text, std::size_t most) {
    std::vector<daemon_entry> entries;
    for (const ini_section &section : ini_sections(text)) {
        if (entries.size() == most) {
            log_printf(LOG_DEBUG, "DAEMON: --WARNING-- exceeded allowable daemons\n");
            break;
        }
        daemon_entry &entry = entries.emplace_back();
        entry.name = section.name.substr(0, 31);
        for (const std::string &line : section.lines) {
            take_line(entry, line);
            if (!has_too_many_fields(entry)) continue;
            log_printf(LOG_DEBUG,
                       "IDBASE: mismatch between specified and actual number of fields\n");
            entry.fields.resize(static_cast<std::size_t>(entry.n_fields));
            return entries;
        }
    }
    return entries;
}
