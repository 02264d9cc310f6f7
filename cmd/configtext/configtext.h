// What the unit knows of its own board: read-only variables, and the console's CONFIG_TEXT, which
// writes all of it into a text file on the RAM disk.
#pragma once

// Before the stored settings are read, and before the web server starts.
void config_text_init();
