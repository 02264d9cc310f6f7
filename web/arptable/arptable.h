// "arp_table.cgi": the machines on the unit's network, with their hardware addresses.
#pragma once

// Adds it to the web server.
void arp_table_cgi_add();
