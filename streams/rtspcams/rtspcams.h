// Cameras of the network that speak RTSP. Each is a stream: "/stream/rtsp/7" brings the pictures of
// camera 7 while somebody reads it, "/stream/rtsp/7/2nd" those of its second, smaller stream.
//
// A camera that doesn't answer is told as failed, and asked again until it does.
#pragma once

// The settings, before "stored settings".
void rtsp_cameras_init();
// Streams can be opened from then on. Pictures come once the system is up.
void rtsp_cameras_start();
