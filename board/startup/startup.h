// How the unit comes up: from the program's entry over Application_Initialize, which brings the
// board, the logger and the stored records into a known state, to the main initialisation, which
// starts every service in one fixed order (sequence.cpp). And the one way in which it goes down.
#pragma once

// The program's entry, once the machine below is there. Returns at once; the unit lives on in
// threads of its own.
void unit_main();

// Returns when every service has been started.
void unit_wait_until_started();

// ---------------------------------------------------------------- going down

enum class unit_end {
    restart,
    halt, // the program ends, as with SIGTERM
};

// For commands, scripts and upgrades, from any thread. Recording stops now, and the caller can
// still answer its user: a second after `delay_seconds` everything is stored and the unit ends.
// A unit that goes down already does so as it was told first; only a call without a delay ends
// an earlier wait. False when nothing came of the call.
// A customer's program waits here before anything stops, as long as the unit has just started.
bool unit_go_down(unit_end end, const char *reason, int delay_seconds = 0);

// For the first ten seconds. A program that restarts the unit at 03:00 compares the minute: without
// a wait it would do so until the unit comes up in safe mode.
bool unit_has_just_started();

// Somebody ends the program: stops recording, and stores what isn't stored yet. Takes ten seconds
// at most.
void unit_shut_down();
