// Inside web/vfile: the pages.
#pragma once

#include <string>

// One camera live and large, and a link for each.
std::string first_page();
