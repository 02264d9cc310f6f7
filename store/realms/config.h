// Inside store/realms: which realms there are, and what each domain records, from the files of the
// video configuration.
#pragma once

#include "store/realms/state.h"

// Those beyond fs_most_realms are left out. `is_known`: the file could be read, or there is none.
std::vector<fs_realm> parse_vidcfg(const std::string &path, bool *is_known);
void parse_domain_file();
// A blank application drive gets what was read or stored, since the start.
void keep_config_on_new_drives();
