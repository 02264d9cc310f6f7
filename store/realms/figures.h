// Inside store/realms: what the system variables tell about the realms.
#pragma once

// Counts what there is now. Never with the list lock, nor from a variable's callback.
void store_publish_figures();
// Partitions in a row that a realm's drive didn't take.
void store_show_errors(int realm, int count);
