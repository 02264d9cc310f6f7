// Upgrades of what lies on the unit's drives: pages, scripts and tables, in archives
// "*upgrade*.zip".
//
// An archive in the folder "upgrade" of the application drive is a request: the next start installs
// it before anything else, and goes on with that after a power cut. "upgrade.cgi" brings archives
// there from discs and sticks. Programs don't come that way.
#pragma once

#include <string>

// The application for PCs. An upgrade takes the place of all of it; archives put it beside
// recordings.
inline constexpr const char *upgrade_viewer_folder = "/pcappdrive/Apps/Orvel2";

// Installs what the folder holds. How many archives there were that could be.
int upgrade_search(const std::string &folder);

// A page for upgrades on a disc in the writer is taken over. 0, or -1 without one.
int upgrade_cd_page();

// Adds UPGRADE and "upgrade.cgi".
void upgrade_console_init();
