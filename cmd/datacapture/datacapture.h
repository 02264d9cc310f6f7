// Services for equipment that delivers its data over TCP: readers at gates, scales, tills. Each is
// a section of "etc/daemons.ini", which says how packets look and where they go: to a file or a
// pipe, and into the text of a picture; or which script answers.
#pragma once

#include "cmd/daemons/daemons.h"

// Gives the section the handler of its connections. Without one, when it can't work as it is, the
// log says why.
void data_capture_prepare(daemon_entry &entry);
