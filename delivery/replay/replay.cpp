#include "delivery/replay/replay.h"

#include "board/systemstate/systemstate.h"
#include "delivery/replay/push.h"
#include "delivery/replay/request.h"
#include "delivery/replay/run.h"
#include "delivery/replay/sessions.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/record/record.h"
#include "sysvars/core/core.h"

#include <bit>
#include <cstdio>
#include <utility>

#include <sys/socket.h>

replay_services replay_calls;

namespace {

// Who has logged in may come from anywhere. Others are known by their address, which no name
// equals.
std::string viewer_of(const http_request &request) {
    if (request.user != http_no_user) return request.user;
    std::string address(1, '\0');
    return address.append(request.peer.begin(), request.peer.end());
}

http_status play(const replay_request &wanted, const http_request &request) {
    replay_session session(wanted.id, viewer_of(request));
    if (!session) return HTTP_UNAVAILABLE;
    if (wanted.forgets_place) session.forget();
    replay_run run(wanted, session.place(wanted.cameras));
    replay_picture picture;
    constexpr std::int64_t patience_ms = 10'000;
    const std::int64_t begin = kernel::now_ms();
    const bool has_picture = run.next(picture, [&] {
        return !session.is_superseded() && kernel::now_ms() < begin + patience_ms &&
               OS_SOCK_IS_CONNECTED(request.socket) != 0;
    });
    if (!has_picture) return http_send_not_found(request.socket, "Nothing is recorded there.");

    std::unique_ptr<replay_sound> sound;
    if (wanted.wants_audio()) {
        if (replay_calls.audio != nullptr)
            sound = replay_calls.audio({.channel = wanted.audio_channel,
                                        .channels = wanted.audio_channels,
                                        .cameras = wanted.cameras,
                                        .is_inline = wanted.audio_inline,
                                        .peer = request.peer,
                                        .visit = {request.realm, request.user}});
        if (sound == nullptr) return HTTP_UNAVAILABLE;
    }
    replay_push push(wanted, request, session, std::move(sound));
    if (!push.begin(picture)) return HTTP_OK; // the viewer has gone
    while (push.add(std::move(picture)) && run.next(picture, [&] { return push.is_running(); })) {
    }
    push.finish();
    return HTTP_OK;
}

http_status serve(const http_request &request) {
    replay_request wanted = replay_parse(request);
    if (request.number("dbproxy") != 0) {
        if (wanted.cameras == 0) {
            log_printf(LOG_DEBUG, "REP_SERV: No camera selected for proxy mode, probably "
                                  "unauthenticated\n");
            return HTTP_UNAUTHORIZED;
        }
        if (replay_calls.passed_on == nullptr) return HTTP_UNAVAILABLE;
        replay_calls.passed_on(request, std::countr_zero(wanted.cameras) + 1);
        return HTTP_OK;
    }
    if (request.value("slaveip") != "0.0.0.0") {
        if (replay_calls.monitor == nullptr) return HTTP_UNAVAILABLE;
        replay_calls.monitor(request);
        return HTTP_OK;
    }
    if (request.number("query_only") != 0) {
        http_respond(request.socket, http_text_type("text/html"), replay_describe(request));
        return HTTP_OK;
    }
    // Archives and the analysis of recordings come with their services.
    if (stricmp(request.value("data_src"), "hdd") != 0 ||
        stricmp(request.value("format"), "forensics") == 0)
        return HTTP_UNAVAILABLE;
    if (wanted.id == 0 || wanted.cameras == 0)
        return http_send_not_found(request.socket,
                                   "A replay needs a number of its own and a camera that you "
                                   "may see: replay_pic.cgi?id=1&cam=1");
    if (!replay_choose_cipher(wanted, request))
        return http_send_not_found(request.socket, "This unit has no such cipher (crypto).");
    return play(wanted, request);
}

void replay_pic(const http_request &request) {
    // What waits to be sent when the viewer closes has been replayed, and he hasn't seen it.
    const int buffer = 0xFC00;
    setsockopt(request.socket, SOL_SOCKET, SO_SNDBUF, &buffer, sizeof buffer);
    http_status status = HTTP_UNAVAILABLE;
    if (safe_mode == SAFE_MODE_NONE && system_up_state() >= SYSTEM_UP) {
        log_printf(LOG_DEBUG, "REP_SERV: new connection, recording - %sABLED\n",
                   record_enabled_mask() != 0 ? "EN" : "DIS");
        status = serve(request);
    }
    if (status != HTTP_OK) http_send_response_code(request.socket, status);
}

int set_debug(tn_session *session) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    int on = 0;
    if (std::sscanf(session->line, "%*s %d", &on) < 1) {
        std::fprintf(out, "No parameter specified (1:Debug On, 0:Debug Off)\r\n"
                          "Usage: REPLAYDEBUG <1 | 0>\r\n");
        return 0;
    }
    std::fprintf(out, "%s replay server debug messages\r\n", on != 0 ? "Enabling" : "Disabling");
    replay_debug = on != 0;
    return 0;
}

} // namespace

void rep_serv_init() {
    cgi_add("replay_pic.cgi", camera_kind::replay, replay_pic, replay_arguments());
    tn_cmd_add("REPLAYDEBUG", set_debug, "Replay server debug messages on (1), off (0)\r\n");
}
