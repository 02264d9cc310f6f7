/*
 * Answers the CGI requests for live pictures. `display_pic` turns requests away until the unit is
 * up, parses the rest, and either describes the request as text or gives it to `serve`. That one
 * hands it to another service, or checks the cameras, gathers the companions, settles the cipher
 * and runs `live_push`. A status other than HTTP_OK goes back to `display_pic`, which sends it as
 * the response.
 */
#include "delivery/live/live.h"

#include "board/systemstate/systemstate.h"
#include "delivery/live/clients.h"
#include "delivery/live/failures.h"
#include "delivery/live/request.h"
#include "delivery/live/viewer.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include <sys/socket.h>

// Its entries start as null, except `watched`, whose default does nothing and can be called
// without a check.
live_services live_calls;

namespace {

unsigned high(mask64 set) {
    return static_cast<unsigned>(set >> 32);
}
unsigned low(mask64 set) {
    return static_cast<unsigned>(set);
}

// Narrows the request to enabled cameras and moves `camera` to the first one left. With 6 asked
// (cameras 2 and 3) and 5 enabled (1 and 3), 4 remains and `camera` becomes 3. Camera 0 means the
// failure picture and needs no enabled camera.
bool has_camera(live_request &wanted) {
    if (wanted.camera == 0) {
        log_printf(LOG_DEBUG, "DISP_PIC: requested camera fail image\n");
        return true;
    }
    const mask64 enabled = sys_nonlive_cam_mask();
    // Keeps the set as it was asked, for the log line below.
    const mask64 asked = std::exchange(wanted.cameras, wanted.cameras & enabled);
    if (wanted.cameras != 0) {
        wanted.camera = std::countr_zero(wanted.cameras) + 1;
        return true;
    }
    log_printf(LOG_DEBUG, "DISP_PIC: illegal camera (req 0x%08X%08X, ena 0x%08X%08X)\n",
               high(asked), low(asked), high(enabled), low(enabled));
    return false;
}

// An enciphered stream consists of blocks, which tell the cipher.
void choose_cipher(live_request &wanted) {
    // Without a cipher the request stays as parsed. With one, MP4 and ASF both become MP4 and the
    // other formats JPEG, and the mode is binary whatever the viewer chose.
    wanted.cipher = cipher_for_sending();
    if (wanted.cipher == nullptr) return;
    const bool is_video =
        wanted.format == picture_format::mp4 || wanted.format == picture_format::asf;
    wanted.format = is_video ? picture_format::mp4 : picture_format::jpeg;
    wanted.mode = tx_mode::binary;
}

// False when a service is missing.
bool add_companions(const live_request &wanted, const http_request &request,
                    std::vector<std::unique_ptr<live_companion>> &companions) {
    // A missing audio service leaves a null pointer in the list, which the check at the end turns
    // into a refusal. Missing analytics adds nothing, so the pictures still go out.
    if (wanted.audio_channels != 0 && !wanted.is_single_answer())
        companions.push_back(live_calls.audio != nullptr
                                 ? live_calls.audio({.channels = wanted.audio_channels,
                                                     .is_inline = wanted.audio_inline,
                                                     .peer = request.peer,
                                                     .visit = {request.realm, request.user}})
                                 : nullptr);
    if (wanted.analytics && live_calls.analytics != nullptr && !wanted.is_single_answer())
        companions.push_back(live_calls.analytics());
    return std::ranges::none_of(companions, [](const auto &each) { return each == nullptr; });
}

http_status serve(live_request &wanted, const http_request &request) {
    // Handled before the camera check, because the camera belongs to another unit and the mask of
    // enabled cameras here says nothing about it.
    if (request.number("dbproxy") != 0) {
        if (wanted.camera == 0) {
            log_printf(LOG_DEBUG, "DISP_PIC: No camera selected for proxy mode, probably "
                                  "unauthenticated\n");
            return HTTP_UNAUTHORIZED;
        }
        if (live_calls.passed_on == nullptr) return HTTP_UNAVAILABLE;
        live_calls.passed_on(request, wanted.camera);
        return HTTP_OK;
    }
    if (request.value("slaveip") != "0.0.0.0") {
        if (live_calls.monitor == nullptr) return HTTP_UNAVAILABLE;
        live_calls.monitor(request);
        return HTTP_OK;
    }
    // A name stands for a profile that somebody has made, and nobody has.
    if (!str_is_digits(request.value("dindex")))
        return http_send_not_found(request.socket, "This unit has no such profile (dindex).");
    if (!has_camera(wanted))
        return http_send_not_found(
            request.socket, "This unit has no such camera (cam, seq), or it is switched off.");
    std::vector<std::unique_ptr<live_companion>> companions;
    if (!add_companions(wanted, request, companions)) return HTTP_UNAVAILABLE;
    choose_cipher(wanted);
    live_push(wanted, request, companions);
    return HTTP_OK;
}

void display_pic(const http_request &request) {
    // What waits to be sent is old when it arrives.
    const int buffer = 0xFC00;
    setsockopt(request.socket, SOL_SOCKET, SO_SNDBUF, &buffer, sizeof buffer);
    if (safe_mode != SAFE_MODE_NONE || system_up_state() < SYSTEM_UP) {
        http_send_response_code(request.socket, HTTP_UNAVAILABLE);
        return;
    }
    live_request wanted = live_parse(request);
    // Answered before `serve` narrows the cameras, so the description shows the set that was asked
    // for, even cameras that are switched off.
    if (request.number("query_only") != 0) {
        http_respond(request.socket, http_text_type("text/html"), live_describe(wanted, request));
        return;
    }
    const http_status status = serve(wanted, request);
    if (status != HTTP_OK) http_send_response_code(request.socket, status);
}

} // namespace

void live_init() {
    // The failure listener and the setting come first: once the CGI functions are added, a viewer
    // may arrive.
    live_failures_init();
    live_clients_init();
    // Both names share one handler and differ in their default arguments: the second has MP4 as
    // its format.
    cgi_add("display_pic.cgi", camera_kind::live, display_pic, live_arguments(false));
    cgi_add("display_pic.asf", camera_kind::live, display_pic, live_arguments(true));
}
