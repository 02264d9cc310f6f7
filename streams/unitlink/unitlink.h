// Cameras between units, in both directions. Another unit's cameras (cam_mode 4) come as packets
// through the stream "/stream/ip/HOST", or "/stream/udp/HOST" by UDP; what is written to
// "/stream/ip/image" and "/stream/udp/image" goes to the one unit that shows this one's cameras.
//
// STREAM_IOCTL_REQUEST says what a stream shall bring: a stream_request (streams/imgstreams).
// Cameras count from 1. For threads; whatever asks another unit may wait for seconds.
#pragma once

#include <string>
#include <string_view>

// The settings, and where those streams come from. Before "stored settings".
void unitlink_init();
// Begins to serve other units.
void unitlink_start();

// ---------------------------------------------------------------- for the unit behind a camera
//
// 0, or -1 when the camera isn't another unit's, or that one can't be reached.

// Adds a line to what stands in the camera's pictures.
int unitlink_send_text(int camera, std::string_view text);
int unitlink_drive_relay(int camera, int relay, bool on);
