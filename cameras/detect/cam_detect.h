// Which camera inputs have a signal. Cameras that are watched or recorded tell it by their
// pictures; the others are looked at now and then.
//
// Cameras count from 1. Any thread.
#pragma once

enum cam_detect_state { CAM_UNKNOWN = 0, CAM_FAILED = 1, CAM_PRESENT = 2 };

// Looks at every camera and goes on from there. Needs the grab engine; does nothing when called
// again.
void cam_detect_start();
// True once every camera was looked at.
bool cam_detect_done();
int cam_detect_status(int camera);

// Called on the detection's thread, which it may keep waiting. A change is told again each second
// while it is new, for those who only believe what lasts.
using cam_detect_callback = void (*)(int camera, cam_detect_state state);
// With `add` 0 it isn't called any more. 0, or -1 when there are too many.
int cam_detect_register(cam_detect_callback callback, int add);
