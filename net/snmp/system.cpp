// Who the unit is: its name, where it stands and who looks after it.
#include "net/snmp/agent.h"
#include "net/snmp/mib.h"

#include "board/hwconfig/hwconfig.h"
#include "net/interfaces/interfaces.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <cstdlib>

namespace snmp {

namespace {

constexpr std::size_t longest = 255;

struct own_text {
    std::string text;
    const char *token;    // under which it is kept
    bool is_kept = false; // a station has set it
};
own_text contact{"<unset>", "kept_contact"};
own_text name{"", "kept_name"};
own_text location{"<unset>", "kept_location"};
std::int64_t services = 72; // applications, and end to end

int check_text(const value &wanted) {
    const std::string &text = std::get<std::string>(wanted);
    if (text.size() > longest) {
        log_printf(LOG_DEBUG, "SNMP: bad length\n");
        return WRONG_LENGTH;
    }
    const auto bad = std::ranges::find_if(text, [](char c) { return c < 32 || c > 126; });
    if (bad == text.end()) return 0;
    log_printf(LOG_DEBUG, "SNMP: not print %x\n", static_cast<unsigned char>(*bad));
    return WRONG_VALUE;
}

template <own_text &own> value get_text(int) {
    return own.text;
}
template <own_text &own>
constexpr setter set_text{check_text,
                          [](const value &wanted) {
                              own.text = std::get<std::string>(wanted);
                              own.is_kept = true;
                          },
                          "SNMP: not string\n"};

constexpr object objects[] = {
    {{1},
     kind::text,
     [](int) -> value { return hw_config.display_name + " " + hw_config.version; }},
    {{2},
     kind::object,
     [](int) -> value {
         return own_root({250, 255});
     }},
    {{3}, kind::ticks, [](int) -> value { return agent_uptime(); }},
    {{4}, kind::text, get_text<contact>, nullptr, &set_text<contact>},
    {{5}, kind::text, get_text<name>, nullptr, &set_text<name>},
    {{6}, kind::text, get_text<location>, nullptr, &set_text<location>},
    {{7}, kind::integer, [](int) -> value { return services; }},
};
static_assert(in_order(objects));

template <own_text &own> void from_file(const char *token, char *argument) {
    if (std::string_view(argument).size() > longest)
        return void(
            log_printf(LOG_ERROR, "SNMP: %s token too long (must be < %zu)\n", token, longest + 1));
    own.text = argument;
    own.is_kept = false;
}
template <own_text &own> void from_station(const char *, char *argument) {
    own.text = argument + 1; // behind a sign that keeps its blanks
    own.is_kept = true;
}
constexpr config_token tokens[] = {
    {"kept_contact", from_station<contact>},
    {"kept_name", from_station<name>},
    {"kept_location", from_station<location>},
    {"syscontact", from_file<contact>, "contact-name"},
    {"syslocation", from_file<location>, "location"},
    {"sysservices",
     [](const char *, char *argument) { services = std::strtol(argument, nullptr, 10); }, "NUMBER"},
};

} // namespace

std::span<const group> system_groups() {
    static const group groups[] = {{"mibII/system", {1, 3, 6, 1, 2, 1, 1}, objects}};
    return groups;
}

std::span<const config_token> system_tokens() {
    return tokens;
}

void system_take_name() {
    std::array<char, longest + 1> text{};
    std::size_t size = text.size();
    net_system_name_get(text.data(), &size);
    name.text = text.data();
}

std::vector<std::string> system_state() {
    std::vector<std::string> lines;
    for (const own_text *each : {&contact, &name, &location})
        if (each->is_kept) lines.push_back(each->token + (" =" + each->text));
    return lines;
}

} // namespace snmp
