#include "basic/events/events.h"

#include "basic/errors/errors.h"
#include "basic/events/bus.h"
#include "basic/lines/scan.h"
#include "basic/processes/process.h"

#include <algorithm>
#include <vector>

namespace {

std::vector<bas_event_entry> events;

bool is_wanted(const bas_event_entry &event, int value) {
    switch (event.trigger) {
    case -1: return value != 0;
    case -2: return true;
    default: return value == event.trigger;
    }
}

// Line 0 removes the event.
bas_flow set_or_remove(int line, bas_event_entry &event) {
    if (line == 0)
        event_remove(event.watched);
    else
        event_set(std::move(event));
    return bas_flow::next;
}

} // namespace

void event_set(bas_event_entry event) {
    event.memory.set(sizeof event);
    std::erase_if(events,
                  [&](const bas_event_entry &each) { return each.watched == event.watched; });
    events.push_back(std::move(event));
}

void event_remove(const bas_watched &watched) {
    std::erase_if(events, [&](const bas_event_entry &each) { return each.watched == watched; });
}

void events_clear() {
    events.clear();
}

void events_look(bool looks_outside) {
    for (bas_event_entry &each : events) {
        if (!looks_outside && each.watched.kind != bas_event_kind::variable) continue;
        const std::optional<int> value = each.value();
        if (!value || *value == each.last) continue;
        each.last = *value;
        if (each.owner >= 0 || !is_wanted(each, *value)) continue;
        each.owner = proc_start(each.line, each.hands_over ? &*each.hands_over : nullptr).number;
    }
}

void events_process_ended(int number) {
    for (bas_event_entry &each : events)
        if (each.owner == number) each.owner = -1;
}

void event_read_rest(bas_statement_run &run, bas_event_entry &event) {
    if (!bas_comma(run)) return;
    event.trigger = bas_integer_argument(run);
    if (bas_comma(run)) event.hands_over = bas_exp(run.text, run.position);
}

bas_flow bas_event(bas_statement_run &run) {
    const int line = bas_integer_argument(run);
    bas_event_entry event;
    if (line != 0) event.line = line_find_or_fail(line);
    bas_comma_or_fail(run);
    event.watched.address = bas_integer_argument(run);
    bas_comma_or_fail(run);
    event.watched.bit = bas_integer_argument(run);
    event.value = [watched = event.watched] { return bus_input(watched.address, watched.bit); };
    event_read_rest(run, event);
    return set_or_remove(line, event);
}

bas_flow bas_varevent(bas_statement_run &run) {
    const int line = bas_integer_argument(run);
    bas_event_entry event;
    if (line != 0) event.line = line_find_or_fail(line);
    bas_comma_or_fail(run);
    if (!bas_has_more(run)) bas_error("in bas_varevent(): failed to find variable");
    skip_blanks(run.text, run.position);
    const bas_element variable = var_scan_element(run.text, run.position);
    if (variable.variable->type != '%')
        bas_error("in bas_varevent(): assignment must be to INTEGER variable");
    event.watched.kind = bas_event_kind::variable;
    event.watched.variable = variable;
    event.value = [variable] { return std::optional(variable.get().integer); };
    event_read_rest(run, event);
    // A value that is there already counts, unless the event is about changes.
    event.last = event.trigger == -2 ? variable.get().integer : event.trigger - 1;
    return set_or_remove(line, event);
}
