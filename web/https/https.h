// HTTPS: the web server behind TLS, on port 443.
//
// The certificate is "etc/server.pem" of the application drive, with its key. Where it is missing,
// the unit makes one for itself; a file that a person put there is never touched.
#pragma once

struct daemon_entry;

// Before the daemon manager, which needs the network. False when HTTPS stays off; the log says why.
bool https_init();
bool https_is_ready();

void https_server(int socket, const daemon_entry &entry);
