#include "streams/rtsp/rtsp.h"

#include "cmd/services/services.h"
#include "net/ipv4/ipv4.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "streams/rtsp/sessions.h"
#include "streams/sound/sound.h"
#include "sysvars/core/core.h"
#include "web/users/users.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include <netinet/in.h>
#include <sys/socket.h>

using rtsp::session_ref;

namespace {

constexpr const char *covering_page = "/display_pic.cgi"; // whose logins hold here, too

// ---------------------------------------------------------------- requests

struct request {
    std::string method, url;
    std::vector<std::string> lines;
    int sequence = 0;
    bool is_whole = false; // with a method, an address and a number

    // What follows the name; empty without such a line.
    std::string field(std::string_view name) const {
        for (const std::string &line : lines)
            if (line.size() > name.size() && line[name.size()] == ':' &&
                str_lower_copy(line.substr(0, name.size())) == str_lower_copy(name))
                return std::string(str_trim(line.substr(name.size() + 1)));
        return {};
    }
};

request parse(const std::string &head) {
    request found;
    for (std::size_t at = 0; at < head.size();) {
        const std::size_t end = std::min(head.find("\r\n", at), head.size());
        if (end > at) found.lines.push_back(head.substr(at, end - at));
        at = end + 2;
    }
    const std::string sequence = found.field("CSeq");
    const bool has_number = !sequence.empty() && sequence.size() <= 9 && str_is_digits(sequence);
    if (has_number) found.sequence = std::atoi(sequence.c_str());
    const auto words = str_split(found.lines.empty() ? "" : found.lines[0], ' ');
    found.is_whole = has_number && words.size() == 3 && words[2].starts_with("RTSP/");
    if (!found.is_whole) return found;
    found.method = words[0];
    found.url = words[1];
    return found;
}

// What follows the head; -1 for more than anybody has to say.
int body_length(const request &asked) {
    const std::string length = asked.field("Content-Length");
    if (length.empty()) return 0;
    return length.size() <= 4 && str_is_digits(length) ? std::atoi(length.c_str()) : -1;
}

// 0 when the address names none.
int camera_in(const std::string &url) {
    for (const std::string_view mark : {"/VideoInput/", "/AudioInput/"}) {
        const std::size_t at = url.find(mark);
        if (at == std::string::npos) continue;
        const int camera = std::atoi(url.substr(at + mark.size(), 4).c_str());
        return camera >= 1 && camera <= sys_camera_count() ? camera : -1;
    }
    return 0;
}

// Not its pictures.
bool is_sound(const std::string &url) {
    return url.find("trackID=2") != url.npos || url.find("/AudioInput/") != url.npos;
}

// Players may offer several ways, the best first. Empty when none is by UDP.
std::string transport_in(const std::string &offered) {
    for (const std::string &each : str_split(offered, ','))
        if (each.find("RTP/AVP") != std::string::npos &&
            each.find("RTP/AVP/TCP") == std::string::npos)
            return each;
    return {};
}

// "client_port=5000-5001"
int port_in(const std::string &transport, const char *name) {
    const std::size_t at = transport.find(name);
    if (at == std::string::npos) return 0;
    const int port = std::atoi(transport.c_str() + at + std::string_view(name).size());
    return port >= 1 && port < 65535 ? port : 0;
}

// ---------------------------------------------------------------- a connection

class connection {
  public:
    explicit connection(int socket) : socket_(socket) {
        sock_getpeername(socket, &peer_);
        sockaddr_in here{};
        socklen_t size = sizeof here;
        getsockname(socket, reinterpret_cast<sockaddr *>(&here), &size);
        unit_ = sock_address(here);
    }

    void serve() {
        constexpr std::size_t longest = 32768;
        std::string received;
        for (;;) {
            const std::size_t end = received.find("\r\n\r\n");
            if (end != std::string::npos) {
                const request asked = parse(received.substr(0, end + 2));
                const int body = body_length(asked);
                if (body < 0) return;
                received.erase(0, end + 4);
                if (!skip(received, static_cast<std::size_t>(body))) return;
                const std::string answer = answer_to(asked);
                const sock_block block(answer);
                if (sock_write(socket_, {&block, 1}, patience_ms) != 0) return;
                continue;
            }
            if (received.size() >= longest) return;
            if (!read_more(received)) return;
        }
    }

  private:
    static constexpr int patience_ms = 120'000;

    bool read_more(std::string &received) const {
        std::array<char, 4096> part;
        const int count = sock_read(socket_, part.data(), part.size(), patience_ms);
        if (count > 0) received.append(part.data(), static_cast<std::size_t>(count));
        return count > 0;
    }
    bool skip(std::string &received, std::size_t length) const {
        while (received.size() < length)
            if (!read_more(received)) return false;
        received.erase(0, length);
        return true;
    }

    static std::string now() {
        return time_text(timer_wall_seconds(), "%a, %d %b %Y %H:%M:%S GMT");
    }
    static std::string reply(const request &from, const char *status,
                             const std::string &fields = {}) {
        return str_printf("RTSP/1.0 %s\r\nCSeq: %d\r\nDate: %s\r\n%s\r\n", status, from.sequence,
                          now().c_str(), fields.c_str());
    }
    static std::string not_found(const request &from) {
        return reply(from, "404 Stream Not Found");
    }

    std::string answer_to(const request &asked) {
        if (!asked.is_whole) return not_found(asked);
        const struct {
            const char *name;
            std::string (connection::*answer)(const request &);
            bool needs_login;
        } methods[] = {
            {"OPTIONS", &connection::options, false},   {"DESCRIBE", &connection::describe, true},
            {"SETUP", &connection::setup, true},        {"PLAY", &connection::play, true},
            {"PAUSE", &connection::pause, true},        {"TEARDOWN", &connection::teardown, true},
            {"GET_PARAMETER", &connection::stay, true},
        };
        const auto found = std::ranges::find_if(
            methods, [&asked](const auto &each) { return asked.method == each.name; });
        if (found == std::end(methods)) {
            log_printf(LOG_DEBUG, "MULTICAST: Unhandled command\n");
            return not_found(asked);
        }
        if (found->needs_login)
            if (const std::string refusal = log_in(asked); !refusal.empty()) return refusal;
        return (this->*found->answer)(asked);
    }

    // Empty once he may watch live pictures.
    std::string log_in(const request &asked) {
        const std::string authorization = asked.field("Authorization");
        const std::size_t blank = std::min(authorization.find(' '), authorization.size());
        const std::string credentials(str_trim(authorization.substr(blank)));
        realm_match match = realm_find(peer_, covering_page, nullptr);
        if (match.result == access_result::credentials_needed && !credentials.empty())
            match = match.auth == static_cast<int>(auth_type::digest)
                        ? check_auth(peer_, match.realm.c_str(), credentials.c_str(), nullptr,
                                     asked.method.c_str())
                        : realm_find(peer_, covering_page, credentials.c_str());
        if (match.result == access_result::allowed) {
            visit_.emplace(match.realm, match.user);
            return {};
        }
        if (match.result == access_result::forbidden) return reply(asked, "403 Forbidden");
        const bool is_digest = match.auth == static_cast<int>(auth_type::digest);
        const std::string page = is_digest ? http_digest_challenge(peer_, match.realm.c_str(),
                                                                   covering_page, match.is_stale)
                                           : http_basic_challenge(match.realm.c_str());
        const std::size_t begin = page.find("WWW-Authenticate:");
        return reply(asked, "401 Unauthorized",
                     page.substr(begin, page.find("\r\n", begin) + 2 - begin));
    }

    bool may_watch(int camera) const {
        return camera >= 1 && visit_ &&
               mask64_test_bit(visit_->cameras(camera_kind::live) & sys_nonlive_cam_mask(),
                               static_cast<unsigned>(camera - 1));
    }

    // What the address names, for him.
    bool is_there(const std::string &url, int camera) const {
        return may_watch(camera) &&
               (is_sound(url) ? sound_comes_with(camera) : rtp_codec_of(camera) != rtp_codec::none);
    }

    std::string options(const request &asked) {
        if (const std::string id = asked.field("Session"); !id.empty()) rtsp::find(id, peer_);
        return reply(asked, "200 OK",
                     "Public: OPTIONS, DESCRIBE, SETUP, TEARDOWN, PLAY, PAUSE\r\n");
    }

    std::string stay(const request &asked) {
        return rtsp::find(asked.field("Session"), peer_) != nullptr
                   ? reply(asked, "200 OK")
                   : reply(asked, "454 Session Not Found");
    }

    std::string describe(const request &asked) {
        const int named = camera_in(asked.url);
        const int camera = named == 0 ? 1 : named;
        if (!is_there(asked.url, camera)) return not_found(asked);
        const std::string text = is_sound(asked.url) ? rtp_describe_listener(camera, unit_)
                                 : named == 0        ? rtp_describe_group(camera, unit_)
                                                     : rtp_describe_viewer(camera, unit_);
        return reply(asked, "200 OK",
                     str_printf("Content-length: %zu\r\nContent-Type: application/sdp\r\n",
                                text.size())) +
               text;
    }

    std::string setup(const request &asked) {
        const std::string transport = transport_in(asked.field("Transport"));
        const int named = camera_in(asked.url);
        const int camera = named == 0 ? 1 : named;
        if (!is_there(asked.url, camera)) return not_found(asked);
        int port = port_in(transport, "client_port=");
        if (port == 0) port = port_in(transport, "port=");
        if (transport.find("multicast") != std::string::npos) return set_up_group(asked, camera);
        if (port == 0) return reply(asked, "461 Unsupported Transport");

        const std::string id = asked.field("Session");
        const session_ref former = id.empty() ? nullptr : rtsp::find(id, peer_);
        if (is_sound(asked.url)) return set_up_sound(asked, camera, port, former);
        const auto made = std::make_shared<rtsp::session>(camera, peer_, port, unit_, *visit_);
        if (made->ports.first == 0 || !rtsp::add(made, former))
            return reply(asked, "503 Service Unavailable");
        return accept(asked, port, made->ports, made->id);
    }

    // Beside the pictures, if he has asked for those, or without any.
    std::string set_up_sound(const request &asked, int camera, int port, session_ref session) {
        const auto ears = std::make_shared<const rtp_ears>(port, unit_);
        if (session == nullptr || session->camera != camera) {
            const auto made = std::make_shared<rtsp::session>(camera, peer_, 0, unit_, *visit_);
            if (!rtsp::add(made, session)) return reply(asked, "503 Service Unavailable");
            session = made;
        }
        if (ears->ports.first == 0) return reply(asked, "503 Service Unavailable");
        rtsp::set_ears(session, ears);
        return accept(asked, port, ears->ports, session->id);
    }

    std::string accept(const request &asked, int port, const rtp_ports &own,
                       std::uint32_t session) const {
        return reply(
            asked, "200 OK",
            str_printf("Transport: RTP/AVP;unicast;destination=%s;source=%s;client_port=%d-%d;"
                       "server_port=%d-%d\r\nSession: %08X\r\n",
                       ip_text(peer_).c_str(), ip_text(unit_).c_str(), port, port + 1, own.first,
                       own.first + 1, session));
    }

    std::string set_up_group(const request &asked, int camera) {
        const rtp_group group = rtp_group_of(camera);
        const int port = group.port + (is_sound(asked.url) ? 2 : 0);
        std::string id = asked.field("Session");
        if (id.empty()) id = str_printf("%08X", random32());
        return reply(asked, "200 OK",
                     str_printf("Transport: RTP/AVP;multicast;destination=%s;client_port=%d;"
                                "server_port=%d;port=%d\r\nSession: %s\r\n",
                                ip_text(group.address).c_str(), port, port, port, id.c_str()));
    }

    std::string play(const request &asked) {
        const std::string id = asked.field("Session");
        const session_ref session = rtsp::find(id, peer_);
        if (session == nullptr && camera_in(asked.url) != 0) // groups need nobody who sends
            return reply(asked, "454 Session Not Found");
        if (session != nullptr && !rtsp::play(session))
            return reply(asked, "503 Service Unavailable");
        const std::string range = asked.field("Range");
        return reply(asked, "200 OK",
                     (range.empty() ? "" : "Range: " + range + "\r\n") + "Session: " + id + "\r\n");
    }

    std::string pause(const request &asked) {
        const session_ref session = rtsp::find(asked.field("Session"), peer_);
        if (session == nullptr) return reply(asked, "454 Session Not Found");
        rtsp::pause(session);
        return reply(asked, "200 OK", "Session: " + asked.field("Session") + "\r\n");
    }

    std::string teardown(const request &asked) {
        if (const session_ref session = rtsp::find(asked.field("Session"), peer_);
            session != nullptr)
            rtsp::end(session);
        return reply(asked, "200 OK");
    }

    const int socket_;
    ip_address peer_{}, unit_{};
    std::optional<realm_visit> visit_;
};

void serve(int socket, const daemon_entry &) {
    connection(socket).serve();
    log_printf(LOG_DEBUG, "MULTICAST: rtsp_server ending\n");
}

} // namespace

void rtsp_server_init() {
    cmd_calls.rtsp_server = serve;
}
