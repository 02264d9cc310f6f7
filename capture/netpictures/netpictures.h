// Pictures of network cameras, decoded: they stand in for the plug that these cameras don't have.
// Whoever wants pictures in sizes and formats of the unit, for a browser, a monitor or a detector,
// is served from them as from any other camera.
//
// A camera is decoded only while somebody asks, on a thread of its own, so that none holds up the
// others. Here it is also noticed that a camera which somebody watches brings nothing any more.
//
// Cameras count from 1.
#pragma once

#include "pictures/dispbuff/dispbuff.h"
#include "runtime/numbers/numbers.h"

// Once. `news` is called when there may be a picture for those who wait; any thread, and it may
// only wake somebody. 0 or -1.
int netpictures_init(void (*news)());

// Whether there is a picture for somebody who wants it `lines` high. When not, the next one will be
// made for him. Now and then also true for a camera that has failed, so that its users hear of it.
// Doesn't wait.
bool netpictures_ask(int camera, int lines);

// The picture, given away with its memory: Cb Y Cr Y, as cameras are grabbed. Null for a camera
// that has failed.
DISP_BUFF *netpictures_take(int camera);

// Cameras whose JPEG pictures are coded by this unit, in the sizes of their profiles; all of them
// at first. The others show what they send themselves, if that is JPEG.
void netpictures_set_recoded(mask64 cameras);
bool netpictures_is_recoded(int camera);
