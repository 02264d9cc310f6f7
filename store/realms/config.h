// Inside store/realms: which realms there are, and what each domain records, from the files of the
// video configuration.
#pragma once

#include "store/realms/state.h"

// At most `limit` realms; -1 when there are more, or none may be.
int parse_vidcfg(const std::string &path, std::vector<fs_realm> &realms, int limit);
void parse_domain_file();
