// The door for players: "rtsp://UNIT/VideoInput/1/" is camera 1, and
// "rtsp://UNIT/AudioInput/1/" its sound alone. Each has to log in as for
// display_pic.cgi, and sees the same cameras.
#pragma once

// Before the listeners start.
void rtsp_server_init();
