// Players that receive a camera: from their SETUP until they leave, lose their rights or fall
// silent.
#pragma once

#include "streams/rtp/rtp.h"
#include "web/realms/realms.h"

#include <memory>
#include <string>

namespace rtsp {

struct session {
    session(int number, const ip_address &from, int his_port, const realm_visit &his_visit)
        : camera(number), viewer(from), port(his_port), visit(his_visit) {}

    std::uint32_t id = 0; // nobody can guess it
    const int camera;
    const ip_address viewer;
    const int port;
    const realm_visit visit;
    const rtp_ports ports;

    std::atomic<std::uint32_t> last_sign{0};
    std::atomic<bool> is_playing{false}; // a task sends, or is about to notice the pause
    std::atomic<bool> is_paused{false};
    std::atomic<bool> is_over{false};
};
using session_ref = std::shared_ptr<session>;

// False when there is no room. It takes the place and the identifier of `former`, if given.
bool add(const session_ref &session, const session_ref &former);
// By the identifier in a request, which counts as a sign of life. Null for a stranger's.
session_ref find(const std::string &id, const ip_address &from);

// False when nobody can send.
bool play(const session_ref &session);
void pause(const session_ref &session);
void end(const session_ref &session);

} // namespace rtsp
