/*
 * Names the stream by which a camera comes and runs the thread that reads those streams. The watch
 * hook marks cameras in begin_anew and wakes the thread, which takes the marks, has follow_wishes
 * open, ask for or close streams, and reads packets until none wait. A changed address or setting
 * takes effect because names are formed anew at each look: another name makes the thread leave the
 * old stream and join the new one afterwards. Requests for this unit's own cameras go straight on
 * to local_streams.
 */
#include "streams/imgstreams/imgstreams.h"

#include "board/systemstate/systemstate.h"
#include "cameras/vidfncs/vidfncs.h"
#include "capture/requests/imgrequest.h"
#include "runtime/commands/commands.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/threads/threads.h"
#include "runtime/timers/timers.h"
#include "streams/imgstreams/internal.h"
#include "streams/ipcams/ipcams.h"
#include "streams/localstreams/localstreams.h"
#include "streams/streamfs/streamfs.h"
#include "sysvars/registry/sysvars.h"
#include "web/hmac/hmac.h"

#include <atomic>
#include <cstdio>
#include <set>

using namespace imgstreams;

namespace {

sv_word by_udp{0};
// Units that send nothing that way.
os_guarded<std::set<std::string>> &without_udp() {
    // Hosts are looked up in lower case and without a port, so they have to be put in that way:
    // "depot", not "Depot:8080".
    static os_guarded<std::set<std::string>> hosts("img_streams_tcp");
    return hosts;
}

os_event_flags news;
std::atomic<mask64> begin_anew{0}; // cameras for which somebody waits

void wake() {
    os_event_flag_set(&news, 1, OS_EVENT_OR);
}

// Reads what comes, and looks once a second who wants what; at once when somebody came.
void stream_reader(std::intptr_t, void *) {
    constexpr std::uint32_t minute = 60'000;
    std::uint32_t last_report = timer_get_ticks();
    // Makes the first pass look at once. Near tick 0 the unsigned value wraps, and the distance is
    // still 1000.
    std::uint32_t last_look = last_report - 1000;
    while (system_up_state() != SYSTEM_STOPPING) {
        // Takes and clears the marks in one step, so one that is set meanwhile stays for the next
        // pass.
        const mask64 begin = begin_anew.exchange(0);
        if (begin != 0 || timer_ticks_since(last_look) >= 1000) {
            last_look = timer_get_ticks();
            follow_wishes(begin);
        }
        if (timer_ticks_since(last_report) >= minute) {
            last_report = timer_get_ticks();
            report_signatures();
        }
        // Waits only when nothing was read, a second at most. The hook marks before it wakes, so a
        // wake during this pass ends the wait at once and the next pass finds the mark.
        if (!read_packets())
            OS_EVENT_FLAG_TIMEDWAIT(&news, 1, OS_EVENT_ANY | OS_EVENT_CONSUME, nullptr,
                                    os_ticks_per_second());
    }
}

// "IMG_STREAM_REQ 3 1 1 1": as another unit would ask.
int request_by_hand(tn_session *session) {
    stream_request request;
    // The command's own word is skipped and not counted, hence 4 below. Fields that aren't read
    // here keep their defaults.
    const int count = std::sscanf(session->line, "%*s %d %d %d %d", &request.stream,
                                  &request.camera, &request.source_camera, &request.state);
    std::FILE *const output = OS_THREAD_STDOUT_GET();
    if (count != 4)
        std::fprintf(output, "Usage: IMG_STREAM_REQ stream camera source_camera state\r\n");
    else if (img_stream_request(request) != 0)
        std::fprintf(output, "Failed to send stream request\r\n");
    return 0;
}

} // namespace

int img_streams_init() {
    // The change handler forgets which hosts were found to send nothing by UDP, so they are tried
    // that way again.
    const sv_definition table[] = {
        {"enable_udp_streams", SV_UNSIGNED, &by_udp, 4, 1,
         [](const sv_change &) { without_udp().lock()->clear(); },
         "1: cameras of other units come by UDP, which suits lines that lose packets; 0: by TCP"},
    };
    sv_register(SV_SYSTEM, table);
    return 0;
}

void img_streams_start() {
    hkm_receivers_ready(true);
    // Has to exist before wake is handed out below.
    OS_EVENT_FLAG_CREATE(&news, "streamrx");
    local_streams_init();
    tn_cmd_add(
        "IMG_STREAMS",
        [](tn_session *) {
            list_streams(OS_THREAD_STDOUT_GET());
            local_streams_list(OS_THREAD_STDOUT_GET());
            return 0;
        },
        "List active image streams\r\n");
    tn_cmd_add("IMG_STREAM_REQ", request_by_hand, "Create a custom stream request\r\n");
    streams_set_listener(wake);
    imgrequest_set_watch_hook([](mask64 begin) {
        begin_anew |= begin;
        if (begin != 0) wake();
    });
    create_task("streamrx", stream_reader, 0, nullptr, 0x8000, 9);
}

int img_stream_request(const stream_request &request) {
    return local_streams_request(request);
}

std::string stream_get_name(int camera) {
    // RTSP goes first, whatever the camera's mode is.
    if (ipcam_by_rtsp(camera)) return "/stream/rtsp/" + std::to_string(camera);
    if (vidfncs_camera_mode(camera) != CAMERA_REMOTE) return {};
    // One stream for all cameras of a unit, however they are written; a port is the web server's.
    const std::string place = str_lower_copy(ipcam_host(camera));
    if (place.empty()) return {};
    // Without a colon find gives npos, and the whole text stays.
    const std::string host = place.substr(0, place.find(':'));
    const bool comes_by_udp = by_udp != 0 && !without_udp().lock()->contains(host);
    return (comes_by_udp ? "/stream/udp/" : "/stream/ip/") + host;
}

void img_streams_leave_udp(const std::string &host) {
    log_printf(LOG_DEBUG, "IMG_STREAMS: %s does not support UDP, switching to TCP\n", host.c_str());
    // The next look gets another name for that host's cameras and leaves the UDP stream; the one
    // after it joins the stream by TCP.
    without_udp().lock()->insert(host);
}
