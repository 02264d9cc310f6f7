// Inside web/storeinfo: "vparts.cgi".
#pragma once

// Adds it to the web server's table.
void vparts_init();
