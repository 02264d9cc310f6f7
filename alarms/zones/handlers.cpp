// Services that see things themselves, and what is set up for the zones that they raise.
#include "alarms/zones/internal.h"

#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <cstdio>

namespace zones {

namespace {

constexpr const char *names[handlers] = {
    "Brosk",  "Analytics", "Keyword", "Syslog", "AlmRecv", "ANPR",   "CamMask", "Brosk-Fault",
    "unused", "unused",    "unused",  "unused", "unused",  "unused", "unused",  "unused"};
constexpr int first_unused = 8;

using handler_words = std::array<sv_word, handlers>;
handler_words modes{}, seconds_before{}, durations{}, relay_delays{}, relay_durations{}, sounds{},
    relays{}, second_relays{}, relay_indexes{}, fixed{};
char **titles = nullptr;
char **scripts = nullptr;
char **relay_names = nullptr;
char **second_relay_names = nullptr;
char smoke_level[32] = "RED", fire_level[32] = "MAGENTA", warning_level[32] = "ORANGE",
     fault_level[32] = "YELLOW";

void print_handler(std::FILE *out, std::size_t handler) {
    std::fprintf(out, "%s\r\n", names[handler]);
    std::fprintf(out, "\tCapability mask       0x%08X\r\n", modes[handler].load());
    std::fprintf(out, "\tPre-alarm time        %u seconds\r\n", seconds_before[handler].load());
    std::fprintf(out, "\tAlarm duration        %u seconds\r\n", durations[handler].load());
    if ((modes[handler] & ZONE_RELAYS) != 0)
        std::fprintf(out, "\tRelay delay           %u ms\r\n\tRelay duration        %u ms\r\n",
                     relay_delays[handler].load(), relay_durations[handler].load());
    else
        std::fprintf(out, "\tRelay control not enabled\r\n");
    if ((modes[handler] & ZONE_SOUND) != 0)
        std::fprintf(out, "\tAudio message         message%02u.wav\r\n", sounds[handler].load());
    else
        std::fprintf(out, "\tAudio message not enabled\r\n");
}

int zones_command(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    char name[33] = "";
    if (std::sscanf(session->line, "%*s %32s", name) == 1) {
        if (const int found = find_handler(name); found >= 0)
            print_handler(out, static_cast<std::size_t>(found));
        else
            std::fprintf(out, "No handler named <%s>\r\n", name);
        return 0;
    }
    for (std::size_t i = 0; i < first_unused; ++i)
        std::fprintf(out, "%-15s 0x%08X\r\n", names[i], modes[i].load());
    return 0;
}

} // namespace

void create_handler_settings() {
    std::ranges::fill(modes, std::uint32_t{ZONE_EVENT});
    std::ranges::fill(seconds_before, 2U);
    std::ranges::fill(durations, 10U);
    constexpr int list = SV_UNSIGNED | SV_INDEXED;
    const sv_definition table[] = {
        {"gen_alarm_mode", list, modes.data(), 4, handlers, nullptr,
         "What zones of each handler do, as alarm_mode, but they can't set the system. Handlers: 1 "
         "Brosk, 2 Analytics, 3 Keyword, 4 Syslog, 5 AlmRecv, 6 ANPR, 7 CamMask, 8 Brosk-Fault"},
        {"gen_alarm_pre_alarm", list, seconds_before.data(), 4, handlers, nullptr,
         "Seconds from before each of their alarms that belong to it"},
        {"gen_alarm_duration", list, durations.data(), 4, handlers, nullptr,
         "Seconds after which their zones end, unless they say otherwise; 0: when they say so"},
        {"gen_alarm_relay_delay", list, relay_delays.data(), 4, handlers, nullptr,
         "Milliseconds until their relay is switched on"},
        {"gen_alarm_relay_duration", list, relay_durations.data(), 4, handlers, nullptr,
         "Milliseconds until it is switched off; 0: as long as the zone is active"},
        {"gen_alarm_audio_message", list, sounds.data(), 4, handlers, nullptr,
         "Number of the message that they play"},
        {"gen_alarm_relay_contact", list, relays.data(), 4, handlers, nullptr,
         "Their relay, from 1; 0: none"},
        {"gen_alarm_relay2_contact", list, second_relays.data(), 4, handlers, nullptr,
         "Their second relay"},
        {"gen_alarm_indexed_relay", list, relay_indexes.data(), 4, handlers, nullptr,
         "Kept for pages; nothing depends on it"},
        {"gen_alarm_fixed", list, fixed.data(), 4, handlers, nullptr,
         "Kept for pages; nothing depends on it"},
        {"smoke_zone_level", SV_STRING, smoke_level, sizeof smoke_level, 1, nullptr,
         "Colour of smoke alarms in reports"},
        {"fire_zone_level", SV_STRING, fire_level, sizeof fire_level, 1, nullptr,
         "Colour of fire alarms"},
        {"warn_zone_level", SV_STRING, warning_level, sizeof warning_level, 1, nullptr,
         "Colour of warnings"},
        {"fault_zone_level", SV_STRING, fault_level, sizeof fault_level, 1, nullptr,
         "Colour of faults"},
    };
    sv_register(SV_ZONES, table);
    const auto texts = [](const char *name, const char *help) {
        return sv_create_string_array(SV_ZONES, name, handlers, 32, SV_STRING | SV_INDEXED, nullptr,
                                      nullptr, help);
    };
    titles = texts("gen_alarm_title", "What their alarms are called");
    scripts = texts("gen_alarm_script", "Script in qnc/zones that they run");
    relay_names = texts("gen_alarm_relay_name", "Device of their relay; empty: the unit");
    second_relay_names = texts("gen_alarm_relay2_name", "Device of their second relay");
}

int find_handler(std::string_view name) {
    for (int i = 0; i < first_unused; ++i)
        if (stricmp(name, names[i]) == 0) return i;
    log_printf(LOG_DEBUG, "ZONE_GEN: failed to find Zone-Handler named %.*s\n",
               static_cast<int>(std::min<std::size_t>(name.size(), 32)), name.data());
    return -1;
}

activation_ptr make_handler_zone(std::string_view name) {
    const int handler = find_handler(name);
    if (handler < 0) return nullptr;
    const auto at = static_cast<std::size_t>(handler);
    auto zone = std::make_shared<activation>();
    zone->zone = handler_zones + handler;
    zone->handler = names[at];
    // Whether the system is set follows from contacts, which say when it no longer is.
    zone->mode = modes[at] & ~std::uint32_t{ZONE_SETS_SYSTEM | ZONE_OVERRIDES_SYSTEM};
    zone->level = "Yellow";
    zone->before = seconds_before[at];
    zone->duration = durations[at];
    zone->protection = 86400;
    zone->relay_delay = relay_delays[at];
    zone->relay_duration = relay_durations[at];
    zone->sound = static_cast<int>(sounds[at]);
    const sv_guard held;
    zone->title = titles[at][0] != '\0' ? titles[at] : names[at];
    zone->script = scripts[at];
    zone->relays = {{{relay_names[at], static_cast<int>(relays[at])},
                     {second_relay_names[at], static_cast<int>(second_relays[at])}}};
    return zone;
}

std::uint32_t handler_seconds_before() {
    std::uint32_t seconds = 0;
    for (std::size_t i = 0; i < handlers; ++i)
        if ((modes[i] & records_event) != 0) seconds = std::max(seconds, seconds_before[i].load());
    return seconds;
}

void add_commands() {
    tn_cmd_add("ZONES", zones_command, "List the metadata zone handlers\r\n");
}

} // namespace zones

using namespace zones;

int zone_gen_trigger_direct(const zone_request &request, std::string_view text,
                            std::string_view handler) {
    const activation_ptr zone = make_handler_zone(handler);
    if (zone == nullptr) return -1;
    zone->message_id = static_cast<std::uint32_t>(request.message_id);
    if (!request.active) {
        end(zone->zone, zone->message_id);
        return 0;
    }
    constexpr std::size_t most_text = 1023;
    zone->counts_each = request.counts_each;
    zone->is_titled = !request.title.empty();
    if (zone->is_titled) zone->title = utf8_cut(request.title, 31);
    if (!request.level.empty()) zone->level = utf8_cut(request.level, 31);
    if (request.duration != 0) zone->duration = request.duration;
    if (request.relay > 0) zone->relays[0].number = request.relay;
    if (!request.relay_name.empty()) zone->relays[0].device = request.relay_name;
    zone->camera = request.primary_camera;
    zone->cameras = request.cameras;
    zone->response_ip = request.response_ip;
    zone->text = utf8_cut(text, most_text);
    if (raise(zone)) return 0;
    log_printf(LOG_ERROR, "ZONE_GEN: failed to create zone data structure\n");
    return -1;
}
