// Cameras between units, in both directions. Another unit's cameras (cam_mode 4) come as packets
// through the stream "/stream/ip/HOST", or "/stream/udp/HOST" by UDP; what is written to
// "/stream/ip/image" and "/stream/udp/image" goes to the one unit that shows this one's cameras.
//
// STREAM_IOCTL_REQUEST says what a stream shall bring: a stream_request (streams/imgstreams).
// With a camera come its unit's relays, as a device of that unit's name, and what moves there;
// texts of this unit's tills go to it.
#pragma once

// The settings, and where those streams come from. Before "stored settings".
void unitlink_init();
// Begins to serve other units.
void unitlink_start();
