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

// For a connection that speaks TLS (net/sockets): the request and its answer, then the orderly end
// of the connection. The caller closes it.
void W_SERVER(int socket);
void web_finish(int socket);
