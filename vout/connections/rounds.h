// Inside vout/connections: one attempt to read a connection's source, from asking for it to its
// end.
#pragma once

#include "vout/connections/internal.h"

#include <string>

enum class round_end {
    complete,    // there is nothing more to be had
    refused,     // no answer, or not the one that was hoped for
    no_picture,  // nothing is recorded there
    closed,      // by the source
    lost,        // it went silent, or stopped making sense
    undecodable, // its video can't be followed any more
};

// What the source is asked for: the URL's path with the connection's cameras.
std::string connection_path(const vout_connection &connection);

round_end read_remote(vout_connection &connection);    // another unit, over HTTP
round_end read_recording(vout_connection &connection); // of this unit
