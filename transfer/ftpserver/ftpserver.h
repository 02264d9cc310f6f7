// The unit's FTP server, port 21: files of its drives, for the users of the FTP realms and within
// the folders that these may use (docs/formats/accounts.md).
#pragma once

// Before the listeners start.
void ftp_server_init();

// Called with the folder and the name of each file that has arrived whole, or has got this name;
// never for half a one. 0, or -1 when there are four.
using ftp_upload_hook = void (*)(const char *folder, const char *name);
int ftp_upload_hook_add(ftp_upload_hook hook);
