// Single pictures of cameras as JPEG files: mails carry them, scripts make them.
//
// For threads, which wait for the camera. Cameras count from 1. 0, or -1; "" without a picture.
#pragma once

#include <string>

// The file of a picture of this moment; of a camera that is switched off there is none.
// `resolution` is a name like "CIF" or "TN", or "HI", "MED" or "LO" of the camera's profiles; the
// text goes into the picture's own.
std::string record_alarm_pic_take(int camera, const std::string &resolution,
                                  const std::string &text);
// The same, stored at `path`.
int record_alarm_pic_capture(int camera, const std::string &path, const std::string &resolution,
                             const std::string &text);

// Puts the picture of a file into the recordings, as one that the camera made now.
int record_stored_pic(int camera, const std::string &path, const std::string &text);
