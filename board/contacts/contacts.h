// The board's alarm terminals: contacts that somebody closes, and relays. In the unit's folder the
// file "contacts" lists the closed ones ("1-3,7"), and the unit lists in "relays" those that are
// on.
//
// For threads. Both count from 0; bit n of a mask is terminal n.
#pragma once

#include "runtime/numbers/numbers.h"

int board_contacts(); // how many there are
int board_relays();

// Looks at the contacts. One thread does so regularly, and the calls below know what it saw.
void contacts_poll();
mask64 contacts_closed();
// Those that have changed since the last call.
mask64 contacts_take_changes();

// 0, or -1 for a relay that there isn't. After power-on all are off.
int board_relay_set(int relay, bool on);
mask64 board_relay_states();
