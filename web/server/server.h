// The web server: one request a connection, answered by a CGI function (web/http), a form or a file
// of the drives.
//
// `web_server_init` comes before the daemon manager, which gives every connection a task of its
// own.
#pragma once

struct daemon_entry;

// Registers the settings and reads the access realms. 0, or 5 when something is missing.
int web_server_init();

// Serves a connection of port 80.
void www_server(int socket, const daemon_entry &entry);

// The request and its answer, for a connection with or without TLS (net/sockets). True when nothing
// of the request is left.
bool W_SERVER(int socket);
// Before the connection is closed: what is left is read for up to a second, since Linux would cut
// the answer off otherwise.
void web_finish(int socket, bool has_read_all);
