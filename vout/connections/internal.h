// What the files of this module share: a connection's record, which the module's list and the
// connection's own task hold together, and the way of its pictures to the monitors.
//
// connections.cpp compares and starts, routing.cpp hands pictures out, monitors.cpp shows what
// needs no connection, and task.cpp reads streams.
#pragma once

#include "runtime/numbers/numbers.h"
#include "runtime/sync/guarded.h"
#include "vout/monitors/monitors.h"

#include <atomic>
#include <cstddef>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A segment that shows a camera of the source. 0 stands for whichever camera the source sends.
struct vout_route {
    int monitor = 0;
    int segment = 0;
    int camera = 0;
    bool operator==(const vout_route &) const = default;
};

// The task's HTTP handle, which it alone opens and closes. Others only abort it, under the lock, so
// that they never hit the handle's next owner.
struct connection_client {
    int handle = -1;
};

struct vout_connection : std::enable_shared_from_this<vout_connection> {
    // ---- what is asked for; the same as long as the connection lives
    int type = VOUT2_NONE;
    std::string url;             // host, "/", path; without the cameras
    mask64 cameras = 0;          // that its segments show; empty: the URL says it
    std::uint32_t words[2] = {}; // of whoever set the segments up
    bool is_one_shot = false;    // "fields=1" or "control=stop": a picture, and no status pictures

    // ---- for its task
    std::atomic<bool> is_stopped{false};
    os_event_flags events{};
    // Cameras whose key picture has come. One that can't be decoded any more loses its bit.
    std::atomic<mask64> got_iframe_mask{0};
    mask64 begun_anew = 0; // cameras for whose key picture the stream has begun anew; the task's
    std::map<int, fsto_lens> lenses; // of its cameras, as the source describes them; the task's
    std::atomic<bool> has_predicted{false}; // it sends pictures that build on others
    std::atomic<bool> is_over{false};       // there is nothing more to be had
    os_guarded<connection_client> client{"VOUT2CONN"};

    // ---- the list's: under "VOUT2LIST"
    std::vector<vout_route> routes;
    std::vector<int> layouts; // of the routes' monitors
    // ---- the decoder's answers
    std::atomic<int> queued{0}; // pictures on their way through the decoder
};

// Of vout_connection::events.
inline constexpr std::uint32_t connection_wake = 1;    // ends the pause between two rounds
inline constexpr std::uint32_t connection_decoded = 2; // routing.cpp's

inline os_guarded<std::vector<std::shared_ptr<vout_connection>>> vout_connections("VOUT2LIST");

// ---------------------------------------------------------------- task.cpp

// Everything that the connection's task does. Returns soon after is_stopped was set, with nothing
// of its own left. For every type but live pictures of this unit's own cameras, which need no task.
void connection_run(vout_connection &connection);
// Makes a read that waits return. Called by whoever stops the connection, after is_stopped was set.
void connection_abort(vout_connection &connection);

// ---------------------------------------------------------------- routing.cpp

// Segments that show the camera now; all of the connection's for camera 0.
std::vector<vout_route> connection_routes(vout_connection &connection, int camera = 0);

// Gives a picture (header in this machine's byte order, comment, data) to every segment that shows
// its camera, and marks the header with the kind of connection. Takes over the caller's share of
// the buffer, whatever comes of it. It may wait for a decoder, but not beyond the connection's
// stop. 0, also where nobody shows the camera; -1 when a segment refused it.
int connection_deliver(vout_connection &connection, pic_buffer *buffer, std::uint32_t timestamp,
                       const char *site);

// Waits until the decoder has done with every picture of the connection.
void connection_wait_decoded(vout_connection &connection);

// "connecting.jpg" and its kin in the camera's segments, or all, after two seconds, unless a
// picture comes first. Does nothing for a connection of one picture.
void connection_show_status(vout_connection &connection, const char *file, int camera = 0);

// For the segments' callers who want to see what is read.
void connection_pass_data(vout_connection &connection, std::span<const std::byte> bytes);

// ---------------------------------------------------------------- lens.cpp

// From the source's description of its cameras. For the connection's task, as the next one.
void connection_note_lenses(vout_connection &connection, std::string_view xml);
fsto_lens connection_lens(const vout_connection &connection, int camera);
fsto_lens lens_of_own_camera(int camera);

// ---------------------------------------------------------------- monitors.cpp

// What a monitor shall show.
struct wanted_monitor {
    int layout = 0;
    std::vector<vout_segment_state> segments; // all of the layout's
};
inline bool is_local_live(const vout_segment_state &state) {
    return state.type == VOUT2_LOCAL_LIVE || state.type == VOUT2_LOCAL_AUX_LIVE;
}

void monitors_init();
// The monitor's layout, this unit's own cameras there, and the pictures that stand for missing
// ones.
void monitor_update(int monitor, const wanted_monitor &wanted);

// ---------------------------------------------------------------- relay.cpp

// Viewers who ask for another unit's pictures see them and have them on a monitor, too.
void relay_init();
