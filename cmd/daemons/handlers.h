// What the built-in services do with a connection.
#pragma once

#include "cmd/daemons/daemons.h"

void telnet_server(int socket, const daemon_entry &entry);
// Streams the error and debug log.
void debug_server(int socket, const daemon_entry &entry);
// Streams the names and values of variables as they change.
void notify_server(int socket, const daemon_entry &entry);

// Adds the command REMOTE_DBG, which shows another unit's log.
void remote_debug_init();
