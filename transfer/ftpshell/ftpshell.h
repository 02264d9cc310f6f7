// The console's command FTP: an FTP client that is typed, for one server at a time.
#pragma once

void ftp_shell_init();
