// Tells the unit's network its name and its web pages, so that people find the unit without knowing
// its address: "k1775ec88.local" for the serial number K1775EC88 (multicast DNS, RFC 6762 and
// 6763). A network that is the host's hears nothing: the host speaks for itself there.
#pragma once

// 0, or -1 when the thread can't be had.
int mdns_start();

// An interface came, went or has another address.
void mdns_reconfigure();
