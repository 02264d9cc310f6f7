// The unit's FTP server, port 21: files of its drives, for the users of the FTP realms and within
// the folders that these may use (docs/formats/accounts.md).
#pragma once

struct daemon_entry;

// Serves one connection until it is over.
void ftp_server(int socket, const daemon_entry &entry);

// Called with the folder and the name of each file that has arrived whole; never for half a one. 0,
// or -1 when there are four.
using ftp_upload_hook = void (*)(const char *folder, const char *name);
int ftp_upload_hook_add(ftp_upload_hook hook);
