// Files that are written to for months, like a program's log: drives note a file's length when it
// is closed, and a power cut would leave it as it was opened. That of a kept one is noted within
// seconds.
//
// Any thread.
#pragma once

void fs_keep(int fd);       // an open one's
void fs_keep_ended(int fd); // before it is closed
