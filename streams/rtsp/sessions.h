// Players that receive a camera: from their SETUP until they leave, lose their rights or fall
// silent.
#pragma once

#include "streams/rtp/rtp.h"
#include "web/realms/realms.h"

#include <atomic>
#include <memory>
#include <string>

namespace rtsp {

class session : public rtp_viewer {
  public:
    session(int number, const ip_address &from, int his_port, const ip_address &here,
            const realm_visit &his_visit)
        : rtp_viewer(number, from, his_port, here), codec(rtp_codec_of(number)), visit(his_visit) {}

    bool goes_on() override;
    void is_alive() override;
    bool is_silent() const override;

    std::uint32_t id = 0;  // nobody can guess it
    const rtp_codec codec; // as he was told
    const realm_visit visit;
    std::atomic<std::uint32_t> last_sign{0};
    std::atomic<bool> is_playing{false};
    std::atomic<bool> is_over{false};
    rtp_ears_ref ears; // of the table: null for pictures only
};
using session_ref = std::shared_ptr<session>;

// False when there is no room. It takes the place and the identifier of `former`, if given, and for
// the same camera its ears.
bool add(const session_ref &session, const session_ref &former);
// The camera's sound, too, from the next PLAY on.
void set_ears(const session_ref &session, rtp_ears_ref ears);
// By the identifier in a request, which counts as a sign of life. Null for a stranger's.
session_ref find(const std::string &id, const ip_address &from);

// False when nobody can send.
bool play(const session_ref &session);
void pause(const session_ref &session);
void end(const session_ref &session);

} // namespace rtsp
