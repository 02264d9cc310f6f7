#include "transfer/syslog/internal.h"
#include "transfer/syslog/syslog.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>

namespace syslogd {

namespace {

using per_severity = std::array<sv_word, severities>;
using per_trigger = std::array<sv_word, most_triggers>;

sv_word collects{0};
sv_word scripts_collect{0};
sv_word severity_count{severities};
sv_word trigger_count{most_triggers};
sv_word preamble{0};
sv_word uses_codes{0};
sv_word duration{0};
per_trigger zones{}, events{}, mails{}, reports{};
per_severity while_set{}, while_unset{}, while_override{};
char **codes = nullptr;
char **levels = nullptr;

struct responder_settings {
    std::array<char, 32> host{};
    sv_word port{0};
    sv_word retries{0};
};
std::array<responder_settings, 2> responders;
std::array<std::array<char, 256>, 2> groups;

os_sem begins;

// Either the unit or its scripts.
void on_collector(const sv_change &change) {
    if (change.number == 0) return;
    const bool is_own = change.data == &collects;
    sv_word &other = is_own ? scripts_collect : collects;
    if (other.exchange(0) != 0)
        sv_mark_changed(is_own ? "script_syslog_enabled" : "builtin_syslog_collector");
    if (is_own) os_sem_post(&begins);
}

int number_of(std::string_view text) {
    int value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

} // namespace

bool matches(std::string_view code, int priority) {
    if (code.empty()) return false;
    if (code.front() != '?')
        return code == "0" ? priority == 0 : number_of(code) > 0 && number_of(code) == priority;
    return code.size() > 1 && number_of(code.substr(1)) == priority % static_cast<int>(severities);
}

bool get_trigger(std::size_t number, const message &of, trigger *found) {
    const sv_guard held;
    if (!matches(codes[number], of.priority)) return false;
    *found = {static_cast<int>(zones[number].load()), events[number] != 0, mails[number],
              reports[number]};
    return true;
}

bool is_collecting() {
    return collects != 0;
}
void wait_until_collecting() {
    while (!is_collecting()) OS_SEM_WAIT(&begins);
}

bool is_active(std::size_t severity, int set_state) {
    const std::array<const per_severity *, 3> all{&while_unset, &while_set, &while_override};
    return (*all.at(static_cast<std::size_t>(std::clamp(set_state, 0, 2))))[severity] != 0;
}

std::string level_of(std::size_t severity) {
    const sv_guard held;
    return levels[severity];
}
std::string mail_group(std::size_t group) {
    const sv_guard held;
    return groups.at(group).data();
}
std::uint32_t zone_seconds() {
    return duration;
}
responder get_responder(std::size_t number) {
    const sv_guard held;
    const responder_settings &own = responders.at(number);
    return {own.host.data(), static_cast<int>(own.port.load()),
            static_cast<int>(own.retries.load())};
}

} // namespace syslogd

void syslog_settings_init() {
    using namespace syslogd;
    log_printf(LOG_DEBUG, "SYSLOG: add syslog system variables\n");
    OS_SEM_CREATE(&begins, "SYSLOG_RX", 0);
    for (per_severity *const each : {&while_set, &while_unset, &while_override})
        std::ranges::fill(*each, 1U);
    constexpr int list = SV_UNSIGNED | SV_INDEXED;
    constexpr int shown = SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE;
    constexpr int triggers = static_cast<int>(most_triggers);
    constexpr int levels_count = static_cast<int>(severities);
    static const sv_definition settings[] = {
        {"builtin_syslog_collector", SV_UNSIGNED, &collects, 4, 1, on_collector,
         "1: the unit acts on what others report to it by syslog"},
        {"script_syslog_enabled", SV_UNSIGNED, &scripts_collect, 4, 1, on_collector,
         "1: scripts do, in its place"},
        {"syslog_max_severity_codes", shown, &severity_count, 4, 1, nullptr, "Severities"},
        {"syslog_max_triggers", shown, &trigger_count, 4, 1, nullptr, "Entries of the lists below"},
        {"syslog_preamble_chars", SV_UNSIGNED, &preamble, 4, 1, nullptr,
         "Kept for pages that set it: the priority is found wherever it stands"},
        {"syslog_use_pri_codes", SV_UNSIGNED, &uses_codes, 4, 1, nullptr,
         "Kept for pages that set it"},
        {"syslog_trig_zone", list, zones.data(), 4, triggers, nullptr,
         "Zone that such a message raises, 0 for none"},
        {"syslog_trig_event_db", list, events.data(), 4, triggers, nullptr,
         "1: such a message becomes an event"},
        {"syslog_trig_email", list, mails.data(), 4, triggers, nullptr,
         "Who gets a mail: 1 the first group, 2 the second, 3 both"},
        {"syslog_trig_report", list, reports.data(), 4, triggers, nullptr,
         "Who gets a report: 1 the first responder, 2 the second, 3 both"},
        {"syslog_trig_active_set", list, while_set.data(), 4, levels_count, nullptr,
         "1: messages of that severity count while the system is set"},
        {"syslog_trig_active_unset", list, while_unset.data(), 4, levels_count, nullptr,
         "The same while it is unset"},
        {"syslog_trig_active_override", list, while_override.data(), 4, levels_count, nullptr,
         "The same in override"},
        {"syslog_trig_email_recip1", SV_STRING, groups[0].data(), 256, 1, nullptr,
         "Addresses of the first group; empty: smtp_recipient"},
        {"syslog_trig_email_recip2", SV_STRING, groups[1].data(), 256, 1, nullptr,
         "Addresses of the second group; empty: smtp_recipient"},
        {"syslog_trig_resp1_ip", SV_STRING, responders[0].host.data(), 32, 1, nullptr,
         "The first responder"},
        {"syslog_trig_resp2_ip", SV_STRING, responders[1].host.data(), 32, 1, nullptr,
         "The second responder"},
        {"syslog_trig_resp1_port", SV_UNSIGNED, &responders[0].port, 4, 1, nullptr, "Its port"},
        {"syslog_trig_resp2_port", SV_UNSIGNED, &responders[1].port, 4, 1, nullptr, "Its port"},
        {"syslog_trig_resp1_retry", SV_UNSIGNED, &responders[0].retries, 4, 1, nullptr,
         "How often a report is tried again"},
        {"syslog_trig_resp2_retry", SV_UNSIGNED, &responders[1].retries, 4, 1, nullptr,
         "How often a report is tried again"},
        {"syslog_trig_zone_duration", SV_UNSIGNED, &duration, 4, 1, nullptr,
         "Seconds that a zone stays active; 0: 10"},
    };
    codes = sv_create_string_array(SV_SYSLOG, "syslog_pri_code", triggers, 6,
                                   SV_STRING | SV_INDEXED, nullptr, nullptr,
                                   "Which messages an entry is for: their priority (facility * 8 + "
                                   "severity), or \"?\" and a severity");
    levels = sv_create_string_array(SV_SYSLOG, "syslog_trig_priority", levels_count, 10,
                                    SV_STRING | SV_INDEXED, nullptr, nullptr,
                                    "What reports call each severity");
    sv_register(SV_SYSLOG, settings);
}
