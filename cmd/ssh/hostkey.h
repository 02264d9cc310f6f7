// Inside SSH: the key by which clients know the unit again.
#pragma once

#include "runtime/release/release.h"

#include <memory>

#include <libssh/libssh.h>

using ssh_key_owner = std::unique_ptr<ssh_key_struct, released_by<ssh_key_free>>;

// Null when none can be had. Read again for each connection, so that one that somebody puts there
// counts at once.
ssh_key_owner ssh_host_key();
