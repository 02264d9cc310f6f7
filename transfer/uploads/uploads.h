// Files that alarms send to an FTP server, one after the other.
#pragma once

void uploads_start();
