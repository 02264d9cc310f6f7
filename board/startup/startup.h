// How the unit comes up: from the program's entry over Application_Initialize, which brings the
// board, the logger and the stored records into a known state, to the main initialisation, which
// starts every service in one fixed order (sequence.cpp).
#pragma once

// The program's entry, once the machine below is there. Returns at once; the unit lives on in
// threads of its own.
void unit_main();

// Returns when every service has been started.
void unit_wait_until_started();

// Somebody ends the program: stops recording, and stores what isn't stored yet. Takes ten seconds
// at most.
void unit_shut_down();
