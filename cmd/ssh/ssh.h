// The console by SSH, on port 22: who may log in by telnet may do so here, and nobody listens.
//
// The host key is "etc/ssh_host_ed25519_key" of the application drive; where it is missing the unit
// makes one for itself.
#pragma once

struct daemon_entry;

void ssh_server(int socket, const daemon_entry &entry);
