// What the sources of the proxies share.
#pragma once

#include "streams/proxies/proxies.h"

#include <cstdint>

namespace proxies {

enum proxy_mode : int {
    MODE_OFF = 0,
    MODE_FIRST = 1,  // the address that the device gave itself
    MODE_SECOND = 2, // the one that somebody gave it
    MODE_EITHER = 3, // that one, if there is one
};
int mode();
// Changes with every change of the database.
std::uint32_t database_version();

// "dbproxy=1" of the picture pages.
void pass_pages_on();

} // namespace proxies
