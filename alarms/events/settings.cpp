#include "alarms/events/database.h"
#include "alarms/events/upkeep.h"
#include "alarms/zones/zones.h"
#include "board/eeprom/eeprom.h"
#include "cmd/services/services.h"
#include "runtime/logger/logger.h"
#include "store/services/services.h"
#include "sysvars/forms/forms.h"
#include "web/seclog/seclog.h"

#include <algorithm>

dbase_settings dbase_set;

namespace {

char file_name[32];

constexpr const char *usual_file = "dbase/alarm.dbf";

void clean_now(const sv_change &) {
    if (dbase_set.cleans_now.exchange(0) != 0) upkeep_wake(UPKEEP_CLEAN);
}
void reset_soon(const sv_change &) {
    upkeep_wake(UPKEEP_RESET);
}

std::string chosen_path() {
    const sv_guard hold;
    std::string name = file_name[0] != '\0' ? file_name : usual_file;
    std::ranges::replace(name, '\\', '/');
    return "/" + std::string(eeprom_boot.dbasedrive) + "/" + name;
}

void create_settings() {
    dbase_settings &own = dbase_set;
    const int shown = SV_UNSIGNED | SV_READ_ONLY | SV_NO_STORE;
    const sv_definition table[] = {
        {"dbase_file", SV_STRING, file_name, sizeof file_name, 1, nullptr,
         "File of the event database on its drive, after the next start; empty: dbase/alarm.dbf"},
        {"dbase_max", shown, &own.max, 4, 1, nullptr, "Events that the database has room for"},
        {"dbase_next", shown, &own.next, 4, 1, nullptr, "Number of the latest event"},
        {"dbase_total", shown, &own.total, 4, 1, nullptr, "Events in the database"},
        {"dbase_reset", SV_UNSIGNED | SV_NO_STORE, &own.reset, 4, 1, reset_soon,
         "When the event database was last emptied, in seconds; setting it empties it now"},
        {"dbase_do_cleanup", SV_UNSIGNED | SV_NO_STORE, &own.cleans_now, 4, 1, clean_now,
         "1 removes events without pictures now, and not at three in the morning"},
        {"dbase_no_expire", SV_UNSIGNED, &own.never_expires, 4, 1, nullptr,
         "1 keeps events whose pictures were overwritten"},
        {"dbase_timed_expiry", SV_UNSIGNED, &own.days_kept, 4, 1, nullptr,
         "Days for which events are kept on a unit without recordings, and those that wait for "
         "their archive where cards may take turns beside the database's drive"},
    };
    sv_register(SV_DBASE, table);
    sv_load_specific(0, "dbase_file"); // the others come with the rest
}

constexpr int security_input = 3; // of the zones, from 0

void serve_others() {
    static const sec_log_calls security{
        .add_database_entry =
            [](int camera, const char *entry) { database_write(entry, camera, EVENT_SECURITY); },
        .zone_event = [](bool begins) { zone_set_system_input(security_input, begins); },
    };
    sec_log_set_calls(&security);
    store_calls.post_event = [](const std::string &text, int camera) {
        database_write(text, camera);
    };
    store_calls.events_forget_video = [] { upkeep_wake(UPKEEP_RESET); };
}

} // namespace

void dbase_show(const event_ring &ring) {
    const ring_headers &headers = ring.headers();
    dbase_set.max = ring.size() - first_slot;
    dbase_set.next = static_cast<std::uint32_t>(headers.last_id);
    dbase_set.total = headers.used;
    dbase_set.reset = headers.reset.seconds;
}

void dbase_start() {
    cmd_calls.delete_events = dbase_reset_all;
    create_settings();
    upkeep_start();
    const std::string path = chosen_path();
    log_printf(LOG_DEBUG, "DATABASE2: init_dbase_file, %s\n", path.c_str());
    {
        const auto database = the_database().lock();
        database->use(path);
        if (database->open() == nullptr)
            log_printf(LOG_ERROR, "DATABASE2: the event database can't be opened yet\n");
    }
    dbase_note_start();
    kept_events_start();
    pipe_start();
    database_write(start_event, 0);
    serve_others();
    pages_start();
    commands_start();
}
