// The other unit that this one serves. There is one at a time, which is known by its hardware
// address, and forgotten once it no longer gets or wants anything.
//
// Any thread.
#pragma once

#include "net/interfaces/interfaces.h"

#include <optional>

namespace unitlink {

void create_peer_settings();

// Whether the sender of a command may have what he asks for. Without a peer he becomes it, unless
// another one is set in "ip_stream_locked_mac". Where live pictures or settings need a login, only
// the one that is set passes. `what` is for the log.
bool peer_may(const mac_address &sender, const ip_address &from, const char *what);

// The same for what travels beside the commands: it makes nobody the peer.
bool is_peer(const ip_address &from);
bool is_peer(const mac_address &sender, const ip_address &from);

// Where data goes while there is somebody.
std::optional<ip_address> peer_address();

// Who holds the relays of this unit that he needs. While he is away he holds none: when he comes
// back he says it again.
extern const char relays_of_peer;

// While one exists data goes to the peer, who stays it until then.
class peer_hold {
  public:
    peer_hold();
    ~peer_hold();
    peer_hold(const peer_hold &) = delete;
    peer_hold &operator=(const peer_hold &) = delete;
};

} // namespace unitlink
