// Inside the data capture: what serves a connection.
#pragma once

#include "cmd/daemons/daemons.h"

#include <string>
#include <string_view>

// Packets go to one or two paths and may ask for a picture.
void path_server(int socket, const daemon_entry &entry);
// Messages go to one path, and what another path holds goes back to the client.
void xml_server(int socket, const daemon_entry &entry);
// A script answers the client: what it reads and prints goes over the connection.
void script_server(int socket, const daemon_entry &entry);

// A path's content from now on; a pipe gets it as one message. False when it didn't take that; the
// log says why unless it `knows`.
bool capture_write(const std::string &path, std::string_view data, bool knows);
