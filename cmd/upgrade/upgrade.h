// Upgrades of what lies on the unit's drives: pages, scripts and tables, in archives
// "*upgrade*.zip".
//
// An archive in the folder "upgrade" of the application drive is a request: the next start installs
// it before anything else, and goes on with that after a power cut. "upgrade.cgi" brings archives
// there from discs and sticks. Programs don't come that way.
#pragma once

#include <string>

// Installs what the folder holds. How many archives there were that could be.
int upgrade_search(const std::string &folder);

// A page for upgrades on a disc in the writer is taken over. 0, or -1 without one.
int upgrade_cd_page();

// Adds UPGRADE and "upgrade.cgi".
void upgrade_console_init();
