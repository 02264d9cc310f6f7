// Who watches live pictures at this moment, as the setting "client_ip" shows it.
#pragma once

#include "net/sockets/sockets.h"

void live_clients_init();
void live_client_add(const ip_address &peer);
// 1 when it was the last stream of that address, 2 when it has others, 0 when it isn't known.
int live_client_remove(const ip_address &peer);
