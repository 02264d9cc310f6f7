// What the files of this module share.
#pragma once

#include "vout/port/port.h"

#include <vector>

void vo_port_stop(vo_device &device);

// The lines of a field that is shown, one after the other; empty when there is none.
std::vector<std::byte> vo_copy_field(int field);

// The console's "VODUMP".
void vo_add_commands();
