// Events: when a contact, a variable or a camera's zone changes to the value that a program waits
// for, a new process begins at a line of its. While that one runs, further changes start no other.
//
// The interpreter's lock guards them (basic/processes/interpreter.h).
#pragma once

#include "basic/processes/statements.h"
#include "basic/values/values.h"

#include <functional>
#include <optional>

enum class bas_event_kind { input, motion, variable };

// Two events of a kind are the same when they watch the same thing.
struct bas_watched {
    bas_event_kind kind = bas_event_kind::input;
    int address = 0, bit = 0; // a device and its input, or a camera and its zone
    bas_element variable;
    bool operator==(const bas_watched &) const = default;
};

struct bas_event_entry {
    bas_watched watched;
    std::function<std::optional<int>()> value; // nothing while it can't be told
    int trigger = 1;                           // -1: all but 0; -2: any change
    int last = -2;                             // so that the first value counts as a change
    bas_line_ref line;
    std::optional<bas_value> hands_over; // to the process
    int owner = -1;                      // the process that it has started
    bas_memory memory;
};

void event_set(bas_event_entry event); // in place of the one that watches the same
void event_remove(const bas_watched &watched);
void events_clear();

// Those of variables, and the others, too, once the outside is looked at.
void events_look(bool looks_outside);
void events_process_ended(int number);

// What follows a statement's line and what it watches: [, value [, what it hands over]].
void event_read_rest(bas_statement_run &run, bas_event_entry &event);

bas_flow bas_event(bas_statement_run &run);
bas_flow bas_varevent(bas_statement_run &run);
