#include "alarms/events/events.h"

// The database isn't open: nothing can be stored, and callers are told so.

std::uint64_t dbase_new_event() {
    return 0;
}

int dbase_update_event(std::uint64_t, const db_event &, bool) {
    return -1;
}

std::uint64_t dbase_add_system_event(std::string_view) {
    return 0;
}

void database_write(std::string_view, int) {}
