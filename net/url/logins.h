// Inside net/url: the logins for servers that ask for one (docs/formats/urlprofiles.md).
#pragma once

#include "net/url/connection.h"

namespace url {

void load_logins();

// `address` as a caller writes it: with its port first, then without.
std::optional<login> find_login(std::string_view address);

} // namespace url
