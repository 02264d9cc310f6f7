// Brings the unit's network up as its settings say, and shows in variables what the network gave
// it.
#pragma once

#include <string>

// Once, while the unit starts. It doesn't wait for any answer from the network.
void zrnet_start();

// The unit's addresses as lines of a page.
std::string zrnet_address_report();
