// Inside the daemons: accepted connections, and the tasks that serve them.
#pragma once

#include "cmd/daemons/daemons.h"
#include "sysvars/registry/sysvars.h"

#include <memory>

#include <netinet/in.h>

inline constexpr std::uint32_t usual_connections = 256;
inline sv_word most_connections{usual_connections}; // the setting

// Clients that connect in a loop end tasks faster than their threads go; without a pause the
// machine would run out of threads.
void wait_for_reclaimed_tasks();

// Has the connection served, or closes it where it may not come in.
void serve_connection(const std::shared_ptr<const daemon_entry> &entry, int socket,
                      const sockaddr_in &peer);

// Ends the connections of those whom the firewall no longer permits.
void shut_out_clients();
