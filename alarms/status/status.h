// How the unit fares, for others: status packets over UDP (docs/formats/status-packets.md), and the
// IP watchdog, which has a relay tell when another machine falls silent, or restart it.
#pragma once

// Registers the settings; before the stored ones are read.
void status_settings_init();
// Starts both, as they are set up. After the relays.
void status_start();
